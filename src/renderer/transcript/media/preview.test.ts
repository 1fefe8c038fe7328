/*
 * Pins down which viewer a MIME type and a file name lead to, the size limit for fetching, and the
 * wording of the footer.
 */
import { expect, test } from 'vitest';
import {
  countPreviewLines,
  formatPreviewFooter,
  isWithinPreviewSize,
  previewLanguage,
  resolvePreviewType,
} from './preview.ts';

// The MIME type goes first, so "text/csv" is refused even as a.txt. An empty or null type leaves
// it to the extension; in "v1.md/notes" that is ".md/notes", which the map doesn't know.
test.each([
  ['TEXT/Plain', 'x', 'text'],
  ['text/csv', 'a.txt', 'refuse'],
  ['application/json', 'a.json', 'text'],
  ['application/pdf', 'a', 'pdf'],
  ['', 'README.MD', 'text'],
  [null, 'archive.zip', 'refuse'],
  [null, 'v1.md/notes', 'refuse'],
])('%s named %s shows as %s', (mime, name, kind) => expect(resolvePreviewType(mime, name)).toBe(kind));

test('nothing above 25 MiB is fetched', () => {
  expect([26_214_400, 26_214_401, -1, Number.NaN].map(isWithinPreviewSize)).toEqual([
    true,
    false,
    false,
    false,
  ]);
});

test('the footer tells size and origin, or lines and language', () => {
  expect(formatPreviewFooter('image', { width: 4, height: 3, size: 2048, origin: 'user' })).toBe(
    '4 × 3 · 2 KB · you sent this',
  );
  const lines = countPreviewLines('a\n\n');
  expect(formatPreviewFooter('text', { lines, language: previewLanguage('a.yml') })).toBe('2 lines · yaml');
  expect(['', '\n', 'a', 'a\n'].map(countPreviewLines)).toEqual([0, 1, 1, 1]);
});
