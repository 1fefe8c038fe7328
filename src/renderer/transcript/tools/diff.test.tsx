/*
 * Draws unified diffs and compares the rows a reader would see with the expected ones. The
 * component puts numbers, signs and texts in separate columns, so the helper splits each column
 * into lines and joins them again by position.
 */
import { render } from '@testing-library/react';
import { expect, test } from 'vitest';
import { UnifiedDiff } from './diff.tsx';

/** The drawn rows as "number sign text", with the sign of a context row left out. */
function rowsOf(diff: string): string[] {
  const { container } = render(<UnifiedDiff text={diff} />);
  // Each column ends in one additional break; left in, it would add an empty cell per stretch and
  // shift the rows after it.
  const cells = (selector: string) =>
    [...container.querySelectorAll(selector)].flatMap(({ textContent }) =>
      textContent.replace(/\n$/, '').split('\n'),
    );
  const [signs, texts] = [cells('b'), cells('span')];
  // Empty parts drop out: an empty context line is just `2`, and a row without a number starts
  // with its sign or text.
  return cells('i').map((number, at) => [number, signs[at]!.trim(), texts[at]].filter(Boolean).join(' '));
}

test.each([
  ['a hunk', '@@ -10,3 +10,4 @@\n a\n-b\n+c\n+d\n e', ['10 a', '11 − b', '11 + c', '12 + d', '13 e']],
  ['a new file', '--- /dev/null\n+++ b/x\n@@ -0,0 +1,2 @@\n+a\n+b\n', ['1 + a', '2 + b']],
  ['an empty line', '@@ -1,3 +1,2 @@\n a\n\n-b\n', ['1 a', '2', '3 − b']],
  [
    'two files, one without a last line break',
    'Index: x\n===\n--- x\n+++ x\n@@ -1 +1 @@\n-a\n+b\n\\ No newline at end of file\ndiff --git a/y b/y\n--- a/y\n+++ b/y\n@@ -7,1 +7,0 @@\n-c\n',
    ['1 − a', '1 + b', '7 − c'],
  ],
  [
    'code that looks like a file’s header',
    '@@ -4,2 +4,1 @@\n--- drop the old table\n a\n',
    ['4 − -- drop the old table', '4 a'],
  ],
  ['a wrong count, as agents write it', '--- x\n+++ x\n@@ -1,9 +1,9 @@\n a\n-b\n+c\n', ['a', '− b', '+ c']],
])('%s', (_, diff, rows) => expect(rowsOf(diff)).toEqual(rows));
