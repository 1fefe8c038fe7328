/** A session's voice notes, and the messages that they became. */
import type { VoiceNote } from '../../../shared/box-services.ts';
import type { Message } from '../../../shared/transcript.ts';
import { concatUserMessageText } from '../../rules/parts.ts';

/** The note on its way. With `noteId` and `error` the box has kept it and could not transcribe it. */
export interface PendingVoiceNote extends Pick<VoiceNote, 'peaks' | 'durationMs'> {
  noteId?: string;
  error?: string;
}

export interface SessionNotes {
  notes: VoiceNote[];
  pending: PendingVoiceNote | null;
}

export const withNote = (notes: VoiceNote[], note: VoiceNote): VoiceNote[] =>
  notes.some(({ id }) => id === note.id) ? notes : [...notes, note];

/** By message id. A note belongs to the first message that says exactly its words and has no note yet. */
export function buildVoiceNoteMap(messages: Message[] | null, notes: VoiceNote[]): Map<string, VoiceNote> {
  const byMessageId = new Map<string, VoiceNote>();
  if (!messages || notes.length === 0) return byMessageId;
  const unclaimed = new Map<string, VoiceNote[]>();
  for (const note of notes) {
    const words = note.transcript.trim();
    if (words) unclaimed.set(words, [...(unclaimed.get(words) ?? []), note]);
  }
  for (const message of messages) {
    const note = message.info.role === 'user' && unclaimed.get(concatUserMessageText(message))?.shift();
    if (note) byMessageId.set(message.info.id, note);
  }
  return byMessageId;
}
