/** Words for when a run was or will be, in this machine's time zone. */
import { twoDigits } from '../rules/format.ts';

/**
 * Sunday must come first, because `getDay()` counts from 0 for Sunday and is used as the index
 * here and in `DOW_SHORT`.
 */
const WEEKDAY_FULL = ['Sunday', 'Monday', 'Tuesday', 'Wednesday', 'Thursday', 'Friday', 'Saturday'];
export const DOW_SHORT = WEEKDAY_FULL.map(day => day.slice(0, 3));
export const DOW_PLURAL = WEEKDAY_FULL.map(day => `${day}s`);
export const MON_SHORT = ['Jan', 'Feb', 'Mar', 'Apr', 'May', 'Jun', 'Jul', 'Aug', 'Sep', 'Oct', 'Nov', 'Dec'];

export const DAY_MS = 86_400_000;

export const ownTimeZone = (): string => Intl.DateTimeFormat().resolvedOptions().timeZone;

export const timeOfDay = (hour: number | string, minute: number | string): string =>
  `${hour}:${twoDigits(minute)}`;

/** "9:05" */
export function clockHM(time: number): string {
  const date = new Date(time);
  return timeOfDay(date.getHours(), date.getMinutes());
}

export const weekdayOf = (time: number): string => WEEKDAY_FULL[new Date(time).getDay()]!;

export const shortDay = (time: number): string => DOW_SHORT[new Date(time).getDay()]!;

/** "24 Oct" */
export function dayAndMonth(time: number): string {
  const date = new Date(time);
  return `${date.getDate()} ${MON_SHORT[date.getMonth()]}`;
}

const fullDate = (time: number): string => `${shortDay(time)} ${dayAndMonth(time)}`;

/**
 * Midnight in local time; `setHours` changes only the date made here and returns the new
 * timestamp.
 */
const startOfDay = (time: number): number => new Date(time).setHours(0, 0, 0, 0);

/** Rounded, since a day may have 23 or 25 hours. */
export const calendarDaysFrom = (now: number, time: number): number =>
  Math.round((startOfDay(time) - startOfDay(now)) / DAY_MS);

/** At the same time of day. */
export function daysLater(time: number, days: number): number {
  // Steps by calendar day instead of adding `DAY_MS`, which would shift the hour across a change
  // of the clock. `setDate` carries into the next month: 30 January and 3 days give 2 February.
  const date = new Date(time);
  return date.setDate(date.getDate() + days);
}

/**
 * From seven days on a weekday alone would be ambiguous, so the date takes over. Seen from Monday
 * 20 October, Sunday is "Sun 9:00" but the Monday after is "Mon 27 Oct", without a time. A time
 * already past today or earlier shows as the clock alone.
 */
export function nextLabel(time: number | null, now: number): string {
  if (time === null) return '—';
  const days = calendarDaysFrom(now, time);
  if (days <= 0) return clockHM(time);
  if (days >= 7) return fullDate(time);
  return `${days === 1 ? 'Tomorrow' : shortDay(time)} ${clockHM(time)}`;
}

/**
 * A time before today also reads as 'today'.
 */
export function nextDayWord(time: number, now: number): string {
  const days = calendarDaysFrom(now, time);
  if (days <= 0) return 'today';
  return days === 1 ? 'tomorrow' : fullDate(time);
}

export function nextRunPhrase(time: number | null, now: number): string {
  if (time === null) return 'not scheduled';
  const days = calendarDaysFrom(now, time);
  // Two to six days ahead the weekday is enough; nearer or farther `nextDayWord` chooses between
  // today, tomorrow and the full date.
  return `${days >= 2 && days <= 6 ? shortDay(time) : nextDayWord(time, now)} at ${clockHM(time)}`;
}

/**
 * Unlike `nextLabel`, this gives the date from two days ahead.
 */
export const nextLabelLong = (time: number, now: number): string =>
  calendarDaysFrom(now, time) <= 1 ? `${nextDayWord(time, now)} ${clockHM(time)}` : fullDate(time);

/**
 * Stops at six days back, since seven days ago has the same weekday as today.
 */
const isPastWeek = (days: number): boolean => days <= -1 && days >= -6;

/**
 * Days still to come aren't in the past week, so they get the date, as do those seven or more days
 * back.
 */
export function whenLabel(time: number, now: number): string {
  const days = calendarDaysFrom(now, time);
  if (days === 0) return `Today ${clockHM(time)}`;
  return isPastWeek(days) ? `${shortDay(time)} ${clockHM(time)}` : dayAndMonth(time);
}

export function inboxTimeLabel(time: number, now: number): string {
  const days = calendarDaysFrom(now, time);
  if (days === 0) return clockHM(time);
  return isPastWeek(days) ? shortDay(time) : dayAndMonth(time);
}

export const runDateParts = (time: number) => ({
  day: `${shortDay(time)} ${new Date(time).getDate()}`,
  time: clockHM(time),
});

export const runCrumbLabel = (time: number): string => `${fullDate(time)} · ${clockHM(time)}`;

/**
 * Never below 0, so a time slightly ahead of `now` reads as "0s".
 */
const wholeSeconds = (ms: number): number => Math.max(0, Math.round(ms / 1000));

/**
 * Rounds down after the seconds: 90 minutes are "1h". Hours run on to 47, and 48 become "2d".
 */
export function agoText(time: number, now: number): string {
  const seconds = wholeSeconds(now - time);
  const hours = Math.floor(seconds / 3600);
  if (seconds < 60) return `${seconds}s`;
  if (hours < 1) return `${Math.floor(seconds / 60)}m`;
  return hours < 48 ? `${hours}h` : `${Math.floor(hours / 24)}d`;
}

/** "2m 05s" */
export function runDuration(ms: number): string {
  // Minutes aren't split into hours: 3,725,000 ms give "62m 05s".
  const seconds = wholeSeconds(ms);
  return `${Math.floor(seconds / 60)}m ${twoDigits(seconds % 60)}s`;
}
