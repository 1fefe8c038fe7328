/*
 * Plays a series of transcript drawings through one motion state and checks which rows are left
 * sliding in. The state is changed in place, so each drawing is judged by those before it.
 */
import { expect, test } from 'vitest';
import { createEntryMotionState, updateEntryMotion } from './entry-motion.ts';

/** "u1 a1 o1": a user's row, an agent's, and a slash command's on its way. */
const rowsOf = (rows: string) =>
  rows
    .split(' ')
    .filter(Boolean)
    .map(row => ({
      id: row.startsWith('o') ? `optimistic-user-${row}` : row,
      role: row.startsWith('a') ? 'assistant' : 'user',
    }));

// With "u1 o1" then "u1 u2 u3", u2 takes over from o1 and stands still, so only u3 enters.
test.each([
  ['a transcript opens standing still', ['', 'u1 a1'], ''],
  ['a new row comes in', ['u1', 'u1 a1'], 'a1'],
  ['and stops when it leaves', ['u1', 'u1 a1', 'u1'], ''],
  ['the real row takes the place of the optimistic one', ['u1', 'u1 o1', 'u1 u2 a2'], 'a2'],
  ['only one does', ['u1', 'u1 o1', 'u1 u2 u3'], 'u3'],
])('%s', (_, drawings, entering) => {
  const state = createEntryMotionState();
  for (const rows of drawings) updateEntryMotion(state, rowsOf(rows));
  expect([...state.entering].join(' ')).toBe(entering);
});

test('rows that arrive behind a hidden panel never come in', () => {
  const state = createEntryMotionState();
  updateEntryMotion(state, rowsOf('u1'));
  // With animate false, a1 is marked as seen without entering, so the next drawing passes over it.
  updateEntryMotion(state, rowsOf('u1 a1'), false);
  expect(updateEntryMotion(state, rowsOf('u1 a1')).entering.size).toBe(0);
});
