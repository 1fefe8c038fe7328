/*
 * Exercises the in-memory routines store through its public calls, on the demo's own world and
 * once on a world moved to another clock. The tests that change something do so on a store made in
 * the test itself, and order matters inside them: later calls build on what earlier ones changed.
 * Expected ids and seqs come from the fixtures, so a changed fixture has to be followed here.
 */
import { expect, test } from 'vitest';
import { DEMO_T0 } from '../states.ts';
import { at, DIGEST_ID } from './fixtures.ts';
import { demoWorldAt } from './moved-world.ts';
import { createRoutinesStore } from './store.ts';

const ids = (list: { id: string }[]) => list.map(({ id }) => id).join(' ');

test('the morning as it stands', async () => {
  const { needs, findings, running, waiting, followups, lastRuns } = await createRoutinesStore().summary();
  // The order is part of the check: needs and findings come newest first, the other three lists
  // earliest first.
  expect([needs, findings, running, waiting, followups].map(ids)).toEqual([
    'run_tr_9',
    'run_dg_23 run_cr_40 run_da_30',
    'run_dd_12 run_cp_8',
    'run_eb_205 run_da_31',
    'fu_deploy fu_push fu_billing',
  ]);
  expect(lastRuns.e5f6a7b8?.id).toBe('run_da_31');
});

// The digest's stats say 23 runs while seven are kept, so the first page reports more. With
// beforeSeq or findingsOnly, hasMore is false.
test.each([
  [DIGEST_ID, {}, [23, 22, 21, 20, 19, 18, 17], true],
  [DIGEST_ID, { beforeSeq: 17 }, [], false],
  [DIGEST_ID, { findingsOnly: true }, [23, 21, 20, 18], false],
  ['e5f6a7b8', { findingsOnly: true }, [30], false],
])('the runs of %s with %j', async (id, query, seqs, more) => {
  const { runs, hasMore } = await createRoutinesStore().get(id, query);
  expect([runs.map(({ seq }) => seq), hasMore]).toEqual([seqs, more]);
});

test('a routine has one live run, and one that waits for the user is not live', async () => {
  const store = createRoutinesStore();
  expect(await store.runNow('d4e5f6a7')).toMatchObject({ run: { id: 'run_dd_12' }, alreadyQueued: true });
  // The new run takes the highest seq of its routine plus one, so 10 follows 9.
  expect(await store.runNow('b2c3d4e5')).toMatchObject({ run: { seq: 10 }, alreadyQueued: false });
  // The new id is the store's first minted one, padded to ten digits. It comes last because it was
  // queued at the world's now.
  expect(ids((await store.summary()).waiting)).toBe('run_eb_205 run_da_31 0000000001');
});

test('marking read counts what changed, and leaves earlier answers as they were', async () => {
  const store = createRoutinesStore();
  const before = await store.summary();
  const counts = [
    await store.markRead('all'),
    await store.markRead('all'),
    await store.markRead(['run_dd_12', 'run_dg_22']),
  ];
  // The second "all" finds nothing left to mark. Of the two ids, one still had no readAt.
  expect(counts.map(({ updated }) => updated)).toEqual([3, 0, 1]);
  expect(before.findings[0]?.readAt).toBeNull();
});

test('a routine comes back from a chat as it went in', async () => {
  const store = createRoutinesStore();
  // The follow-up takes over the next run's time, and the routine's own becomes null because its
  // destination is now a chat.
  expect(await store.moveToChat(DIGEST_ID, { type: 'origin' })).toMatchObject({
    routine: { enabled: true, nextRunAt: null },
    followup: { sessionName: 'Analytics review', nextFireAt: at('10-31 09:00') },
  });
  // Disabling it while it is in the chat must not last: moving back restores the enabled state
  // from before the move.
  await store.update(DIGEST_ID, { enabled: false });
  expect(await store.moveBack(DIGEST_ID)).toMatchObject({ enabled: true, nextRunAt: at('10-31 09:00') });
  expect(await store.scheduleList('ses_routines_analytics')).toEqual([]);
});

test('under another clock a weekly run keeps its day, a run that goes on its age, and next runs lie ahead', async () => {
  const now = DEMO_T0;
  const { routines, lastRuns, needs } = await createRoutinesStore(demoWorldAt(now)).summary();
  const audit = await createRoutinesStore(demoWorldAt(now)).runGet('run_da_30');
  // A run that waits for the user is not over, so it is moved by age and still began twelve
  // minutes ago.
  expect(needs.map(({ startedAt }) => now - startedAt!)).toEqual([12 * 60_000]);
  expect(new Date(audit.run.endedAt!).toString()).toMatch(/^Fri Nov 03 2023 14:09/);
  // The comparison with now is made first and its result is then held against enabled. A disabled
  // routine has null, which counts as 0 and gives false on both sides.
  expect(routines.every(({ nextRunAt, enabled }) => (nextRunAt ?? 0) > now === enabled)).toBe(true);
  expect(Object.values(lastRuns).every(run => run!.queuedAt <= now)).toBe(true);
});
