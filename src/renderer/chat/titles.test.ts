import { expect, test } from 'vitest';
import type { Message } from '../../shared/transcript.ts';
import { countUserTurns, shouldAutoRename } from './titles.ts';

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
