/*
 * Checks how usage windows are named and which reset state they are in, together with the wording
 * of reset times and of the age of figures. The cases pass a fixed `now`, so the clock plays no
 * part, and expected times are built with the shared formatters instead of being spelled out.
 */
import { expect, test } from 'vitest';
import { RESET_DATE_TIME_FMT, RESET_DAY_TIME_FMT, RESET_TIME_FMT } from '../rules/format.ts';
import { formatResetAt, formatWindowReset } from '../rules/reset-words.ts';
import { formatUpdatedAgo, usageStale, usageWindowNoun, windowResetState } from './usage-windows.ts';

const MINUTE = 60_000;
const DAY = 24 * 60 * MINUTE;
/**
 * Month 5 is June. Local noon leaves twelve hours to midnight, so a reset three hours on still
 * falls on the same day.
 */
const NOON = new Date(2025, 5, 4, 12).getTime();

// A given span outranks the label: with four hours in `spanMs`, "5h" is kept as it stands and
// doesn't become "5-hour".
test.each([
  [{ kind: 'weekly', label: 'Plan' }, 'Weekly'],
  [{ kind: 'session', label: '5 H window' }, '5-hour'],
  [{ kind: 'session', label: '5h', spanMs: 4 * 60 * MINUTE }, '5h'],
  [{ kind: 'other', label: 'Credits', spanMs: 5 * 60 * MINUTE }, '5-hour'],
])('a window of %o is called %s', (window, noun) =>
  expect(usageWindowNoun({ pct: 0, ...window })).toBe(noun),
);

// A reset at exactly `now` has already come, and `stale` wins even over a reset that lies ahead.
test.each([
  [{ pct: 0 }, 'not-started'],
  [{ pct: 12 }, 'no-reset'],
  [{ pct: 12, resetsAt: NOON }, 'resetting'],
  [{ pct: 12, resetsAt: NOON + 1 }, 'scheduled'],
  [{ pct: 12, resetsAt: NOON + 1, stale: true }, 'resetting'],
])('a window with %o is %s', (window, state) =>
  expect(windowResetState({ kind: 'weekly', ...window }, NOON)).toBe(state),
);

test.each([
  [NOON + 3 * 60 * MINUTE, RESET_TIME_FMT],
  [NOON + 6 * DAY, RESET_DAY_TIME_FMT],
  [NOON + 8 * DAY, RESET_DATE_TIME_FMT],
])('a reset is told no closer than it has to be, case %#', (at, format) =>
  expect(formatResetAt(at, NOON)).toBe(format.format(at)),
);

test.each([
  [0, 'resetting…'],
  [30_000, 'resets in under a minute'],
  [45 * MINUTE, 'resets in 45m'],
  [20 * 60 * MINUTE, `resets in 20h (${RESET_DAY_TIME_FMT.format(NOON + 20 * 60 * MINUTE)})`],
  [2 * DAY, `resets in 2d (${RESET_DAY_TIME_FMT.format(NOON + 2 * DAY)})`],
  [8.5 * DAY, `resets in 8d12h (${RESET_DATE_TIME_FMT.format(NOON + 8.5 * DAY)})`],
  [Number.NaN, null],
])('a reset in %i ms reads "%s"', (ms, text) => expect(formatWindowReset(NOON + ms, NOON)).toBe(text));

test('figures are old after 25 minutes, and never when their age is unknown', () => {
  expect([25 * MINUTE, 25 * MINUTE + 1].map(age => usageStale(NOON - age, NOON))).toEqual([false, true]);
  expect([usageStale(null, NOON), formatUpdatedAgo(null, NOON)]).toEqual([false, 'updated just now']);
  expect(formatUpdatedAgo(NOON - 90 * MINUTE, NOON)).toBe('updated 1h ago');
});
