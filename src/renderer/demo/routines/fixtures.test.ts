/*
 * Checks that the demo's dates hold in whatever time zone the machine has. Each test sets the
 * zone, drops the loaded modules and imports afresh, because the fixtures turn local times into
 * instants while they load. One checks the fixed morning against the cron rules, the other a world
 * moved to another day.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { nextCronRun } from '../../routines/cron.ts';

afterEach(() => vi.unstubAllEnvs());

// In Los Angeles the clocks change before the weekly routines run again.
test.each([
  ['Europe/Paris', '2025-10-30T09:01Z'],
  ['America/Los_Angeles', '2025-10-30T17:01Z'],
])('in %s it is 10:01, and each next run is the one that its schedule names', async (zone, instant) => {
  vi.stubEnv('TZ', zone);
  vi.resetModules();
  const { createRoutinesStore } = await import('./store.ts');
  const { now, routines } = await createRoutinesStore().summary();
  expect(now).toBe(Date.parse(instant));
  expect(routines.map(({ nextRunAt }) => nextRunAt)).toEqual(
    routines.map(({ cron, enabled }) => (enabled ? nextCronRun(cron, Date.parse(instant)) : null)),
  );
});

test.each([
  ['America/New_York', '2025-12-04T09:02', '2025-11-27T09:04'],
  ['Europe/Paris', '2026-07-02T10:30', '2026-07-02T09:04'],
])('in %s at %s the last digest was done at %s', async (zone, now, ended) => {
  vi.stubEnv('TZ', zone);
  vi.resetModules();
  const { demoWorldAt } = await import('./moved-world.ts');
  const digest = demoWorldAt(new Date(now).getTime()).runs.find(({ id }) => id === 'run_dg_23');
  // The run ends at 9:04:14; zeroing the seconds lets the table name just the minute.
  expect(new Date(digest!.endedAt!).setSeconds(0)).toBe(new Date(ended).getTime());
});
