/** When a limit resets, in words. */
import { formatTimerDuration, RESET_DATE_TIME_FMT, RESET_DAY_TIME_FMT, RESET_TIME_FMT } from './format.ts';
import { isFiniteNum } from './values.ts';

export const HOUR_MS = 3_600_000;
export const WEEKLY_SPAN_MS = 7 * 24 * HOUR_MS;

/**
 * Goes by the calendar day in the local time zone: 23:59 and 00:01 are two days, though two
 * minutes apart.
 */
export const isSameLocalDay = (a: number, b: number): boolean =>
  new Date(a).toDateString() === new Date(b).toDateString();

/** The time alone today, with the weekday within a week, else with the date. */
export function formatResetAt(resetsAt: number | null | undefined, now: number): string {
  if (!isFiniteNum(resetsAt)) return '';
  if (isSameLocalDay(resetsAt, now)) return RESET_TIME_FMT.format(resetsAt);
  // A reset that passed on an earlier day gives a negative difference, and so gets the weekday
  // too.
  return (resetsAt - now < WEEKLY_SPAN_MS ? RESET_DAY_TIME_FMT : RESET_DATE_TIME_FMT).format(resetsAt);
}

/** "45m", "2h5m", "3d4h". */
export function formatResetDistance(ms: number): string {
  // Zero, negative, NaN and infinite distances all end here, so the arithmetic below sees positive
  // finite numbers.
  if (!(ms > 0 && Number.isFinite(ms))) return 'now';
  if (ms < 60_000) return 'under a minute';
  if (ms < 24 * HOUR_MS) return formatTimerDuration(ms);
  // Minutes are dropped from a day on: 76.5 hours become 76, then "3d4h", and exactly 24 become
  // "1d".
  const hours = Math.floor(ms / HOUR_MS);
  return `${Math.floor(hours / 24)}d${hours % 24 ? `${hours % 24}h` : ''}`;
}

export function formatWindowReset(resetsAt: number | null | undefined, now: number): string | null {
  if (!isFiniteNum(resetsAt)) return null;
  if (resetsAt <= now) return 'resetting…';
  const distance = `resets in ${formatResetDistance(resetsAt - now)}`;
  // The clock time is added just when the reset falls on another day.
  return isSameLocalDay(resetsAt, now) ? distance : `${distance} (${formatResetAt(resetsAt, now)})`;
}
