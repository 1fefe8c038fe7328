/** Voice notes. Whatever was said, the box hears the same sentence. */
import type { VoiceNote } from '../../../src/shared/box-services.ts';
import type { BoxCore, Family } from '../core.ts';

type StoredNote = Omit<VoiceNote, 'peaks'> & { peaks: string; audio: Uint8Array };

const TRANSCRIPT = 'Please have a look at the totals for March.';

export function voice(core: BoxCore): Family {
  const notes = new Map<string, StoredNote>();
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
          transcript: TRANSCRIPT,
          mime: String(headers['x-mime'] ?? 'audio/webm'),
          durationMs: Number(headers['x-duration-ms'] ?? 0),
          peaks: String(headers['x-peaks'] ?? ''),
          createdAt: core.now(),
          expiresAt: null,
          audioAvailable: true,
          audio: bytes,
        };
        notes.set(note.id, note);
        return { json: { id: note.id, transcript: note.transcript, expiresAt: null } };
      },
      'POST /api/voice/:id/retry': ({ id }) =>
        notes.has(id)
          ? { json: { id, transcript: TRANSCRIPT } }
          : { status: 404, json: { error: 'no such note' } },
      'GET /api/voice/:id': ({ id }) => {
        const note = notes.get(id);
        if (!note) return { status: 404, json: { error: 'no such note' } };
        return { bytes: note.audio, headers: { 'content-type': note.mime } };
      },
    },
  };
}
