/** A recording's way to the box, and its words' way into the composer. Nothing here tries again by itself. */
import type { VoiceNote } from '../../../shared/box-services.ts';
import { boxApi } from '../../foundation/api.ts';
import { nowMs } from '../../foundation/clock.ts';
import { useStore } from '../../foundation/store/store.ts';
import { holdWindow } from '../../foundation/unsent.ts';
import { failureText } from '../../rules/failures.ts';
import { withdrawError } from '../../stream/action-errors.ts';
import { type PendingVoiceNote, withNote } from '../../transcript/voice/notes.ts';
import type { ComposerController } from '../controller.ts';
import { appendBelow } from '../writing.ts';
import type { VoiceHost } from './late-views.ts';
import type { VoiceRecording } from './recorder.ts';

const NO_SPEECH = "Didn't catch any speech. Try again, a little louder or closer to the mic.";

/** The words take the selection's place, with a blank towards whatever they would touch. */
function insertWords(text: string, words: string, start = text.length, end = start) {
  const [prefix, suffix] = [text.slice(0, start), text.slice(end)];
  const head = prefix + (/\S$/.test(prefix) ? ' ' : '') + words;
  return { input: head + (/^\S/.test(suffix) ? ' ' : '') + suffix, caret: head.length };
}

/** Shows a note as on its way, in the row of its failed try if it had one. Returns a function that removes the row. */
function showPending({ notes }: VoiceHost, pending: PendingVoiceNote, failed?: PendingVoiceNote) {
  const replace = (old: PendingVoiceNote, ...next: PendingVoiceNote[]) =>
    notes?.setState(held => ({ pending: held.pending.flatMap(each => (each === old ? next : each)) }));
  if (failed) replace(failed, pending);
  else notes?.setState(held => ({ pending: [...held.pending, pending] }));
  return {
    end(note: VoiceNote) {
      notes?.setState(held => ({ notes: withNote(held.notes, note) }));
      replace(pending);
    },
    fail: (how: Pick<PendingVoiceNote, 'noteId' | 'unsent' | 'error'>) =>
      replace(pending, { ...pending, ...how }),
  };
}

/** The words of a recording stand above what was written since it ended, and nothing of it is sent then. */
function isWrittenOn(composer: ComposerController, before: string, words: string): boolean {
  if (composer.writing.getState().input === before) return false;
  composer.changeWriting(({ input }) => ({ input: appendBelow(words, input) }));
  return true;
}

/** Where the composer has gone meanwhile, the words wait for the next one and aren't sent. */
function submitNextTick(composer: ComposerController, host: VoiceHost): void {
  setTimeout(() => composer.inputRef.current && host.submit());
}

export async function uploadNote(
  { blob, mime, durationMs, peaks }: VoiceRecording,
  composer: ComposerController,
  host: VoiceHost,
  sends: boolean,
  failed?: PendingVoiceNote,
): Promise<void> {
  const pending = showPending(host, { peaks, durationMs }, failed);
  const before = composer.writing.getState().input;
  try {
    const { sessionId } = composer.transcript;
    const note = { sessionId, buffer: blob, mime, durationMs, peaks };
    const reply = await holdWindow(boxApi().voiceUploadNote(note));
    if (!reply.ok) {
      if (reply.status === 409 && reply.id && host.notes)
        return pending.fail({ noteId: reply.id, error: reply.error });
      throw new Error(reply.error || `Voice upload failed (${reply.status})`);
    }
    pending.end(reply.note);
    const words = reply.note.transcript.trim();
    if (!words) return useStore.getState().setSystemNotice(NO_SPEECH);
    if (sends && isWrittenOn(composer, before, words)) return;
    const field = composer.inputRef.current;
    const held = composer.writing.getState().input;
    const { input, caret } = insertWords(held, words, field?.selectionStart, field?.selectionEnd);
    composer.changeWriting(() => ({ input }));
    composer.focusInput(caret);
    if (sends) submitNextTick(composer, host);
  } catch (error) {
    pending.fail({ unsent: { blob, mime, sends }, error: failureText(error) });
    host.errors.setSendError(failureText(error));
  }
}

/**
 * A note that the box didn't take is uploaded again.
 * One that it kept is transcribed again, and sent with whatever the composer holds.
 */
export async function retryNote(
  failed: PendingVoiceNote,
  composer: ComposerController,
  host: VoiceHost,
): Promise<void> {
  // The second click of two finds it on its way.
  if (!host.notes?.getState().pending.includes(failed)) return;
  const { peaks, durationMs, unsent, noteId: id } = failed;
  if (unsent) {
    withdrawError(host.errors, failed.error);
    return uploadNote({ ...unsent, peaks, durationMs }, composer, host, unsent.sends, failed);
  }
  if (!id) return;
  const pending = showPending(host, { peaks, durationMs }, failed);
  const before = composer.writing.getState().input;
  try {
    const reply = await boxApi().voiceRetryNote(id);
    if (!reply.ok) throw new Error(reply.error);
    const { transcript } = reply;
    if (!transcript) throw new Error('Transcription failed');
    const { sessionId } = composer.transcript;
    const stored = { mime: 'audio/webm', createdAt: nowMs(), expiresAt: null, audioAvailable: true };
    pending.end({ id, sessionId, transcript, peaks, durationMs, ...stored });
    const words = transcript.trim();
    if (!words || isWrittenOn(composer, before, words)) return;
    composer.changeWriting(({ input }) => ({ input: input ? `${input}\n${words}` : words }));
    composer.focusInput();
    submitNextTick(composer, host);
  } catch (error) {
    pending.fail({ noteId: id, error: failureText(error) });
  }
}
