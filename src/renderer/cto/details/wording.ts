/** The drill-downs' figures in words. */
import type { Interaction, Rhythm, ToolIntegration, ToolProbe } from '../../../shared/cto-details.ts';
import { countOf, formatAge, formatMoment } from '../../rules/format.ts';
import { isFiniteNum } from '../../rules/values.ts';

/** The box writes 0 for no time. */
export const formatTime = (ms: number | null | undefined): string => formatMoment(ms || null);

/**
 * From 1440 minutes on, the age is in whole days: 3000 minutes give "2d". A time later than `now`
 * makes the minutes negative, and the floor of 1 turns that into "<1m".
 */
export function relativeTime(then: number, now: number): string {
  const minutes = Math.floor((now - then) / 60_000);
  if (minutes < 60) return `<${Math.max(1, minutes)}m`;
  return minutes < 1440 ? `<${Math.floor(minutes / 60)}h` : `${Math.floor(minutes / 1440)}d`;
}

/**
 * The inner max lifts negatives to 0 and the outer min caps at 1.
 */
export const clampUnit = (value: number): number => Math.min(1, Math.max(0, value));

/** An emptied field is no number, and above all not 0. */
export const typedNumber = (text: string): number | null =>
  text.trim() !== '' && Number.isFinite(Number(text)) ? Number(text) : null;

/**
 * Gives a number, not text, so trailing zeros go: 1.504 becomes 1.5.
 */
export const twoDecimals = (value: number): number => Math.round(value * 100) / 100;

/**
 * Rounds to minutes before splitting, so 59 minutes 50 seconds become "1h" and never "60m". 90
 * minutes give "1h 30m", and 120 give "2h" without a zero part.
 */
function sessionLength(ms: number): string {
  const minutes = Math.round(ms / 60_000);
  if (minutes < 60) return `${minutes}m`;
  return `${Math.floor(minutes / 60)}h${minutes % 60 ? ` ${minutes % 60}m` : ''}`;
}

/**
 * Both bounds belong to the outer words: exactly -0.2 is terse and exactly 0.2 is thorough.
 */
function verbosity(value: number): string {
  if (value <= -0.2) return 'terse';
  return value >= 0.2 ? 'thorough' : 'balanced';
}

export function interactionPairs(interaction: Interaction): [label: string, text: string][] {
  const { promptFreqEwma, sessionLenMedian, questionMix, correctionRate, verbosityPref } = interaction;
  // With neither frequency nor session length, the whole list is empty, even if the other figures
  // exist.
  if (promptFreqEwma === null && sessionLenMedian === null) return [];
  const { corrected, total } = correctionRate;
  // A weight that is missing or not finite counts as 0, so the sort never compares with NaN.
  const weight = (kind: string) => [questionMix[kind]].find(isFiniteNum) ?? 0;
  const kinds = Object.keys(questionMix).sort((a, b) => weight(b) - weight(a));
  // A figure that can't be shown becomes false or an empty string, and the filter below drops its
  // row. The test on `total` also prevents a division by zero; 3 corrected of 40 reads "3/40
  // (8%)".
  const pairs: [string, string | false][] = [
    ['Prompt frequency', promptFreqEwma !== null && `${promptFreqEwma.toFixed(2)} /h`],
    ['Session length (median)', sessionLenMedian !== null && sessionLength(sessionLenMedian)],
    ['Question mix', kinds.slice(0, 3).join(' · ')],
    ['Correction rate', total > 0 && `${corrected}/${total} (${Math.round((100 * corrected) / total)}%)`],
    ['Verbosity pref', verbosityPref.source === 'inferred' && verbosity(verbosityPref.value)],
  ];
  return pairs.filter((pair): pair is [string, string] => Boolean(pair[1]));
}

export function rhythmLine({ tzOffset, tzConfidence, dayCount, lowConfidence }: Rhythm): string {
  // Only zero and positive offsets need a sign added, as in UTC+0; a negative one brings its own.
  const zone =
    tzOffset === null
      ? 'No timezone inferred yet'
      : `Inferred timezone UTC${tzOffset >= 0 ? '+' : ''}${tzOffset}·${Math.round(tzConfidence * 100)}% confidence`;
  return `${zone} · ${countOf(dayCount, 'activity day')}${lowConfidence ? ' — low confidence until 14 days' : ''}`;
}

/**
 * The hour wraps into 0 to 23 after rounding: 23.6 rounds to 24 and shows 0, and -1 shows 23. A
 * missing weight is 0.00 in the chip but a dash in its title.
 */
export const peakChip = ({ mu_hour, kappa, w }: Rhythm['components'][number]) => ({
  text: `~${((Math.round(mu_hour) % 24) + 24) % 24}:00 · w${(w ?? 0).toFixed(2)}`,
  title: `peak ≈ ${mu_hour.toFixed(1)}:00 · concentration ${kappa?.toFixed(2) ?? '—'} · weight ${w?.toFixed(2) ?? '—'}`,
});

/**
 * An average of 0 is still a figure; only null counts as absent. Each half can be missing alone,
 * which gives four wordings.
 */
export function vitalityText({ vitality: { ewma, last_event } }: ToolIntegration, now: number): string {
  const inflow = ewma === null ? null : `${twoDecimals(ewma)} inflow ewma`;
  if (last_event === null) return inflow ?? 'no probe data';
  return `${inflow ?? 'probed, no inflow fields'} · last event ${formatAge(now - last_event)} ago`;
}

/**
 * A failed run shows its error, then its status if the error is empty, then "?".
 */
function lastRun({ lastAt, lastOk, lastError, lastStatus }: ToolProbe, now: number): string {
  if (lastAt === null) return 'never run';
  return lastOk ? `ok ${formatAge(now - lastAt)} ago` : `fail: ${lastError || lastStatus || '?'}`;
}

export function probesText(
  { probes: { configured, consented, probes } }: ToolIntegration,
  now: number,
): string {
  // Consent matters only while nothing is configured; after that the probes speak for themselves.
  if (!configured) return consented ? 'granted, no spec written yet' : 'paused — no secret grants this tool';
  return probes
    .map(
      probe =>
        `${probe.name} every ${probe.effectiveMs === null ? '?' : formatAge(probe.effectiveMs)} (${lastRun(probe, now)})`,
    )
    .join('; ');
}
