/*
 * Counts the questions that reach a fake wire: the early one takes 1, so "set get" drops that
 * answer and gets 2 and 3.
 */
import { expect, test } from 'vitest';
import { askAhead } from './ask-ahead.ts';

test.each([
  ['get get', [1, 2]],
  ['set get', [2, 3]],
])('of "%s" only a first question gets the early answer', async (questions, answers) => {
  let asked = 0;
  const wire = askAhead({ invoke: async () => ++asked, on: () => () => {}, pathForFile: () => '' }, 'get');
  expect(await Promise.all(questions.split(' ').map(channel => wire.invoke(channel)))).toEqual(answers);
});
