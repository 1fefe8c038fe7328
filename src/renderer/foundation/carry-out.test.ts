/*
 * Runs `carryOut` with changes that succeed, are refused or get no answer, and checks both the
 * ending and the order of calls. The box is played by plain functions; the store matters for
 * noticing that the pairing has gone.
 */
import { expect, test, vi } from 'vitest';
import { BoxLeftError } from '../rules/failures.ts';
import { carryOut } from './carry-out.ts';
import { useStore } from './store/store.ts';

const broken = () => Promise.reject(new TypeError('Failed to fetch'));
const doubt = "Couldn't rename: no answer from your box. It may have done it all the same.";

// The third column is what the repeated read finds. It decides only when the answer was lost: the
// first row ends as done although the read still says "old".
test.each([
  ['done', async () => ({ ok: true }), 'old', null],
  ['refused', async () => ({ ok: false, error: 'taken' }), 'old', "Couldn't rename: taken"],
  ['unanswered, and done', broken, 'new', null],
  ['unanswered, and not done yet', broken, 'old', doubt],
  ['unanswered, and nobody can tell', broken, null, doubt],
])('a change that was %s', async (_, act, held, message) => {
  const asked: string[] = [];
  const ending = await carryOut(
    () => {
      asked.push('change');
      return act();
    },
    {
      whatFailed: "Couldn't rename",
      reload: async () => {
        asked.push('read');
        return held;
      },
      isDone: name => name === 'new',
    },
  );
  expect(ending).toEqual(message === null ? { done: true } : { done: false, message });
  expect(asked).toEqual(['change', 'read']);
});

test('nobody is told how a change ended whose box was removed meanwhile', async () => {
  // The error itself is an ordinary one, so the null message comes from `boxSeq` having changed
  // while the change was under way.
  const leaving = carryOut(async () => {
    useStore.getState().clearPairing();
    throw new Error('disk full');
  });
  expect(await leaving).toEqual({ done: false, message: null });
  expect(await carryOut(() => Promise.reject(new BoxLeftError()))).toEqual({ done: false, message: null });
});

test('a read that never answers keeps no end from whoever waits for it', async () => {
  vi.useFakeTimers();
  const ending = carryOut(broken, { whatFailed: "Couldn't rename", reload: () => new Promise(() => {}) });
  // Fires the patience timer, which answers null in place of the read. With nothing held, the
  // ending stays in doubt.
  await vi.runAllTimersAsync();
  vi.useRealTimers();
  expect(await ending).toEqual({ done: false, message: doubt });
});
