/** A session's voice notes, and the messages that they became. */
import { createStore, type StoreApi } from 'zustand/vanilla';
import type { VoiceNote } from '../../../shared/box-services.ts';
import type { Message } from '../../../shared/transcript.ts';
import { ofBox } from '../../foundation/box-left.ts';
import { concatUserMessageText } from '../../rules/parts.ts';

/** A note on its way. With `error` it waits for the user's Retry. */
export interface PendingVoiceNote extends Pick<VoiceNote, 'peaks' | 'durationMs'> {
  /** The box has kept it and could not transcribe it. */
  noteId?: string;
  /** The box didn't take it, so this may be the only copy. `sends`: its words were to be sent at once. */
  unsent?: { blob: Blob; mime: string; sends: boolean };
  error?: string;
}

export interface SessionNotes {
  notes: VoiceNote[];
  pending: PendingVoiceNote[];
}

const sessions = ofBox(new Map<string, StoreApi<SessionNotes>>());

/** Held for as long as the page lives: a note that failed outlasts its chat's panel. */
export function notesAt(sessionId: string): StoreApi<SessionNotes> {
  if (!sessions.has(sessionId))
    sessions.set(
      sessionId,
      createStore<SessionNotes>(() => ({ notes: [], pending: [] })),
    );
  return sessions.get(sessionId)!;
}

/** Notes on their way from one session, now or later, show in the other. Those that fail wait there. */
export function forwardPendingNotes(from: string, to: string): void {
  const source = notesAt(from);
  let onTheirWay: PendingVoiceNote[] = [];
  const forward = () => {
    const { pending } = source.getState();
    const known = new Set([...onTheirWay, ...pending]);
    onTheirWay = pending.filter(({ error }) => error === undefined);
    notesAt(to).setState(held => ({
      pending: [...held.pending.filter(each => !known.has(each)), ...pending],
    }));
    if (onTheirWay.length < pending.length) source.setState({ pending: onTheirWay });
  };
  forward();
  source.subscribe(forward);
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
