import { afterEach, expect, test, vi } from 'vitest';
import { createImageResolver } from './image-resolver.ts';
import { fetchPeekBlob, loadPeekedFile, type PeekResult, setPeekFetch } from './peek.ts';
import { MAX_PREVIEW_BYTES as MAX } from './preview.ts';

interface Served {
  /**
   * The default size is the body's length, which for a string counts UTF-16 units: the first case
   * declares 2, yet its result says 5, the bytes actually read.
   */
  body?: string | Uint8Array<ArrayBuffer>;
  /** What the box declares; null declares nothing. */
  size?: number | null;
  type?: string;
  status?: number;
}

/** Gives the methods that were asked. */
function serve({ body = '', size = body.length, type = 'text/plain', status = 200 }: Served): string[] {
  // Returned while still empty and filled as requests come in, so read it only after the load has
  // finished.
  const asked: string[] = [];
  const headers = { 'content-type': type, ...(size !== null && { 'content-length': String(size) }) };
  setPeekFetch(async (_, { method }) => {
    asked.push(method);
    return new Response(method === 'HEAD' ? null : body, { status, headers });
  });
  return asked;
}

// The fetcher is module state in peek.ts and would carry over into the next test.
afterEach(() => setPeekFetch(null));

// In "latin-1", byte 233 opens a longer UTF-8 sequence that 32 can't continue, so decoding fails.
// In "odd", "network" is no reason the box may give, so the status 403 decides.
test.each<[string, Served, PeekResult, string]>([
  ['a.txt', { body: '\uFEFFé' }, { status: 'text', text: 'é', size: 5 }, 'HEAD GET'],
  ['empty.png', {}, { status: 'empty' }, 'HEAD'],
  ['large', { size: MAX + 1 }, { status: 'too-large', size: MAX + 1 }, 'HEAD'],
  ['at-the-limit', { body: new Uint8Array(MAX) }, { status: 'binary', size: MAX }, 'HEAD GET'],
  ['grown', { body: new Uint8Array(MAX + 9), size: 5 }, { status: 'too-large', size: MAX + 1 }, 'HEAD GET'],
  ['picture.txt', { size: 9, type: 'Image/PNG' }, { status: 'media', kind: 'image', size: 9 }, 'HEAD'],
  ['a.MOV', { body: 'abc', size: null }, { status: 'media', kind: 'video', size: 3 }, 'HEAD GET'],
  ['latin-1', { body: Uint8Array.of(99, 233, 32) }, { status: 'binary', size: 3 }, 'HEAD GET'],
  [
    'folder',
    { status: 404, body: '{"reason":"not-file"}' },
    { status: 'failed', reason: 'not-file' },
    'HEAD GET',
  ],
  ['gone', { status: 404, body: '<html>' }, { status: 'failed', reason: 'missing' }, 'HEAD GET'],
  [
    'odd',
    { status: 403, body: '{"reason":"network"}' },
    { status: 'failed', reason: 'permission' },
    'HEAD GET',
  ],
])('reads %s', async (name, served, result, methods) => {
  const asked = serve(served);
  expect(await loadPeekedFile(`/p/${name}`)).toEqual(result);
  expect(asked.join(' ')).toBe(methods);
});

test('a broken line is a failure, unless the reader has left', async () => {
  setPeekFetch(() => Promise.reject(new TypeError('Failed to fetch')));
  expect(await loadPeekedFile('/a')).toEqual({ status: 'failed', reason: 'network' });
  expect(await fetchPeekBlob('/a')).toEqual({ ok: false, reason: 'network' });
  await expect(loadPeekedFile('/a', AbortSignal.abort())).rejects.toThrow();
});

test("a markdown file's picture is fetched once and released; what is no picture stays text", async () => {
  const asked = serve({ body: 'abc' });
  const released = vi.spyOn(URL, 'revokeObjectURL');
  const { resolveImage, dispose } = createImageResolver('/p', async ({ paths: [input = ''] }) => ({
    results: [{ input, ok: input !== 'gone.png', kind: 'file', abs: `/p/${input}`, size: 3 }],
  }));
  // The first two share one cached fetch, and notes.txt is fetched before its type rules it out.
  // The others never reach the fetcher: gone.png doesn't resolve and "#top" leaves an empty path.
  // That makes two requests.
  const sources = ['a%20b.png?v=1#c', 'a%20b.png?v=1#c', 'gone.png', 'notes.txt', '#top'];
  const [url, ...others] = await Promise.all(sources.map(resolveImage));
  expect(others).toEqual([url, null, null, null]);
  expect(asked).toHaveLength(2);
  dispose();
  expect(released.mock.calls).toEqual([[url]]);
});
