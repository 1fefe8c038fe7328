/** The figures of the spend cards, and the lines of their chart. */
import { tickLabel } from '../../rules/format.ts';
import { isFiniteNum } from '../../rules/values.ts';

/** Rounds the decimal as it reads: `toFixed` makes 1.00 of 1.005. */
const CENTS = new Intl.NumberFormat('en-US', {
  minimumFractionDigits: 2,
  maximumFractionDigits: 2,
  useGrouping: false,
});

/**
 * Null, NaN and anything else that isn't a finite number reads as a dash, not as zero dollars.
 */
export const money = (dollars: unknown): string => (isFiniteNum(dollars) ? `$${CENTS.format(dollars)}` : '—');

export function axisTokens(tokens: number): string {
  if (tokens >= 1_000_000) return `${Math.round(tokens / 100_000) / 10}M`;
  return tokens >= 1000 ? `${Math.round(tokens / 1000)}k` : String(Math.round(tokens));
}

export const sumOf = (values: readonly unknown[]): number =>
  values.filter(isFiniteNum).reduce((sum, value) => sum + value, 0);

/**
 * The first point is set apart because a lone one would give 0 / 0, which is NaN.
 */
export const xOf = (index: number, count: number, width: number): number =>
  index === 0 ? 0 : (index / (count - 1)) * width;

/** The running sum of the values, with `max` at the top. */
export function buildCumulativePath(
  values: readonly unknown[],
  width: number,
  height: number,
  max: number,
): string {
  let sum = 0;
  const points = values.map((value, index) => {
    // A value that isn't a number still gets its point, at the height reached so far, so the later
    // ones don't shift.
    if (isFiniteNum(value)) sum += value;
    // Counted down from the height, as y grows downwards in SVG.
    const y = max > 0 ? height - (sum / max) * height : height;
    return `${xOf(index, values.length, width).toFixed(2)} ${y.toFixed(2)}`;
  });
  return points.length > 0 ? `M ${points.join(' L ')}` : '';
}

/**
 * Spreads the ticks evenly from the first point to the last: 24 hours give steps of 5.75, rounded
 * to 0, 6, 12, 17 and 23.
 */
export function chartAxisTicks(times: readonly number[], bucket: string): { index: number; label: string }[] {
  // No more ticks than points, or an index would come up twice.
  const count = Math.min(times.length, bucket === 'hour' ? 5 : 4);
  return Array.from({ length: count }, (_, tick) => {
    const index = Math.round(xOf(tick, count, times.length - 1));
    return { index, label: tickLabel(times[index]!, bucket) };
  });
}
