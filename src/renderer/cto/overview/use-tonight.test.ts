/*
 * Checks the pure ordering helpers of tonight's plan: swapping a task with its neighbour, and
 * sorting tasks by the user's order.
 */
import { expect, test } from 'vitest';
import { inOrder, moved } from './use-tonight.ts';

const task = (id: string) => ({ id, name: id, prompt: id, cls: '' });

// A null from moved turns into undefined through the optional call, hence the last three rows.
test.each([
  ['b', -1, 'bac'],
  ['b', 1, 'acb'],
  ['a', -1, undefined],
  ['c', 1, undefined],
  ['gone', 1, undefined],
] as const)('moving %s by %i gives %s', (id, step, order) =>
  expect(moved(['a', 'b', 'c'], id, step)?.join('')).toBe(order),
);

test('a task that has come since the user ordered them stands last', () =>
  expect(inOrder(['new', 'a', 'b'].map(task), ['b', 'a', 'gone']).map(({ id }) => id)).toEqual([
    'b',
    'a',
    'new',
  ]));
