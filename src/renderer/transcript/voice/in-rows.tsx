/** Where voice notes stand in a transcript. Few chats have any, so the players' code comes late. */
import { createContext, use } from 'react';
import type { VoiceNote } from '../../../shared/box-services.ts';
import { late } from '../../foundation/late.tsx';
import type { PendingVoiceNote } from './notes.ts';
import type { Playback } from './playback.ts';

interface TranscriptVoice {
  byMessageId: ReadonlyMap<string, VoiceNote>;
  pending: PendingVoiceNote[];
  playback: Playback;
  onRetry: (failed: PendingVoiceNote) => void;
  onDiscard: (failed: PendingVoiceNote) => void;
}

/** A transcript without it shows no notes. */
export const VoiceContext = createContext<TranscriptVoice | null>(null);

/**
 * Both rows name the same module, and a module is evaluated once however often it is imported, so
 * they share one copy of the players' code.
 */
const VoicePlayer = late(() => import('./players.tsx').then(code => code.VoicePlayer));
export const PendingVoiceRow = late(() => import('./players.tsx').then(code => code.PendingVoiceRow));

/**
 * Yields null without a provider and undefined for a message without a note. React draws nothing
 * for either.
 */
export function NoteOfMessage({ messageId }: { messageId: string }) {
  const voice = use(VoiceContext);
  const note = voice?.byMessageId.get(messageId);
  return voice && note && <VoicePlayer note={note} playback={voice.playback} />;
}

export function NoteOnItsWay() {
  const voice = use(VoiceContext);
  // `noteId` is optional, so the position serves as key. That works because PendingVoiceRow keeps
  // no state of its own, and its bars are computed anew when `peaks` changes.
  return voice?.pending.map((pending, i) => (
    <PendingVoiceRow
      key={i}
      pending={pending}
      onRetry={() => voice.onRetry(pending)}
      onDiscard={() => voice.onDiscard(pending)}
    />
  ));
}
