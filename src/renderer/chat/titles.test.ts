/*
 * Checks the naming rules by plain calls with literal input, without a box or a store: which
 * messages count as turns, when a rename is due, and what is left of a model's raw reply.
 */
import { expect, test } from 'vitest';
import type { Message } from '../../shared/transcript.ts';
import { countUserTurns, sanitizeGeneratedTitle, shouldAutoRename } from './titles.ts';

const user = (...parts: object[]) => ({ info: { role: 'user' }, parts }) as unknown as Message;

test('a turn counts when the user said something in it', () => {
  const messages = [
    user({ type: 'text', text: 'Hi' }),
    user({ type: 'text', text: 'Hi', synthetic: true }),
    user({ type: 'text', text: ' ' }, { type: 'file' }),
  ];
  expect(countUserTurns(messages)).toBe(1);
});

test('a window is renamed every fifth turn', () => {
  expect([0, 5, 7, 10].map(turns => shouldAutoRename(turns))).toEqual([false, true, false, true]);
  expect(shouldAutoRename(5, 0)).toBe(false);
});

// A colon turns into a dash that counts as a word: “five: six” leaves the dash sixth, and it is
// trimmed off. Past 40 characters a broken last word goes, but fifty x's have no space to cut at.
test.each([
  ['Title: **Fix parser crash**.', 'Fix parser crash'],
  ['Refactor: session store\r\nBecause…', 'Refactor – session store'],
  ['“one two three four five six seven”', 'one two three four five six'],
  ['one two three four five: six', 'one two three four five'],
  ['Implement incremental reindexing of workspace symbol tables', 'Implement incremental reindexing of'],
  ['x'.repeat(50), 'x'.repeat(40)],
  ['Red \x1b\x07alert', 'Red alert'],
  ['"?!"', ''],
  [{ text: 'No' }, ''],
])('the reply %j names a window %j', (reply, name) => expect(sanitizeGeneratedTitle(reply)).toBe(name));
