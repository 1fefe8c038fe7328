/*
 * Checks the placing against a fixed window, with numbers that follow from its 8 px edge and the
 * default gap of 4.
 */
import { expect, test } from 'vitest';
import { placeFloating } from './place-floating.ts';

const WINDOW = { width: 1000, height: 800 };
const below = { top: 100, bottom: 120, left: 400, right: 480 };
const high = { width: 200, height: 300 };

// In the first case 92 px above can't hold 300 + 4 and 672 below can, so the top is 120 + 4. The
// last fits on neither side and stays below, where there is more room; both its coordinates end at
// the edge.
test.each([
  [
    'flips down where there is more room',
    { ...below },
    high,
    'above',
    'end',
    { top: 124, left: 280, side: 'below' },
  ],
  [
    'flips up',
    { ...below, top: 680, bottom: 700 },
    high,
    'below',
    'start',
    { top: 376, left: 400, side: 'above' },
  ],
  ['stays where it fits', below, high, 'below', 'center', { top: 124, left: 340, side: 'below' }],
  [
    'keeps off the edges',
    { ...below, left: 960, right: 990 },
    high,
    'below',
    'start',
    { top: 124, left: 792, side: 'below' },
  ],
  [
    'pins what is too large',
    below,
    { width: 2000, height: 900 },
    'below',
    'end',
    { top: 8, left: 8, side: 'below' },
  ],
] as const)('%s', (_, anchor, size, placement, align, placed) =>
  expect(placeFloating(anchor, size, WINDOW, placement, align)).toEqual(placed),
);
