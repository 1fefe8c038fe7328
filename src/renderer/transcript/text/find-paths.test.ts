/*
 * Checks the paths found in prose and the one path that a piece of inline code may name, each
 * printed with its lines in one common form, and sets a time limit for long input.
 */
import { expect, test } from 'vitest';
import { processorMs } from '../../../../test/support/processor-time.ts';
import { findPaths, findWholePath, lineSuffix, type PathMatch } from './find-paths.ts';

const print = (match: PathMatch) => `${match.path}${lineSuffix(match)}`;

test.each([
  ['see src/app/main.c:42 and ~/notes/', 'src/app/main.c:42 ~/notes/'],
  [
    'src/a.c:10:5 src/a.c:10-20 src/a.c#L10-L20 src/a.c#L10-20',
    'src/a.c:10 src/a.c:10-20 src/a.c:10-20 src/a.c:10-20',
  ],
  ['src/a.c:20-10 src/a.c:0', 'src/a.c:20 src/a.c'],
  ['It is in docs/notes.md.', 'docs/notes.md'],
  ['(../größe/ü.ts), ./run and /etc', '../größe/ü.ts ./run /etc'],
  ['on 3/4/2024, or main.c', ''],
  ['https://a.dev/src/a.c lumerant.com/docs/a then src/b.c', 'src/b.c'],
  ['$HOME/x =src/a.c', 'src/a.c'],
  [`a/${'b'.repeat(1023)}`, ''],
])('the paths in %.70s', (text, paths) => {
  const found = findPaths(text);
  expect(found.map(print).join(' ')).toBe(paths);
  for (const { start, end, raw } of found) expect(text.slice(start, end)).toBe(raw);
});

// Alone in code, "main.c" is enough; in prose it needs a slash.
test.each([
  [' main.c:12 ', 'main.c:12'],
  ['.env', '.env'],
  ['src/app', 'src/app'],
  ...['', '1.2.3', 'Makefile', 'a..b', 'name.', 'a.abcdefghijk', 'lumerant.com', 'cat src/app.c'].map(
    text => [text, undefined],
  ),
])('the inline code "%s" names %s', (text, path) => {
  const found = findWholePath(text!);
  expect(found ? print(found) : undefined).toBe(path);
});

test.each([`a/${'.'.repeat(50_000)}b`, 'a/'.repeat(25_000), `a/b:${'1'.repeat(50_000)}`])(
  'no text holds up the page: %.10s…',
  text => {
    const start = processorMs();
    findPaths(text, []);
    expect(processorMs() - start).toBeLessThan(500);
  },
);
