/** Sizes, ages, durations, times and counts as the short texts that rows, chips and footers show. */

const SECOND = 1000;
const MINUTE = 60 * SECOND;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;

export const twoDigits = (n: number | string): string => String(n).padStart(2, '0');

/** One decimal, halves up, and none when it is zero: "1.5", "2". */
const oneDecimal = (n: number): string => String(Math.round(n * 10) / 10);

export function formatBytes(bytes: number): string {
  if (!Number.isFinite(bytes) || bytes <= 0) return '';
  if (bytes < 1024) return `${bytes} B`;
  const units = ['KB', 'MB', 'GB', 'TB'];
  let value = bytes / 1024;
  let unit = 0;
  while (value >= 1024 && unit < units.length - 1) {
    value /= 1024;
    unit += 1;
  }
  return `${value < 10 ? oneDecimal(value) : Math.round(value)} ${units[unit]}`;
}

export function formatAge(elapsedMs: number): string {
  if (!Number.isFinite(elapsedMs) || elapsedMs < MINUTE) return 'now';
  if (elapsedMs < HOUR) return `${Math.floor(elapsedMs / MINUTE)}m`;
  if (elapsedMs < DAY) return `${Math.floor(elapsedMs / HOUR)}h`;
  return `${Math.floor(elapsedMs / DAY)}d`;
}

const AGE_UNITS = [
  { below: HOUR, ms: MINUTE, short: 'm', long: 'minute' },
  { below: DAY, ms: HOUR, short: 'h', long: 'hour' },
  { below: 60 * DAY, ms: DAY, short: 'd', long: 'day' },
  { below: 365 * DAY, ms: 30 * DAY, short: 'mo', long: 'month' },
  { below: Number.POSITIVE_INFINITY, ms: 365 * DAY, short: 'y', long: 'year' },
];

/** "just now", "5m ago", or in the long form "5 minutes ago". Nothing for what is no time. */
export function relativeAge(ts: number | null | undefined, now: number, long = false): string {
  if (ts == null || !Number.isFinite(ts)) return '';
  const age = now - ts;
  const unit = AGE_UNITS.find(({ below }) => age < below);
  if (!unit || age < MINUTE) return 'just now';
  const n = Math.floor(age / unit.ms);
  return `${long ? countOf(n, unit.long) : n + unit.short} ago`;
}

function clockParts(ms: number) {
  const seconds = Math.round(ms / SECOND);
  return { h: Math.floor(seconds / 3600), m: Math.floor(seconds / 60) % 60, s: seconds % 60 };
}

/** The largest unit, with the minutes after hours: "45s", "12m", "1h5m". */
export function formatTimerDuration(ms: number): string {
  if (!Number.isFinite(ms) || ms <= 0) return '0s';
  const { h, m, s } = clockParts(ms);
  if (h) return m ? `${h}h${m}m` : `${h}h`;
  return m ? `${m}m` : `${s}s`;
}

/** Down to the second: "1h0m12s". */
export function formatDuration(ms: number): string {
  if (!(ms >= SECOND)) return '<1s';
  const { h, m, s } = clockParts(ms);
  if (h) return `${h}h${m}m${s}s`;
  return m ? `${m}m${s}s` : `${s}s`;
}

/** Whole minutes passed, with the hours apart: "42s", "5m", "1h 0m". */
export function formatIdleDuration(ms: number): string {
  const minutes = Math.floor(ms / MINUTE);
  if (minutes >= 60) return `${Math.floor(minutes / 60)}h ${minutes % 60}m`;
  return minutes ? `${minutes}m` : `${Math.floor(ms / SECOND)}s`;
}

/** Counts on past the hour: "0:05", "61:40". */
export function formatElapsedClock(seconds: number): string {
  const whole = Math.max(0, Math.floor(seconds));
  return `${Math.floor(whole / 60)}:${twoDigits(whole % 60)}`;
}

export function formatEta(ms: number | null | undefined): string | null {
  if (ms == null || !Number.isFinite(ms) || ms <= 0) return null;
  const minutes = Math.max(1, Math.round(ms / MINUTE));
  const h = Math.floor(minutes / 60);
  const m = minutes % 60;
  if (!h) return `~${m}m`;
  return m ? `~${h}h ${m}m` : `~${h}h`;
}

/** Whole hours until then, at least one: "5h". */
export function expiryLabel(expiresAt: number | null | undefined, now: number): string {
  if (expiresAt == null || !Number.isFinite(expiresAt) || expiresAt <= now) return '';
  return `${Math.max(1, Math.floor((expiresAt - now) / HOUR))}h`;
}

/** Made at its first use: the first one has the browser read its calendars, for which the start would wait. */
export function dateFormat(locale: string | undefined, options: Intl.DateTimeFormatOptions) {
  let made: Intl.DateTimeFormat | undefined;
  return {
    format(ms: number): string {
      made ??= new Intl.DateTimeFormat(locale, options);
      return made.format(ms);
    },
  };
}

const CLOCK = { hour: 'numeric', minute: '2-digit' } as const;

/** When a limit resets, in the user's locale and by its clock: today, this week, later. */
export const RESET_TIME_FMT = dateFormat(undefined, CLOCK);
export const RESET_DAY_TIME_FMT = dateFormat(undefined, { weekday: 'short', ...CLOCK });
export const RESET_DATE_TIME_FMT = dateFormat(undefined, {
  weekday: 'short',
  month: 'short',
  day: 'numeric',
  ...CLOCK,
});

const MOMENT_FMT = dateFormat(undefined, {
  month: 'short',
  day: 'numeric',
  hour: '2-digit',
  minute: '2-digit',
  hourCycle: 'h23',
});

/** "Dec 26, 09:05", or nothing for what is no time. */
export function formatMoment(at: number | string | null | undefined): string {
  const ms = new Date(at ?? Number.NaN).getTime();
  return Number.isNaN(ms) ? '' : MOMENT_FMT.format(ms);
}

/** "09:05", or nothing for what is no time. */
export function formatClockTime(ms: number | null | undefined): string {
  const date = new Date(ms ?? Number.NaN);
  return Number.isNaN(date.getTime()) ? '' : `${twoDigits(date.getHours())}:${twoDigits(date.getMinutes())}`;
}

const MONTH_DAY = dateFormat('en-US', { month: 'short', day: 'numeric' });

/** A chart's tick: "14:00" between hours, else "Mar 7". */
export const tickLabel = (ms: number, bucket: string): string =>
  bucket === 'hour' ? `${twoDigits(new Date(ms).getHours())}:00` : MONTH_DAY.format(ms);

const thousands = (n: number): string => `${n < 100_000 ? oneDecimal(n / 1000) : Math.round(n / 1000)}k`;

export function formatTokenCount(n: number): string {
  if (n < 1000) return String(n);
  return n < 1_000_000 ? thousands(n) : `${oneDecimal(n / 1_000_000)}M`;
}

export const formatTokens = (n: number): string =>
  n < 1000 ? countOf(n, 'token') : `${thousands(n)} tokens`;

/** Half a cent counts as one, though 0.075 is a little less to a computer. */
export const withCents = (usd: number): string => (Math.round(usd * 100 + 1e-7) / 100).toFixed(2);

export function formatUsdEstimate(usd: unknown): string | null {
  if (typeof usd !== 'number' || !Number.isFinite(usd) || usd < 0) return null;
  return usd > 0 && usd < 0.01 ? '<$0.01' : `$${withCents(usd)}`;
}

/** "1 line", "12 lines". */
export const countOf = (n: number, one: string, many = `${one}s`): string => `${n} ${n === 1 ? one : many}`;

/** The ending of a number's ordinal: 1st, 2nd, 11th. */
export const ordinal = (n: number): string =>
  n % 100 >= 11 && n % 100 <= 13 ? 'th' : (['th', 'st', 'nd', 'rd'][n % 10] ?? 'th');

/** An identifier as words: "max_output-tokens" reads "Max Output Tokens". */
export const titleCase = (identifier: string): string =>
  identifier
    .split(/[-_]/)
    .map(word => word.charAt(0).toUpperCase() + word.slice(1))
    .join(' ');
