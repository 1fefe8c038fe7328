/*
 * Checks that notes find the user messages with the same words, and that shrinking a waveform
 * keeps its loudest moment.
 */
import { expect, test } from 'vitest';
import type { VoiceNote } from '../../../shared/box-services.ts';
import type { Message } from '../../../shared/transcript.ts';
import { buildVoiceNoteMap } from './notes.ts';
import { bucketPeaks, downsamplePeaks } from './peaks.ts';

// Equal words queue up: in the first row m0 takes n0 and m1 takes n1. In the third, the blank n0
// is never queued, and n2 is left over.
test.each([
  [['go', 'go'], [' go\n', 'go'], 'm0:n0 m1:n1'],
  [['go on', 'go'], ['go'], 'm1:n0'],
  [['', 'go'], [' ', 'go', 'go'], 'm1:n1'],
])('the messages %j and the notes %j pair as %s', (texts, transcripts, pairs) => {
  const messages = texts.map((text, i) => ({
    info: { id: `m${i}`, role: 'user' },
    parts: [{ type: 'text', text }],
  }));
  const notes = transcripts.map((transcript, i) => ({ id: `n${i}`, transcript }));
  const map = buildVoiceNoteMap(messages as Message[], notes as VoiceNote[]);
  expect([...map].map(([id, note]) => `${id}:${note.id}`).join(' ')).toBe(pairs);
});

test('one loud moment of five minutes keeps its bar', () => {
  // NaN becomes 0, and 2 is capped to 1 and stored as 255. The last stretch holds it, so the last
  // bar is 255 / 255 = 1.
  const peaks = downsamplePeaks(Array.from({ length: 7500 }, (_, i) => (i === 7499 ? 2 : Number.NaN)));
  expect(peaks).toHaveLength(400);
  expect(bucketPeaks(peaks, 4)).toEqual([0, 0, 0, 1]);
});
