/**
 * A schedule in words. The box fires it by its own clock: where this machine's shows another time, every time of day is
 * followed by the box's zone. When a run comes next is told by this machine's clock.
 */
import { nowMs } from '../foundation/clock.ts';
import { ordinal, twoDigits } from '../rules/format.ts';
import { type CronFields, clockIn, cronFields, MINUTE_MS, nextCronRun } from './cron.ts';
import {
  calendarDaysFrom,
  clockHM,
  DOW_PLURAL,
  DOW_SHORT,
  daysLater,
  MON_SHORT,
  nextLabelLong,
  shortDay,
  timeOfDay,
} from './dates.ts';
import { cronToSchedule, WEEK_DAYS } from './schedule.ts';

/** How far the zone's clock is ahead of this machine's, in minutes. */
function minutesAhead(zone: string | undefined, time: number): number {
  const minute = Math.floor(time / MINUTE_MS) * MINUTE_MS;
  return (+clockIn(zone, minute) - +clockIn(undefined, minute)) / MINUTE_MS;
}

const shortNameOf = (zone: string | undefined, time: number): string =>
  new Intl.DateTimeFormat('en', { timeZone: zone, timeZoneName: 'short' })
    .formatToParts(time)
    .find(({ type }) => type === 'timeZoneName')!.value;

const NAMES_NO_TIME = /^(?:hourly|every .*)$/i;

/** Names the zone behind the words for the expression. Where the hour is free, clocks whole hours apart agree. */
function inZone(words: string, cron: string, zone: string | undefined): string {
  const fields = cronFields(cron);
  if (!fields || NAMES_NO_TIME.test(words)) return words;
  const ahead = minutesAhead(zone, nowMs());
  const differs = fields[1] === '*' ? ahead % 60 !== 0 : ahead !== 0;
  return differs ? `${words} ${shortNameOf(zone, nowMs())}` : words;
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

function phraseOf([minute, hour, dom, month, dow]: CronFields, recurring: boolean): string | undefined {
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
export function describeCron(cron: string, zone: string | undefined, recurring = true): string {
  const fields = cronFields(cron);
  return inZone((fields && phraseOf(fields, recurring)) || cron.trim() || '(invalid)', cron, zone);
}

const weeklyText = (days: number[]): string =>
  days.length === 1
    ? DOW_PLURAL[days[0]!]!
    : WEEK_DAYS.flatMap(({ day, label }) => (days.includes(day) ? [label] : [])).join(', ');

/** "Weekdays · 9:00" or "Weekdays at 9:00" */
export function cadenceText(cron: string, zone: string | undefined, style: 'dot' | 'at' = 'dot'): string {
  const { kind, minute, hour, days, dom } = cronToSchedule(cron);
  if (kind === 'custom') return describeCron(cron, zone);
  if (kind === 'hourly')
    return inZone(minute === 0 ? 'Hourly' : `Hourly at :${twoDigits(minute)}`, cron, zone);
  const which = {
    daily: 'Daily',
    weekdays: 'Weekdays',
    weekly: weeklyText(days),
    monthly: `Monthly on the ${dom}${ordinal(dom)}`,
  }[kind];
  return inZone(`${which} ${style === 'dot' ? '·' : 'at'} ${timeOfDay(hour, minute)}`, cron, zone);
}

export function cadenceTime(cron: string, zone: string | undefined): string {
  const [minute, hour] = cron.trim().split(/\s+/).map(Number);
  if (!Number.isInteger(minute) || !Number.isInteger(hour)) return 'that time';
  return inZone(timeOfDay(hour!, minute!), cron, zone);
}

/** "in 4m", "tomorrow 09:00"; empty for an expression that never fires. */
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
  if (next < daysLater(start, 7)) return `${shortDay(next)} ${time}`;
  const date = new Date(next);
  return `${MON_SHORT[date.getMonth()]} ${date.getDate()} ${time}`;
}

/** Under the editor's fields, where the hour is chosen. */
export function scheduleHelp(cron: string, zone: string, now: number): string {
  const first = nextCronRun(cron, now, zone);
  if (first === null) return `box time · ${zone}`;
  const isOurs = minutesAhead(zone, first) === 0;
  return `box time · ${zone} · first run ${nextLabelLong(first, now)}${isOurs ? '' : ', your time'}`;
}
