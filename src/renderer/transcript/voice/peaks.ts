/** A recording's waveform, from the microphone's levels to the bars that are drawn, and its clock. */

const STORED_PEAKS = 400;

const quantizePeak = (level: number): number => (level > 0 ? Math.round(Math.min(1, level) * 255) : 0);

/** The largest of each stretch, so that a short loud sound stays visible. */
function largestOf(values: readonly number[], stretches: number): number[] {
  if (values.length <= stretches) return [...values];
  const edge = (stretch: number) => Math.floor((stretch * values.length) / stretches);
  return Array.from({ length: stretches }, (_, i) => Math.max(0, ...values.slice(edge(i), edge(i + 1))));
}

export const downsamplePeaks = (levels: readonly number[], max = STORED_PEAKS): Uint8Array =>
  Uint8Array.from(largestOf(levels.map(quantizePeak), max));

export const bucketPeaks = (peaks: Uint8Array, bars: number): number[] =>
  largestOf([...peaks], bars).map(peak => peak / 255);

export function normalizeForDisplay(values: number[]): number[] {
  const largest = Math.max(0, ...values);
  return largest === 0 ? values : values.map(value => value / largest);
}

/** "1:05" */
export function formatClock(ms: number): string {
  const seconds = Number.isFinite(ms) && ms > 0 ? Math.floor(ms / 1000) : 0;
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`;
}
