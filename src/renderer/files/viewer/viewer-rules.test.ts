/*
 * Checks the viewer's pure rules without a page or a box: what a reload does to the shown file,
 * how small an edit is, where a line is found again and how a link is read. Tables of cases give
 * input and expected result side by side.
 */
import { expect, test } from 'vitest';
import type { PeekResult } from '../../transcript/media/peek.ts';
import { linkTarget } from './follow-link.ts';
import { findPlaceAgain, minimalChange } from './text-change.ts';
import { afterLoad } from './use-file.ts';

/**
 * `old` and `new` have the same size, so only their text can tell them apart.
 */
const OUTCOMES = {
  old: { status: 'text', text: 'old', size: 3 },
  new: { status: 'text', text: 'new', size: 3 },
  picture: { status: 'media', kind: 'image', size: 3 },
  offline: { status: 'failed', reason: 'network' },
  gone: { status: 'failed', reason: 'missing' },
} satisfies Record<string, PeekResult>;

test.each([
  ['old', 'old', 'old', 0],
  ['old', 'new', 'new', 1],
  ['old', 'offline', 'old', 0],
  ['old', 'gone', 'gone', 1],
  ['offline', 'new', 'new', 0],
  ['picture', 'picture', 'picture', 1],
] as const)('%s, written to and loaded as %s, shows %s with %i changes', (before, loaded, shown, changes) => {
  // Modified at 1 and loaded again at 2: that alone makes the same picture count as changed, but
  // not the same text.
  const held = { outcome: OUTCOMES[before], mtimeMs: 1, changes: 0 };
  expect(afterLoad(held, { ...OUTCOMES[loaded] }, 2)).toMatchObject({ outcome: OUTCOMES[shown], changes });
});

// In "aaa" to "aa" the prefix takes both letters, which leaves none for the suffix, so the edit
// removes 2 to 3.
test.each([
  ['abcdef', 'abXYef', { from: 2, to: 4, insert: 'XY' }],
  ['aaa', 'aa', { from: 2, to: 3, insert: '' }],
  ['a', 'a\n', { from: 1, to: 1, insert: '\n' }],
])('%j becomes %j by one edit', (from, to, change) => expect(minimalChange(from, to)).toEqual(change));

test('a line whose words have changed is found again by its number', () => {
  // Position 8 starts the third line. "a(1)" is nowhere in the new text, so two lines of 7
  // characters are skipped: 14.
  expect(findPlaceAgain('a()\na()\na(1)\n', 'long()\nlong()\nlong(1)\n', 8)).toBe(14);
});

test.each([
  ['my%20notes.md?raw#l10-L20', { path: 'my notes.md', line: 10, endLine: 20 }],
  ['a.md#L9-L3', { path: 'a.md', line: 9 }],
  ['a.md#', { path: 'a.md' }],
  ['100%.md#step:%202', { path: '100%.md', section: 'step: 2' }],
])('the link %s', (href, target) => expect(linkTarget(href)).toEqual(target));
