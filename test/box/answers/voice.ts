/** Voice notes. Whatever was said, the box hears the same sentence. */
import type { VoiceNote } from '../../../src/shared/box-services.ts';
import type { BoxCore, Family } from '../core.ts';

/**
 * Peaks stay the text that the upload's header carried, and the audio lies beside them;
 * `voice:list-notes` strips the audio before it answers.
 */
type StoredNote = Omit<VoiceNote, 'peaks'> & { peaks: string; audio: Uint8Array };

export const TRANSCRIPT = 'Please have a look at the totals for March.';

/** With this key in its settings the box keeps notes and can't transcribe them. */
export const REFUSED_KEY = 'refused';

export function voice(core: BoxCore): Family {
  const notes = new Map<string, StoredNote>();
  // Upload and retry both end here. It writes the transcript into the stored note itself, so a
  // later listing shows it, and hands back the finished answer.
  const transcribe = (note: StoredNote) => {
    const { id } = note;
    // The key is read anew at each attempt, so a note refused with 409 can be retried once the
    // setting has changed. A refusal leaves the transcript as it was, which is empty for a fresh
    // upload.
    if (core.state.config.groqApiKey === REFUSED_KEY)
      return { status: 409, json: { id, error: 'Invalid API key' } };
    note.transcript = TRANSCRIPT;
    return { json: { id, transcript: TRANSCRIPT, expiresAt: null } };
  };
  return {
    calls: {
      'voice:transcribe': () => ({ text: TRANSCRIPT }),
      'voice:list-notes': ({ sessionId }) =>
        [...notes.values()]
          .filter(note => note.sessionId === sessionId)
          .map(({ audio: _, ...note }) => ({ ...note })),
    },
    paths: {
      'POST /api/voice': ({ query, headers, bytes }) => {
        const note: StoredNote = {
          id: core.id('voi'),
          sessionId: query.get('session') ?? '',
          transcript: '',
          mime: String(headers['x-mime'] ?? 'audio/webm'),
          durationMs: Number(headers['x-duration-ms'] ?? 0),
          peaks: String(headers['x-peaks'] ?? ''),
          createdAt: core.now(),
          expiresAt: null,
          audioAvailable: true,
          audio: bytes,
        };
        // Stored before it is transcribed, so that a refused note is kept too and the id in the
        // 409 is good for a retry.
        notes.set(note.id, note);
        return transcribe(note);
      },
      'POST /api/voice/:id/retry': ({ id }) =>
        notes.has(id) ? transcribe(notes.get(id)!) : { status: 404, json: { error: 'no such note' } },
      'GET /api/voice/:id': ({ id }) => {
        const note = notes.get(id);
        if (!note) return { status: 404, json: { error: 'no such note' } };
        return { bytes: note.audio, headers: { 'content-type': note.mime } };
      },
    },
  };
}
