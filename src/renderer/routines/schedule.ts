/** A schedule as people choose it, to and from its cron expression. */
import { twoDigits } from '../rules/format.ts';
import { cronFields, nextCronRun } from './cron.ts';
import { DOW_SHORT, timeOfDay } from './dates.ts';

/**
 * The `kind` type is drawn from these values, and `scheduleToCron` needs an entry for each of
 * them.
 */
export const SCHEDULE_KINDS = [
  { value: 'hourly', label: 'Hourly' },
  { value: 'daily', label: 'Daily' },
  { value: 'weekdays', label: 'Weekdays' },
  { value: 'weekly', label: 'Weekly' },
  { value: 'monthly', label: 'Monthly' },
  { value: 'custom', label: 'Custom' },
] as const;

/**
 * Holds the fields of all kinds at once; `kind` decides which ones count. Hourly reads `minute`
 * alone, monthly also `hour` and `dom`.
 */
export interface RoutineSchedule {
  kind: (typeof SCHEDULE_KINDS)[number]['value'];
  minute: number;
  hour: number;
  /** Sunday is 0. */
  days: number[];
  dom: number;
  /** Counts for "custom" only. */
  cron: string;
}

/**
 * Also fills what an expression leaves open: "5 * * * *" gets hour 9 and dom 1 from here. Copies
 * made by spreading share the `days` array, so replace it rather than change it in place.
 */
export const DEFAULT_SCHEDULE: RoutineSchedule = {
  kind: 'daily',
  minute: 0,
  hour: 9,
  days: [1],
  dom: 1,
  cron: '0 9 * * *',
};

/**
 * Monday comes first but Sunday keeps the number 0, so days [0, 6] are listed as "Sat, Sun".
 */
export const WEEK_DAYS = [1, 2, 3, 4, 5, 6, 0].map(day => ({ day, label: DOW_SHORT[day]! }));

/**
 * The one spelling of a day list, sorted and without duplicates: [3, 1, 3] gives "1,3".
 * `simpleForm` compares against it.
 */
const dayList = (days: number[]): string => [...new Set(days)].sort((a, b) => a - b).join();

/**
 * Checks nothing: weekly without days would give four fields, a case that `scheduleError` reports.
 */
export function scheduleToCron({ kind, minute, hour, days, dom, cron }: RoutineSchedule): string {
  return {
    hourly: `${minute} * * * *`,
    daily: `${minute} ${hour} * * *`,
    weekdays: `${minute} ${hour} * * 1-5`,
    weekly: `${minute} ${hour} * * ${dayList(days)}`,
    monthly: `${minute} ${hour} ${dom} * *`,
    custom: cron.trim(),
  }[kind];
}

/**
 * Accepts a number only as it would be written back: "9" but not "09". Zero is a valid result, so
 * callers must compare with null.
 */
const canonNum = (text: string, low: number, high: number): number | null =>
  /^(0|[1-9]\d*)$/.test(text) && Number(text) >= low && Number(text) <= high ? Number(text) : null;

/**
 * Returns just the fields that the expression settles, or null where rebuilding it could change
 * its text.
 */
function simpleForm(cron: string): Partial<RoutineSchedule> | null {
  const fields = cronFields(cron);
  if (!fields) return null;
  const [minuteText, hourText, domText, month, dow] = fields;
  const minute = canonNum(minuteText, 0, 59);
  if (minute === null || month !== '*') return null;
  // Has to precede the hour check, which would turn "*" down.
  if (hourText === '*' && domText === '*' && dow === '*') return { kind: 'hourly', minute };
  const hour = canonNum(hourText, 0, 23);
  if (hour === null) return null;
  // With both day fields restricted cron fires on either, which no simple kind can say.
  if (domText !== '*') {
    const dom = canonNum(domText, 1, 31);
    return dom !== null && dow === '*' ? { kind: 'monthly', minute, hour, dom } : null;
  }
  if (dow === '*' || dow === '1-5') return { kind: dow === '*' ? 'daily' : 'weekdays', minute, hour };
  const days = dow.split(',').map(Number);
  // The pattern keeps out ranges and 7; the comparison keeps out "6,0", which would be saved as
  // "0,6".
  return /^[0-6](,[0-6])*$/.test(dow) && dayList(days) === dow
    ? { kind: 'weekly', minute, hour, days }
    : null;
}

/** Knows what `scheduleToCron` writes and nothing else, so that saving never rewords an expression. */
export const cronToSchedule = (cron: string): RoutineSchedule => ({
  ...DEFAULT_SCHEDULE,
  kind: 'custom',
  ...simpleForm(cron),
  cron: cron.trim(),
});

const isWithin = (n: number, low: number, high: number) => Number.isInteger(n) && n >= low && n <= high;

/**
 * Looks at what the chosen kind uses, so a bad `dom` left over from monthly doesn't block a daily
 * schedule.
 */
export function scheduleError(
  { kind, minute, days, dom, cron }: RoutineSchedule,
  now: number,
): string | null {
  if (kind === 'hourly' && !isWithin(minute, 0, 59)) return 'Minute must be 0–59';
  if (kind === 'weekly' && days.length === 0) return 'Pick at least one day';
  if (kind === 'monthly' && !isWithin(dom, 1, 31)) return 'Day of month must be 1–31';
  if (kind !== 'custom') return null;
  // Comes before the search for a run, which finds none for a malformed expression either and
  // would give the wrong reason.
  if (!cronFields(cron)) return 'A cron has five fields: minute hour day month weekday';
  return nextCronRun(cron, now) === null ? 'That cron never fires' : null;
}

/**
 * "9:05" and "09:05" both give hour 9, minute 5; "24:00" and "9:5" give null.
 */
export function parseTimeInput(text: string): { hour: number; minute: number } | null {
  const match = /^([01]?\d|2[0-3]):([0-5]\d)$/.exec(text.trim());
  return match && { hour: Number(match[1]), minute: Number(match[2]) };
}

/**
 * Pads the hour, which `timeOfDay` leaves as given: 9 and 0 become "09:00".
 */
export const formatTimeInput = (hour: number, minute: number): string => timeOfDay(twoDigits(hour), minute);
