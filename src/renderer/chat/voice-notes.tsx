/** A chat's voice notes: those that the box keeps, the one on its way, and their player. */
import { type ReactNode, useEffect, useMemo } from 'react';
import { createStore, useStore as useStoreOf } from 'zustand';
import { useShallow } from 'zustand/react/shallow';
import type { VoiceHost } from '../composer/voice/late-views.ts';
import { boxApi } from '../foundation/api.ts';
import { useRead } from '../foundation/use-read.ts';
import { useLive } from '../stream/use-live.ts';
import { VoiceContext } from '../transcript/voice/in-rows.tsx';
import { buildVoiceNoteMap, type SessionNotes, withNote } from '../transcript/voice/notes.ts';
import { Playback } from '../transcript/voice/playback.ts';
import type { ChatParts } from './send/drafts.ts';

type ChatVoice = Required<VoiceHost>;

/** `submit` is what Enter calls: a note that sends itself passes the same gate. */
export function useChatVoice({ stream }: ChatParts, submit: () => void): ChatVoice {
  // biome-ignore lint/correctness/useExhaustiveDependencies: each session has notes of its own.
  const notes = useMemo(() => createStore<SessionNotes>(() => ({ notes: [], pending: null })), [stream]);
  return useMemo(
    () => ({ notes, submit, setSendError: error => stream.setSendError(error) }),
    [notes, submit, stream],
  );
}

interface VoicePlaybackProviderProps {
  parts: ChatParts;
  voice: ChatVoice;
  active: boolean;
  children: ReactNode;
}

export function VoicePlaybackProvider({ parts, voice, active, children }: VoicePlaybackProviderProps) {
  const { transcript, composer } = parts;
  const { sessionId } = transcript;
  const listed = useRead(sessionId, () => boxApi().voiceListNotes(sessionId)).data;
  useEffect(() => {
    // A note may have been stored since the list was made.
    if (listed?.length) voice.notes.setState(({ notes }) => ({ notes: notes.reduce(withNote, listed) }));
  }, [listed, voice.notes]);

  const playback = useMemo(() => new Playback(), []);
  useEffect(() => playback.release, [playback]);
  useEffect(() => {
    if (!active) playback.pause();
  }, [playback, active]);

  const { notes, pending } = useStoreOf(voice.notes);
  const byMessageId = useLive(
    transcript.store,
    useShallow(({ messages }) => buildVoiceNoteMap(messages, notes)),
  );
  const value = useMemo(() => {
    const onRetry = (noteId: string) =>
      void import('../composer/voice/transcribe.ts').then(code => code.retryNote(noteId, composer, voice));
    return { byMessageId, pending, playback, onRetry };
  }, [byMessageId, pending, playback, composer, voice]);
  return <VoiceContext value={value}>{children}</VoiceContext>;
}
