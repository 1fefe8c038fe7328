/** A chat's voice notes: those that the box keeps, those on their way, and their player. */
import { type ReactNode, useEffect, useMemo } from 'react';
import { useStore as useStoreOf } from 'zustand';
import { useShallow } from 'zustand/react/shallow';
import type { VoiceHost } from '../composer/voice/late-views.ts';
import { boxApi } from '../foundation/api.ts';
import { useStore } from '../foundation/store/store.ts';
import { useRead } from '../foundation/use-read.ts';
import { resolveSessionOwner } from '../rules/place.ts';
import { useLive } from '../stream/use-live.ts';
import { VoiceContext } from '../transcript/voice/in-rows.tsx';
import { buildVoiceNoteMap, notesAt, type PendingVoiceNote, withNote } from '../transcript/voice/notes.ts';
import { Playback } from '../transcript/voice/playback.ts';
import type { ChatParts } from './chat-parts.ts';
import { hasSuccessor } from './succession.ts';

/**
 * With every member of the host made mandatory, the code below reads `voice.notes` without
 * checking that it is there.
 */
type ChatVoice = Required<VoiceHost>;

/** `submit` is what Enter calls: a note that sends itself passes the same gate. */
export function useChatVoice({ stream, transcript }: ChatParts, submit: () => void): ChatVoice {
  const { sessionId } = transcript;
  // The object stays the same until the session, `submit` or the stream changes. The effect and
  // the context value below depend on it, so a `submit` made anew at each drawing would run them
  // anew each time.
  return useMemo(
    () => ({
      notes: notesAt(sessionId),
      submit,
      errors: stream,
      // Only a session that was closed leaves the words no field.
      get keepsTake() {
        // As a getter that asks the store at the moment of reading, this answers for the projects
        // as they are then, though they are not among the memo's dependencies.
        return hasSuccessor(sessionId) || !!resolveSessionOwner(useStore.getState().projects, sessionId);
      },
    }),
    [sessionId, submit, stream],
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
  const listed = useRead(sessionId, () => boxApi().voiceListNotes(sessionId), { rests: !active }).data;
  // The list is where the folding starts, and the notes already held are added to it one by one.
  // Setting the list alone would lose a held note that the list lacks. An empty list leaves the
  // store as it is.
  useEffect(() => {
    // A note may have been stored since the list was made.
    if (listed?.length) voice.notes.setState(({ notes }) => ({ notes: notes.reduce(withNote, listed) }));
  }, [listed, voice.notes]);

  const playback = useMemo(() => new Playback(), []);
  // The method is handed over as the cleanup itself, so it is called without its object when the
  // provider goes.
  useEffect(() => playback.release, [playback]);
  // Hiding the chat pauses what plays. Showing it again doesn't resume it.
  useEffect(() => {
    if (!active) playback.pause();
  }, [playback, active]);

  const { notes, pending } = useStoreOf(voice.notes);
  // A map is built at each change of the transcript, and the shallow comparison keeps the former
  // one while its entries are the same. Otherwise the context value would change with every
  // streamed piece of a message.
  const byMessageId = useLive(
    transcript.store,
    useShallow(({ messages }) => buildVoiceNoteMap(messages, notes)),
  );
  const value = useMemo(() => {
    const onRetry = (failed: PendingVoiceNote) =>
      void import('../composer/voice/transcribe.ts').then(code => code.retryNote(failed, composer, voice));
    // The note is found by identity, so it has to be the very object that `pending` holds. A copy
    // would remove nothing.
    const onDiscard = (failed: PendingVoiceNote) =>
      voice.notes.setState(held => ({ pending: held.pending.filter(each => each !== failed) }));
    return { byMessageId, pending, playback, onRetry, onDiscard };
  }, [byMessageId, pending, playback, composer, voice]);
  return <VoiceContext value={value}>{children}</VoiceContext>;
}
