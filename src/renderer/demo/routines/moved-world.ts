/** The demo's routines for a page with another clock than theirs. */
import type { RoutineRun } from '../../../shared/routines.ts';
import { clockIn, nextCronRun } from '../../routines/cron.ts';
import { DAY_MS, daysLater } from '../../routines/dates.ts';
import { isTerminal } from '../../routines/runs.ts';
import { ROUTINES_T0 } from './fixtures.ts';
import { demoWorld, type RoutinesWorld } from './store.ts';

type Move = <Time extends number | null | undefined>(time: Time) => Time;

const movingTimes = (move: Move) => (run: RoutineRun) => ({
  ...run,
  queuedAt: move(run.queuedAt),
  startedAt: move(run.startedAt),
  endedAt: move(run.endedAt),
  readAt: move(run.readAt),
  notifiedAt: move(run.notifiedAt),
});

/** Whole days from the demo's clock to this one, as clock and calendar show them. */
export const daysSinceDemo = (now: number): number =>
  Math.floor((+clockIn(undefined, now) - +clockIn(undefined, ROUTINES_T0)) / DAY_MS);

/** What is over moves by whole weeks and keeps weekday and time of day; a run that goes on keeps its age. */
export function demoWorldAt(now: number): RoutinesWorld {
  const world = demoWorld();
  if (now === ROUTINES_T0) return world;
  const days = 7 * Math.floor(daysSinceDemo(now) / 7);
  const byWeeks: Move = time => (typeof time === 'number' ? (daysLater(time, days) as typeof time) : time);
  const byAge: Move = time => (typeof time === 'number' ? ((time + now - ROUTINES_T0) as typeof time) : time);
  const nextOf = (cron: string) => nextCronRun(cron, now);
  return {
    ...world,
    now: () => now,
    nextOf,
    routines: world.routines.map(routine => ({
      ...routine,
      createdAt: byWeeks(routine.createdAt),
      updatedAt: byWeeks(routine.updatedAt),
      nextRunAt: routine.enabled ? nextOf(routine.cron) : null,
    })),
    runs: world.runs.map(run => movingTimes(isTerminal(run.status) ? byWeeks : byAge)(run)),
    followups: world.followups.map(followup => ({ ...followup, nextFireAt: nextOf(followup.cron) })),
    stats: new Map(
      [...world.stats].map(([id, stats]) => [id, { ...stats, firstRunAt: byWeeks(stats.firstRunAt) }]),
    ),
  };
}
