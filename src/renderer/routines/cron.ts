/**
 * Five-field cron expressions as the box reads them: digits only, 7 is Sunday too, and where both day fields are
 * restricted either may match. The box fires them in its own time zone; without a zone they are read in this machine's.
 */
import { DAY_MS } from './dates.ts';

export const MINUTE_MS = 60_000;
const HORIZON_MS = 366 * DAY_MS;

export type CronFields = [minute: string, hour: string, dom: string, month: string, dow: string];

export function cronFields(cron: string): CronFields | null {
  const fields = cron.trim().split(/\s+/);
  return fields.length === 5 ? (fields as CronFields) : null;
}

type Allowed = ReadonlySet<number> | 'any';

const ITEM = /^(?:\*|(\d+)(?:-(\d+))?)(?:\/(\d+))?$/;

/** Null for a field that is invalid. */
function cronFieldSet(field: string, low: number, high: number): Allowed | null {
  if (field === '*') return 'any';
  const values = new Set<number>();
  for (const item of field.split(',')) {
    const match = ITEM.exec(item);
    if (!match) return null;
    const from = Number(match[1] ?? low);
    const to = Number(match[2] ?? match[1] ?? high);
    const step = Number(match[3] ?? 1);
    if (step < 1 || from < low || to > high || from > to) return null;
    for (let value = from; value <= to; value += step) values.add(value);
  }
  return values;
}

type Cron = Record<'minute' | 'hour' | 'dom' | 'month' | 'dow', Allowed>;

function parseCron(cron: string): Cron | null {
  const fields = cronFields(cron);
  if (!fields) return null;
  const minute = cronFieldSet(fields[0], 0, 59);
  const hour = cronFieldSet(fields[1], 0, 23);
  const dom = cronFieldSet(fields[2], 1, 31);
  const month = cronFieldSet(fields[3], 1, 12);
  const dow = cronFieldSet(fields[4], 0, 7);
  return minute && hour && dom && month && dow && { minute, hour, dom, month, dow };
}

const allows = (allowed: Allowed, value: number): boolean => allowed === 'any' || allowed.has(value);

const formats = new Map<string, Intl.DateTimeFormat | null>();

/** Null for a zone that isn't known here. */
function formatIn(zone: string): Intl.DateTimeFormat | null {
  if (!formats.has(zone)) {
    const numeric = 'numeric';
    const fields = { year: numeric, month: numeric, day: numeric, hour: numeric, minute: numeric } as const;
    try {
      formats.set(zone, new Intl.DateTimeFormat('en', { ...fields, timeZone: zone, hourCycle: 'h23' }));
    } catch {
      formats.set(zone, null);
    }
  }
  return formats.get(zone)!;
}

/** What clock and calendar show in the zone, as the fields of a date in UTC. */
export function clockIn(zone: string | undefined, time: number): Date {
  const format = zone ? formatIn(zone) : null;
  if (!format) {
    const date = new Date(time);
    return new Date(time - date.getTimezoneOffset() * MINUTE_MS);
  }
  const parts = Object.fromEntries(
    format.formatToParts(time).map(({ type, value }) => [type, Number(value)]),
  );
  return new Date(Date.UTC(parts.year!, parts.month! - 1, parts.day!, parts.hour!, parts.minute!));
}

function matchesDay({ dom, month, dow }: Cron, date: Date): boolean {
  if (!allows(month, date.getUTCMonth() + 1)) return false;
  const weekday = date.getUTCDay();
  const byDate = allows(dom, date.getUTCDate());
  const byWeekday = allows(dow, weekday) || (weekday === 0 && allows(dow, 7));
  return dom !== 'any' && dow !== 'any' ? byDate || byWeekday : byDate && byWeekday;
}

/**
 * How many minutes from this one on can't match; 0 when it matches. A leap over a day stops two hours short of its
 * end, because a change of the clock may bring midnight nearer.
 */
function minutesToSkip(cron: Cron, date: Date): number {
  const hour = date.getUTCHours();
  const toNextHour = 60 - date.getUTCMinutes();
  if (!matchesDay(cron, date)) return toNextHour + 60 * Math.max(0, 21 - hour);
  if (!allows(cron.hour, hour)) return toNextHour;
  return allows(cron.minute, date.getUTCMinutes()) ? 0 : 1;
}

/** The first matching minute after `start`; null when there is none within 366 days. */
export function nextCronRun(cron: string, start: number, zone?: string): number | null {
  const parsed = parseCron(cron);
  if (!parsed) return null;
  const first = Math.floor(start / MINUTE_MS) * MINUTE_MS + MINUTE_MS;
  // Steps are absolute: by local fields, autumn's repeated hour would lead backwards.
  for (let time = first; time < first + HORIZON_MS; ) {
    const skip = minutesToSkip(parsed, clockIn(zone, time));
    if (skip === 0) return time;
    time += skip * MINUTE_MS;
  }
  return null;
}
