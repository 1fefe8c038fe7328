/*
 * Checks each formatter by its exact text at the values where that text changes: just below and at
 * a unit's start, at a rounding step, at zero. The big table calls a formatter with a single
 * argument, so expiryLabel and relativeAge, which also need the current time, have tests of their
 * own. Dates are built from local parts and read back in the same zone, so those rows don't depend
 * on the time zone. The month name and "9:05 PM" do depend on the runtime's default locale.
 */
import { expect, test } from 'vitest';
import {
  expiryLabel,
  formatAge,
  formatBytes,
  formatClockTime,
  formatDuration,
  formatEta,
  formatIdleDuration,
  formatMoment,
  formatTimerDuration,
  formatTokenCount,
  formatTokens,
  formatUsdEstimate,
  ordinal,
  RESET_TIME_FMT,
  relativeAge,
} from './format.ts';

const HOUR = 3_600_000;

test.each([
  [formatBytes, 0, ''],
  [formatBytes, 1023.5, '1023.5 B'],
  [formatBytes, 1536, '1.5 KB'],
  [formatBytes, 10_188, '9.9 KB'],
  [formatBytes, 10_189, '10 KB'],
  [formatBytes, 1_048_575, '1024 KB'],
  [formatBytes, 3000 * 1024 ** 4, '3000 TB'],
  [formatAge, 59_999, 'now'],
  [formatAge, 60_000, '1m'],
  [formatAge, 24 * HOUR - 1, '23h'],
  [formatAge, 45 * 24 * HOUR, '45d'],
  [formatTimerDuration, 499, '0s'],
  [formatTimerDuration, 59_500, '1m'],
  [formatTimerDuration, 90_000, '1m'],
  [formatTimerDuration, 3_629_000, '1h'],
  [formatTimerDuration, 3_900_000, '1h5m'],
  [formatTimerDuration, 48 * HOUR, '48h'],
  [formatDuration, 999, '<1s'],
  [formatDuration, 61_000, '1m1s'],
  [formatDuration, 59_500, '1m0s'],
  [formatDuration, HOUR, '1h0m0s'],
  [formatIdleDuration, 59_999, '59s'],
  [formatIdleDuration, 300_000, '5m'],
  [formatIdleDuration, HOUR, '1h 0m'],
  [formatEta, 0, null],
  [formatEta, 1, '~1m'],
  [formatEta, 3_570_000, '~1h'],
  [formatEta, 5_400_000, '~1h 30m'],
  [formatTokenCount, 999, '999'],
  [formatTokenCount, 1250, '1.3k'],
  [formatTokenCount, 99_949, '99.9k'],
  [formatTokenCount, 150_400, '150k'],
  [formatTokenCount, 2_000_000, '2M'],
  [formatTokens, 1_500_000, '1500k tokens'],
  [formatUsdEstimate, 0, '$0.00'],
  [formatUsdEstimate, 0.004, '<$0.01'],
  [formatUsdEstimate, 0.075, '$0.08'],
  [formatUsdEstimate, -1, null],
  [formatClockTime, null, ''],
  [formatMoment, 'no time', ''],
  [formatMoment, new Date(2025, 2, 7, 21, 5).getTime(), 'Mar 7, 21:05'],
  [RESET_TIME_FMT.format, new Date(2025, 2, 7, 21, 5).getTime(), '9:05 PM'],
  [ordinal, 11, 'th'],
  [ordinal, 21, 'st'],
  [ordinal, 112, 'th'],
  [ordinal, 3, 'rd'],
] as [(input: unknown) => unknown, unknown, unknown][])('%o(%s) reads %s', (format, input, text) =>
  expect(format(input)).toBe(text),
);

test('an expiry tells whole hours, and nothing once it has come', () => {
  // Just under six hours floors to 5, half an hour floors to 0 and is raised to 1, and no time
  // left gives the empty text.
  expect([6 * HOUR - 1, HOUR / 2, 0].map(left => expiryLabel(1000 + left, 1000))).toEqual(['5h', '1h', '']);
});

// Days run until 60, and a month counts as 30 days, so the first month text is "2mo". A negative
// age, from a time ahead of now, reads as just now.
test.each([
  [-5, 'just now', 'just now'],
  [1, '1m ago', '1 minute ago'],
  [60 * 24 * 59, '59d ago', '59 days ago'],
  [60 * 24 * 60, '2mo ago', '2 months ago'],
  [60 * 24 * 365, '1y ago', '1 year ago'],
])('%i minutes are %s', (minutes, short, long) => {
  expect([false, true].map(form => relativeAge(0, minutes * 60_000, form))).toEqual([short, long]);
});
