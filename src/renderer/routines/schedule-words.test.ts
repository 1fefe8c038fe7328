/*
 * Pins down how cron schedules are worded: the wait until the next run, a short phrase, the
 * editor's help line and the cadence of a desktop apart from its box. Expected texts depend on the
 * machine's zone as much as on the box's. Tests that turn on a zone therefore stub TZ first and
 * build their dates afterwards.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { cadenceText, describeCron, describeNextRun, scheduleHelp } from './schedule-words.ts';

/** A Thursday. */
const morning = (time = '10:01') => new Date(`2025-10-30T${time}`).getTime();

// Puts TZ back, or the zone of one table would leak into the next.
afterEach(() => vi.unstubAllEnvs());

// From 10:01, 16:00 is 359 minutes off, the last value below the 360 where a wait gives way to a
// clock time. A run at the starting minute itself doesn't count, so "1 10 * * *" is tomorrow's.
// From October 2025 the next 29 February is in 2028, and it too reads as never.
test.each([
  ['*/5 * * * *', 'in 4m'],
  ['0 16 * * *', 'in 5h 59m'],
  ['1 12 * * *', 'in 2h'],
  ['0 20 * * *', 'today 20:00'],
  ['1 10 * * *', 'tomorrow 10:01'],
  ['30 9 * * 4', 'Thu 09:30'],
  ['0 9 * * 7', 'Sun 09:00'],
  ['0 9 15 * *', 'Nov 15 09:00'],
  ['10/20 * * * *', 'in 9m'],
  // Where both day fields are restricted, either is enough.
  ['0 9 15 * 1', 'Mon 09:00'],
  ['0 9 */1 * 1', 'tomorrow 09:00'],
  ['0 0 31 2 *', ''],
  ['0 0 29 2 *', ''],
  ...['5,,10 * * * *', '5, * * * *', '0 9 * * MON', '0 9 * * 8', '0 9-5 * * *', '*/0 * * * *', '0 9 * *'].map(
    invalid => [invalid, ''],
  ),
])('%s comes next "%s"', (cron, phrase) => expect(describeNextRun(cron, morning())).toBe(phrase));

// Next Thursday 09:30 is 168h 29m away in autumn, 13 March 10:30 only 167h 29m in spring. A limit
// of 7 × 24 hours would swap the two forms, date for weekday and weekday for date.
test.each([
  ['longer', '2025-10-30T10:01', '30 9 * * 4', 'Thu 09:30'],
  ['shorter', '2025-03-06T10:01', '30 10 13 * *', 'Mar 13 10:30'],
])('a week that is an hour %s ends at the same time of day', (_, start, cron, phrase) => {
  // Must come before `new Date(start)`, since a text without an offset is read in the local zone.
  vi.stubEnv('TZ', 'America/New_York');
  expect(describeNextRun(cron, new Date(start).getTime())).toBe(phrase);
});

test.each([
  ['*/05 * * * *', 'every 5 min'],
  ['0 * * * *', 'hourly'],
  ['00 * * * *', 'hourly at :00'],
  ['0 */2 * * *', 'every 2h'],
  ['*/90 * * * *', '*/90 * * * *'],
  ['*/7 * * * *', '*/7 * * * *'],
  ['0 */48 * * *', '0 */48 * * *'],
  ['0 9 * * 0,6', 'weekends 9:00'],
  ['0 9 * * 7', 'Sun 9:00'],
  ['0 9 * * *', 'once at 9:00'],
  ['0 9 22 * *', 'monthly on the 22nd at 9:00'],
  ['0 9 * * 1,3', '0 9 * * 1,3'],
  ['30 17 30 10 *', '30 17 30 10 *'],
  [' ', '(invalid)'],
])('%s, fired once, reads "%s"', (cron, phrase) => expect(describeCron(cron, undefined, false)).toBe(phrase));

// 07:00Z is 8:00 in Paris on that day. 9:00 in UTC is 10:00 there, so the words add whose time it
// is.
test.each([
  ['Europe/Paris', 'today 9:00'],
  ['UTC', 'today 10:00, your time'],
])('the first run of a box in %s is %s', (zone, first) => {
  vi.stubEnv('TZ', 'Europe/Paris');
  expect(scheduleHelp('0 9 * * *', zone, Date.parse('2025-10-30T07:00Z'))).toBe(
    `box time · ${zone} · first run ${first}`,
  );
});

// Phoenix keeps one offset all year, so the rows hold on whatever day they run. UTC is 420 minutes
// ahead, whole hours, so ":05" needs no zone; Kolkata is 750 ahead, and 750 % 60 leaves 30.
test.each([
  ['UTC', '0 9 * * 1-5', 'Weekdays · 9:00 UTC'],
  ['Asia/Kolkata', '0 9 * * 1-5', 'Weekdays · 9:00 GMT+5:30'],
  ['America/Phoenix', '0 9 * * 1-5', 'Weekdays · 9:00'],
  ['Nowhere/Else', '0 9 * * 1-5', 'Weekdays · 9:00'],
  ['UTC', '5 * * * *', 'Hourly at :05'],
  ['Asia/Kolkata', '5 * * * *', 'Hourly at :05 GMT+5:30'],
  ['UTC', '0 */2 * * *', 'every 2h'],
  ['UTC', '0 9 30 10 *', '0 9 30 10 * UTC'],
])('to a desktop in Phoenix a box in %s fires %s "%s"', (zone, cron, cadence) => {
  vi.stubEnv('TZ', 'America/Phoenix');
  expect(cadenceText(cron, zone)).toBe(cadence);
});
