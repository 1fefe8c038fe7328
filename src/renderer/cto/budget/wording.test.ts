/*
 * Pins the sentences and times the budget views show, and which pause each view picks. A fixed
 * clock, locale and time zone keep the expected texts the same on any machine. One weekly plan
 * serves both the pause sentences and the final test, which runs a single status through the three
 * functions that choose among pauses.
 */
import { expect, test } from 'vitest';
import type { BudgetPause, BudgetPlan, BudgetStatus } from '../../../shared/background-work.ts';
import { DAY_MS, formatElapsed, formatResumes, HOUR_MS, parseApiKeyCap } from './amounts.ts';
import { pausedCopy } from './pause-sentences.ts';
import { windowNoun } from './plan-names.ts';
import { statusRows, summaryLine, thriftyBannerText } from './status-rows.ts';

/** A Saturday. */
const now = Date.UTC(2026, 2, 7, 12);
const fmt = { locale: 'en-US', timeZone: 'UTC' };
/**
 * Began a day and a half before now and resets three days after it, hence '1½ days' and 'Tue
 * 12:00' in the sentences below.
 */
const week = {
  key: 'w',
  kind: 'weekly',
  pct: 40,
  bgPct: 3,
  cap: 10,
  projectedPct: 130,
  windowStart: now - 1.5 * DAY_MS,
  resetsAt: now + 3 * DAY_MS,
};
const plan: BudgetPlan = { adapter: 'kimi', fallback: false, windows: [week] };

// Zero and 100 are both allowed, so the range includes its ends. More than two decimals, thousands
// separators and a missing leading digit are refused rather than rounded or guessed.
test.each([
  [' $5 ', 5],
  ['0', 0],
  ['100.00', 100],
  ['', null],
  ['$', null],
  ['5.555', null],
  ['-1', null],
  ['1,000', null],
  ['.5', null],
  ['100.01', null],
])('the cap "%s" is %s', (text, value) => {
  expect(parseApiKeyCap(text)).toMatchObject(value === null ? { ok: false } : { ok: true, value });
});

// From Saturday noon, twelve hours ahead is the coming midnight and needs no day. Five minutes
// later it is Sunday, so the weekday appears, and ten days ahead the date does too.
test.each([
  [12 * HOUR_MS, 'at midnight'],
  [2 * HOUR_MS, 'at 14:00'],
  [12 * HOUR_MS + 300_000, 'Sun 00:05'],
  [10 * DAY_MS, 'Tue Mar 17 12:00'],
])('in %d ms is "%s"', (ahead, text) => expect(formatResumes(now + ahead, now, fmt)).toBe(text));

// Clocks in Berlin go forward on 29 March, so these two moments are only 23½ hours apart although
// a whole Sunday lies between them. Counting hours instead of calendar days would call this 'at
// midnight'.
test('the midnight after a short day is not the coming one', () => {
  const [late, midnight] = ['2026-03-28T23:30+01:00', '2026-03-30T00:00+02:00'].map(Date.parse);
  expect(formatResumes(midnight, late!, { locale: 'en-US', timeZone: 'Europe/Berlin' })).toBe('Mon 00:00');
});

test.each([
  [0.98, 'under an hour'],
  [1.5, '2 hours'],
  [23.7, '1 day'],
  [36, '1½ days'],
])('%d hours are "%s"', (hours, text) => expect(formatElapsed(hours * HOUR_MS)).toBe(text));

// A label that already says weekly isn't followed by 'window' again.
test.each([
  [{ kind: 'x', spanMs: 5.4 * HOUR_MS }, '5-hour window'],
  [{ kind: 'x', spanMs: 4.4 * HOUR_MS }, '4-hour window'],
  [{ kind: 'weekly_scoped', label: 'Large', spanMs: 7 * DAY_MS }, 'Large window'],
  [{ kind: 'weekly_scoped', label: 'Large Weekly' }, 'large weekly'],
])('%o is the "%s"', (window, noun) => expect(windowNoun(window)).toBe(noun));

test.each<[BudgetPause, string]>([
  [
    { reason: 'level-cap', windowKey: 'w', value: 5 },
    'Background work has used its share of your Kimi week (5%).',
  ],
  [
    { reason: 'window-busy' },
    "Background work is waiting while you're using Kimi heavily: your Kimi week is busy.",
  ],
  [{ reason: 'exhausted' }, 'Your Kimi week is used up. Background work resumes when it resets.'],
  [
    { reason: 'projected-high', windowKey: 'w', resumesAt: now + HOUR_MS },
    "Background work is waiting so it doesn't use up your Kimi week: you've used 40% in 1½ days, on pace for more than the whole week. It resumes at 13:00 if your usage slows, or Tue 12:00 when the week resets.",
  ],
])('the pause %o', (pause, text) => expect(pausedCopy(pause, { plan, dailyCapUsd: 5, now, fmt })).toBe(text));

test('each place picks the pause that matters to it, and says none twice', () => {
  // The same pause serves as paused and batchPaused, so the plan must give no second row for
  // batches.
  const busy = { reason: 'window-busy' };
  const status: BudgetStatus = {
    level: 'light',
    dailyCapUsd: 5,
    waitingBatch: [],
    byWork: [],
    plans: [
      { adapter: 'other', fallback: true, windows: [] },
      { ...plan, paused: busy, batchPaused: busy },
    ],
    payg: { providers: [], usdToday: 5, usdMonth: 9, paused: { reason: 'usd-cap' } },
  };
  // The pay-as-you-go pause is listed although there are no providers, because the first plan is
  // in fallback and so falls under the dollar cap.
  expect(statusRows(status, now).map(({ id }) => id)).toEqual([
    'plan-other-fallback',
    'plan-kimi-usage',
    'plan-kimi-paused',
    'payg-paused',
  ]);
  expect(summaryLine(status, 'The CTO', now)?.id).toBe('plan-kimi-paused');
  expect(thriftyBannerText('cap_hit', status, 'The CTO', now)).toBe(
    "The CTO reached today's $5.00 API-key limit.",
  );
});
