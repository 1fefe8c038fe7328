/** Dollars, shares and times as the budget writes them, and the cap as it is typed. */
import { withCents } from '../../rules/format.ts';
import { isFiniteNum } from '../../rules/values.ts';

export const HOUR_MS = 3_600_000;
export const DAY_MS = 24 * HOUR_MS;
/**
 * The limit itself is allowed: 100 passes and 100.01 is refused.
 */
const BACKGROUND_CAP_MAX_USD = 100;

/**
 * The cap field also compares what is typed with this text to see whether anything changed.
 */
export const capInputText = (usd: number): string => withCents(isFiniteNum(usd) ? usd : 0);

export const formatUsd = (usd: number): string => `$${capInputText(usd)}`;

/**
 * Drops the cents only when they are zero: $5.00 becomes $5, while $5.50 stays.
 */
export const formatUsdShort = (usd: number): string => formatUsd(usd).replace(/\.00$/, '');

/**
 * A share above 0 but below 1 is written as <1%, so that slight use doesn't read as none.
 */
export function formatPct(pct: unknown): string {
  if (!isFiniteNum(pct) || pct <= 0) return '0%';
  return pct < 1 ? '<1%' : `${Math.round(pct)}%`;
}

export function parseApiKeyCap(typed: string): { ok: true; value: number } | { ok: false; error: string } {
  const text = typed.trim().replace(/^\$/, '');
  if (text === '') return { ok: false, error: 'Enter a daily cap in dollars, for example 5.00.' };
  const value = Number(text);
  // The pattern refuses what Number alone would accept, such as 1e2 or -1. The finite check
  // catches a run of digits so long that it overflows to Infinity.
  if (!/^\d+(\.\d{1,2})?$/.test(text) || !Number.isFinite(value)) {
    return { ok: false, error: 'Use a dollar amount with up to two decimals, for example 5.00.' };
  }
  return value > BACKGROUND_CAP_MAX_USD
    ? { ok: false, error: `The cap can't be more than $${BACKGROUND_CAP_MAX_USD}.` }
    : { ok: true, value };
}

/** By default the system's. */
export interface TimeFormat {
  locale?: string;
  timeZone?: string;
}

export function formatResumes(at: unknown, now: number, { locale, timeZone }: TimeFormat = {}): string {
  if (!isFiniteNum(at)) return '';
  const write = (time: number, options: Intl.DateTimeFormatOptions, language = locale) =>
    new Date(time).toLocaleString(language, { ...options, timeZone });
  // Some languages part hours and minutes by a point.
  const clock = write(at, { hour: '2-digit', minute: '2-digit', hourCycle: 'h23' }, 'en-GB');
  // Compares calendar days as written in the chosen time zone, not spans of 24 hours.
  const isToday = (time: number) =>
    write(time, { dateStyle: 'short' }) === write(now, { dateStyle: 'short' });
  // The midnight that ends today already carries tomorrow's date, so the minute before it is
  // tested: 23:59 is still today.
  if (clock === '00:00' && (at <= now || isToday(at - 60_000))) return 'at midnight';
  if (isToday(at)) return `at ${clock}`;
  const weekday = write(at, { weekday: 'short' });
  // Less than six days ahead a weekday names one day only; from there on the date is added.
  if (at - now < 6 * DAY_MS) return `${weekday} ${clock}`;
  return `${weekday} ${write(at, { month: 'short', day: 'numeric' })} ${clock}`;
}

export function formatElapsed(ms: number): string {
  if (!Number.isFinite(ms) || ms < 0) return '';
  if (ms < HOUR_MS) return 'under an hour';
  const hours = Math.round(ms / HOUR_MS);
  if (hours < 24) return hours === 1 ? '1 hour' : `${hours} hours`;
  // Rounds to half days: 36 hours give 3 / 2 = 1.5, written as 1½ days.
  const days = Math.max(1, Math.round((2 * ms) / DAY_MS) / 2);
  return days === 1 ? '1 day' : `${Math.floor(days)}${days % 1 ? '½' : ''} days`;
}
