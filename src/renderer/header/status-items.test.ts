/*
 * Pins down both cuts of the bar to the pixel: 560 and 420 themselves still count as the wider
 * case.
 */
import { expect, test } from 'vitest';
import { selectStatusItems } from './status-items.ts';

const items = [81, 60, 59, 80, 100].map(priority => ({ id: `i${priority}`, priority }));

test.each([
  [560, 'i81 i60 i59 i80', ''],
  [559, 'i81 i60 i80', 'i59'],
  [420, 'i81 i60 i80', 'i59'],
  [419, 'i81 i80', 'i60 i59'],
])('at %s px %s show', (width, visible, overflow) => {
  // Hidden by its id, i100 shows up in neither list, whatever its priority.
  const selected = selectStatusItems(items, width, ['i100']);
  expect(Object.values(selected).map(list => list.map(({ id }) => id).join(' '))).toEqual([
    visible,
    overflow,
  ]);
});
