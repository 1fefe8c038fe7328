import { expect, test } from 'vitest';
import { formatHiddenTodosSummary, selectActiveTodos, selectVisibleTodos } from './todos.ts';

/**
 * The capitals check that case is ignored, and `blocked` is a status the code doesn't know, which
 * must count as pending.
 */
const STATUS = { p: 'pending', r: 'IN_PROGRESS', d: 'completed', x: 'cancelled', b: 'blocked' };
const todos = (list: string) =>
  list.split(' ').map(content => ({ content, status: STATUS[content[0] as keyof typeof STATUS] }));

test.each([
  ['d1 p1 r1', 'r1 p1 d1', null],
  ['d1 d2 d3 p1 p2 b3 r1', 'r1 p1 p2 b3 d1', '+ 2 done'],
  ['x1 r1 p1 p2 p3 p4 p5', 'r1 p1 p2 p3 p4', '+ 1 pending & 1 done'],
])('of %s show %s', (all, shown, rest) => {
  const { visible, hiddenPending, hiddenDone } = selectVisibleTodos(todos(all));
  expect(visible.map(({ content }) => content).join(' ')).toBe(shown);
  expect(formatHiddenTodosSummary(hiddenPending, hiddenDone)).toBe(rest);
});

test('what the stream last said wins over the transcript, an empty list too', () => {
  const old = todos('p1');
  // `toBe` asks for the very same array, not a copy.
  expect(selectActiveTodos(null, old, false)).toBe(old);
  expect(selectActiveTodos([], old, false)).toBeNull();
  expect(selectActiveTodos(null, old, true)).toBeNull();
});
