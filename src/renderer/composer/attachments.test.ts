/*
 * Checks how a chosen file becomes a chip and how uploads share the connections to the box. The
 * stubbed `uploadBuffer` gives promises that the tests settle themselves, so they decide which
 * uploads are under way at a given moment.
 */
import { expect, test, vi } from 'vitest';
import { tellBoxLeft } from '../foundation/box-left.ts';
import { attachmentOf, upload } from './attachments.ts';

// A type that the browser gives wins over the extension, as with `take.bin`. Without one the
// extension decides, in either case of letters. The name `png` has no dot, hence no extension, and
// falls back to the general type.
test.each([
  ['notes.md', '', 'text/markdown', true],
  ['Shot.PNG', '', 'image/png', false],
  ['paper.pdf', '', 'application/pdf', false],
  ['png', '', 'application/octet-stream', true],
  ['take.bin', 'audio/ogg', 'audio/ogg', false],
])('%s of type %j is %s, sent as a path: %s', (name, type, mime, asPathRef) =>
  expect(attachmentOf({ name, type })).toMatchObject({ mime, asPathRef, status: 'uploading' }),
);

test('uploads leave room on the line for calls, and each gets its turn', async () => {
  const answers: ((path: string) => void)[] = [];
  const uploadBuffer = vi.fn(() => new Promise<string>(resolve => answers.push(resolve)));
  vi.stubGlobal('api', { uploadBuffer });
  const uploads = Array.from({ length: 7 }, (_, i) =>
    upload('shop', { id: `${i}`, filename: `${i}.txt` }, new Blob(), 'no path'),
  );
  // Four uploads start at once, and each answer lets one more begin: after two answers six have
  // been called, and from the third on all seven. The empty path at index 3 must count as an error
  // and still pass its turn on.
  for (let done = 0; done < 7; done += 1) {
    await vi.waitFor(() => expect(uploadBuffer).toHaveBeenCalledTimes(Math.min(7, done + 4)));
    answers[done]!(done === 3 ? '' : `/up/${done}`);
  }
  const outcomes = await Promise.all(uploads);
  expect(outcomes[3]).toEqual({ status: 'error', errorMsg: 'no path' });
  expect(outcomes[6]).toEqual({ status: 'ready', remotePath: '/up/6' });
});

test('what is on its way to a box ends when the box is left, and what waits for its turn too', async () => {
  const signals: AbortSignal[] = [];
  const uploadBuffer = ({ signal }: { signal: AbortSignal }) =>
    new Promise((_, reject) => {
      signals.push(signal);
      // The fifth upload gets its turn only after the abort, with a signal that has already fired.
      // A listener added then is never called, so without this check the promise would stay open
      // and the test would hang.
      if (signal.aborted) reject(signal.reason);
      signal.addEventListener('abort', () => reject(signal.reason));
    });
  vi.stubGlobal('api', { uploadBuffer });
  const uploads = Array.from({ length: 5 }, (_, i) =>
    upload('shop', { id: `${i}`, filename: 'a.txt' }, new Blob(), ''),
  );
  tellBoxLeft();
  await Promise.all(uploads);
  expect(signals.map(({ aborted }) => aborted)).toEqual([true, true, true, true, true]);
});
