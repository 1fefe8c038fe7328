import { afterEach, expect, test, vi } from 'vitest';
import { describeCron, describeNextRun, nextCronRun } from './cron.ts';

/** A Thursday. */
const morning = (time = '10:01') => new Date(`2025-10-30T${time}`).getTime();

afterEach(() => vi.unstubAllEnvs());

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

test.each([
  [
    'the hour that spring leaves out has no run',
    '30 2 * * *',
    '2025-03-30T00:00+01:00',
    '2025-03-31T02:30+02:00',
  ],
  [
    'the midnight after a short day is not leapt over',
    '0 0 * * 1',
    '2025-03-30T00:10+01:00',
    '2025-03-31T00:00+02:00',
  ],
  [
    "autumn's repeated hour leads forwards",
    '*/20 * * * *',
    '2025-10-26T02:10+01:00',
    '2025-10-26T02:20+01:00',
  ],
  ['a long day ends', '0 9 * * 1', '2025-10-26T00:10+02:00', '2025-10-27T09:00+01:00'],
])('%s', (_, cron, start, next) => {
  vi.stubEnv('TZ', 'Europe/Paris');
  expect(nextCronRun(cron, Date.parse(start))).toBe(Date.parse(next));
});

test.each([
  ['UTC', '2025-10-31T09:00Z'],
  ['America/New_York', '2025-10-30T13:00Z'],
  ['Asia/Kolkata', '2025-10-31T03:30Z'],
  ['Nowhere/Else', '2025-10-31T08:00Z'],
])('"0 9 * * *" of a box in %s comes next at %s', (zone, next) => {
  vi.stubEnv('TZ', 'Europe/Paris');
  expect(nextCronRun('0 9 * * *', Date.parse('2025-10-30T09:00Z'), zone)).toBe(Date.parse(next));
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
])('%s, fired once, reads "%s"', (cron, phrase) => expect(describeCron(cron, false)).toBe(phrase));
