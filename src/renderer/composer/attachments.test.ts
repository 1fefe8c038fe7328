import { expect, test, vi } from 'vitest';
import { attachmentOf, upload } from './attachments.ts';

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
  const uploads = Array.from({ length: 7 }, (_, i) => upload('shop', `${i}.txt`, new Blob(), 'no path'));
  for (let done = 0; done < 7; done += 1) {
    await vi.waitFor(() => expect(uploadBuffer).toHaveBeenCalledTimes(Math.min(7, done + 4)));
    answers[done]!(done === 3 ? '' : `/up/${done}`);
  }
  const outcomes = await Promise.all(uploads);
  expect(outcomes[3]).toEqual({ status: 'error', errorMsg: 'no path' });
  expect(outcomes[6]).toEqual({ status: 'ready', remotePath: '/up/6' });
});
