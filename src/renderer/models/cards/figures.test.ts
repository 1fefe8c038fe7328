/*
 * Fixes how money, axis figures, the cumulative line and the ticks come out, with missing values,
 * empty lists and single points among the cases.
 */
import { expect, test } from 'vitest';
import { axisTokens, buildCumulativePath, chartAxisTicks, money } from './figures.ts';

test.each([
  [0, '$0.00'],
  [0.5, '$0.50'],
  [1.005, '$1.01'],
  [1234.567, '$1234.57'],
  [null, '—'],
])('%s dollars read %s', (dollars, text) => expect(money(dollars)).toBe(text));

// 999_500 reads 1000k because the step to millions looks at the figure before rounding.
test.each([
  [0.5, '1'],
  [1500, '2k'],
  [999_500, '1000k'],
  [1_250_000, '1.3M'],
  [2_000_000, '2M'],
])('%s tokens on the axis read %s', (tokens, text) => expect(axisTokens(tokens)).toBe(text));

// With a maximum of 2 on a height of 200, each 1 lifts the line by 100. The undefined value adds
// nothing but keeps its place.
test.each([
  [[], ''],
  [[1], 'M 0.00 100.00'],
  [[1, undefined, 1], 'M 0.00 100.00 L 300.00 100.00 L 600.00 0.00'],
])('the line of %j', (values, path) => expect(buildCumulativePath(values, 600, 200, 2)).toBe(path));

test.each([
  [0, 'hour', ''],
  [1, 'day', '0'],
  [24, 'hour', '0,6,12,17,23'],
  [7, 'day', '0,2,4,6'],
  [30, 'day', '0,10,19,29'],
])('%s points by the %s have ticks at %s', (count, bucket, at) => {
  // The times are all 0, as only the indexes are compared.
  const ticks = chartAxisTicks(
    Array.from({ length: count }, () => 0),
    bucket,
  );
  expect(ticks.map(({ index }) => index).join()).toBe(at);
});
