/*
 * Checks that an expression comes through the editor's schedule unchanged, and how past and coming
 * runs are labelled. The labels are measured from one fixed moment, so they don't depend on the
 * day of the test.
 */
import { expect, test } from 'vitest';
import { nextLabel, nextRunPhrase, whenLabel } from './dates.ts';
import { cronToSchedule, scheduleToCron } from './schedule.ts';
import { cadenceText } from './schedule-words.ts';

// The last four rows would be saved differently if taken for a simple kind: "6,0" would be sorted,
// "1,1" lose a day, "00 09" its zeros.
test.each([
  ['5 * * * *', 'hourly', 'Hourly at :05'],
  ['0 9 * * *', 'daily', 'Daily · 9:00'],
  ['0 9 * * 1-5', 'weekdays', 'Weekdays · 9:00'],
  ['30 9 * * 4', 'weekly', 'Thursdays · 9:30'],
  ['0 9 * * 0,6', 'weekly', 'Sat, Sun · 9:00'],
  ['0 9 1 * *', 'monthly', 'Monthly on the 1st · 9:00'],
  ['0 9 * * 6,0', 'custom', 'weekends 9:00'],
  ['0 9 * * 1,1', 'custom', '0 9 * * 1,1'],
  ['0 9 1 * 1', 'custom', '0 9 1 * 1'],
  ['00 09 * * *', 'custom', 'daily 09:00'],
])('%s is %s, reads "%s", and is saved as it was', (cron, kind, cadence) => {
  const schedule = cronToSchedule(cron);
  expect([schedule.kind, cadenceText(cron, undefined), scheduleToCron(schedule)]).toEqual([
    kind,
    cadence,
    cron,
  ]);
});

const at = (time: string) => new Date(`2025-${time}`).getTime();
/**
 * Ten minutes before midnight, so a run 15 minutes later is already tomorrow's: calendar days
 * count, not hours.
 */
const NOW = at('10-30T23:50');

test.each([
  ['10-30T23:55', '23:55', 'today at 23:55'],
  ['10-31T00:05', 'Tomorrow 0:05', 'tomorrow at 0:05'],
  ['11-05T09:00', 'Wed 9:00', 'Wed at 9:00'],
  ['11-06T09:00', 'Thu 6 Nov', 'Thu 6 Nov at 9:00'],
])('a run due on %s', (time, label, phrase) => {
  expect([nextLabel(at(time), NOW), nextRunPhrase(at(time), NOW)]).toEqual([label, phrase]);
});

// 23 October 23:59 is less than 168 hours back, yet seven calendar days, so it gets a date.
test.each([
  ['10-30T00:00', 'Today 0:00'],
  ['10-24T09:00', 'Fri 9:00'],
  ['10-23T23:59', '23 Oct'],
])('a run of %s was "%s"', (time, label) => expect(whenLabel(at(time), NOW)).toBe(label));
