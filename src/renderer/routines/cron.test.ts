/*
 * Checks `nextCronRun` around changes of the clock and for boxes in other time zones. Each case
 * stubs TZ as Europe/Paris, so that the results don't depend on the machine, and the stub is
 * removed after each test.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { nextCronRun } from './cron.ts';

afterEach(() => vi.unstubAllEnvs());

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

// At the start it is 05:00 in New York, so 9:00 is still to come that day. The unknown zone falls
// back to Paris, where 9:00 in winter is 08:00Z.
test.each([
  ['UTC', '2025-10-31T09:00Z'],
  ['America/New_York', '2025-10-30T13:00Z'],
  ['Asia/Kolkata', '2025-10-31T03:30Z'],
  ['Nowhere/Else', '2025-10-31T08:00Z'],
])('"0 9 * * *" of a box in %s comes next at %s', (zone, next) => {
  vi.stubEnv('TZ', 'Europe/Paris');
  expect(nextCronRun('0 9 * * *', Date.parse('2025-10-30T09:00Z'), zone)).toBe(Date.parse(next));
});
