/*
 * Pins down how runs are sorted into unread, quiet and plain, how they are titled, and which one a
 * page opens on. The runs go through `runIn` first, so the cases also cover fields that are left
 * out or have the wrong type. All times are counted from nine o'clock local time, so the expected
 * clock texts hold in whatever zone the tests run.
 */
import { expect, test } from 'vitest';
import { runIn } from './answers.ts';
import { defaultRunSelection, isQuietRun, isUnreadRun, lastRunDetail, runListTitle } from './runs.ts';

const NINE = new Date('2025-10-30T09:00').getTime();
const OTHER = { id: 'other', seq: 1 };
const found = { report: { outcome: 'findings', title: 'Found' } };
const nothing = { report: { outcome: 'nothing', title: 'Nothing' } };

/** As a box sends it that leaves out whatever is null. */
const run = (status: string, more: object = {}) => runIn({ id: status, status, queuedAt: NINE, ...more });

test.each([
  [run('done', found), 'unread', 'Found'],
  [run('done', { ...found, readAt: NINE, foldedInto: OTHER }), 'quiet', 'Found'],
  [run('done', nothing), 'quiet', 'Nothing'],
  [run('done', { ...nothing, folds: [OTHER] }), 'unread', 'Nothing'],
  [run('running', found), 'plain', 'Found'],
  [run('timed_out'), 'unread', 'Finished without a report'],
  [run('cancelled'), 'plain', 'Stopped before it finished'],
  [run('needs_input'), 'plain', 'This run is waiting for your answer.'],
  [run('hibernating', { report: 7, notes: 'none', error: {} }), 'plain', 'Finished without a report'],
])('how run %# is listed', (given, look, title) => {
  // A run that were both would give "unread,quiet" and match no row of the table.
  const shown =
    [isUnreadRun(given) && 'unread', isQuietRun(given) && 'quiet'].filter(Boolean).join() || 'plain';
  expect([shown, runListTitle(given)]).toEqual([look, title]);
});

// The clock stands at 9:03. The done run took 125,400 ms, put as 2m 05s, and is dated by its end
// at 9:02, not by its start.
test.each([
  [run('running', { startedAt: NINE + 120_400, trigger: 'manual' }), 'You pressed Run now · 1m ago'],
  [run('queued'), 'Waiting since 9:00'],
  [run('failed', { error: 'No token' }), 'Today 9:00 · No token'],
  [run('done', { startedAt: NINE, endedAt: NINE + 125_400 }), 'Today 9:02 · 2m 05s'],
  [run('done', { trigger: 'catch_up' }), 'Today 9:00 · caught up'],
])('last run %#', (given, detail) => expect(lastRunDetail(given, NINE + 180_000)).toBe(detail));

test('a page opens on the newest unread run, else on the newest, else on the routine', () => {
  // The failed run is second in the first list and still wins, as it has no `readAt`.
  const read = run('done', { ...found, readAt: NINE });
  expect([[read, run('failed')], [read], []].map(defaultRunSelection)).toEqual(['failed', 'done', 'about']);
});
