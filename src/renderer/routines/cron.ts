/**
 * Five-field cron expressions as the box reads them: digits only, 7 is Sunday too, and where both day fields are
 * restricted either may match. The box fires them in its own time zone; without a zone they are read in this machine's.
 */
import { ordinal, twoDigits } from '../rules/format.ts';
import { calendarDaysFrom, clockHM, DAY_MS, DOW_SHORT, MON_SHORT, shortDay, timeOfDay } from './dates.ts';

const MINUTE_MS = 60_000;
const HORIZON_MS = 366 * DAY_MS;

type Fields = [minute: string, hour: string, dom: string, month: string, dow: string];

export function cronFields(cron: string): Fields | null {
  const fields = cron.trim().split(/\s+/);
  return fields.length === 5 ? (fields as Fields) : null;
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

const isDigits = (text: string): boolean => /^\d+$/.test(text);
/** The step of a field that is nothing else. One that doesn't divide the whole begins anew with it: no steady "every". */
function stepOf(field: string, whole: number): number | null {
  const step = /^\*\/(\d+)$/.exec(field);
  return step && whole % Number(step[1]) === 0 ? Number(step[1]) : null;
}

function dayLabel(dow: string): string | undefined {
  if (dow === '1-5') return 'weekdays';
  if (['0,6', '6,0', '0,7'].includes(dow)) return 'weekends';
  return isDigits(dow) ? DOW_SHORT[Number(dow) % 7] : undefined;
}

function phraseOf([minute, hour, dom, month, dow]: Fields, recurring: boolean): string | undefined {
  if (month !== '*') return undefined;
  const everyDay = dom === '*' && dow === '*';
  const minutes = stepOf(minute, 60);
  if (everyDay && hour === '*' && minutes) return `every ${minutes} min`;
  if (!isDigits(minute)) return undefined;
  if (everyDay && hour === '*') return minute === '0' ? 'hourly' : `hourly at :${twoDigits(minute)}`;
  const hours = stepOf(hour, 24);
  if (everyDay && hours) return `every ${hours}h`;
  if (!isDigits(hour)) return undefined;
  const time = timeOfDay(hour, minute);
  if (everyDay) return recurring ? `daily ${time}` : `once at ${time}`;
  if (dom === '*' && dayLabel(dow)) return `${dayLabel(dow)} ${time}`;
  return dow === '*' && isDigits(dom) ? `monthly on the ${dom}${ordinal(Number(dom))} at ${time}` : undefined;
}

/** A short phrase, or the expression itself where there is none for it. */
export function describeCron(cron: string, recurring = true): string {
  const fields = cronFields(cron);
  return (fields && phraseOf(fields, recurring)) || cron.trim() || '(invalid)';
}

/** "in 4m", "tomorrow 09:00", by this machine's clock; empty for an expression that never fires. */
export function describeNextRun(cron: string, start: number, zone?: string): string {
  const next = nextCronRun(cron, start, zone);
  if (next === null) return '';
  const minutes = Math.round((next - start) / MINUTE_MS);
  if (minutes < 1) return 'in <1m';
  if (minutes < 60) return `in ${minutes}m`;
  if (minutes < 360) return `in ${Math.floor(minutes / 60)}h${minutes % 60 ? ` ${minutes % 60}m` : ''}`;
  const time = clockHM(next).padStart(5, '0');
  const days = calendarDaysFrom(start, next);
  if (days <= 1) return `${days === 1 ? 'tomorrow' : 'today'} ${time}`;
  if (next - start < 7 * DAY_MS) return `${shortDay(next)} ${time}`;
  const date = new Date(next);
  return `${MON_SHORT[date.getMonth()]} ${date.getDate()} ${time}`;
}
