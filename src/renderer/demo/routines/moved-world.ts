/** The demo's routines for a page with another clock than theirs. */
import type { RoutineRun } from '../../../shared/routines.ts';
import { nextCronRun } from '../../routines/cron.ts';
import { isTerminal } from '../../routines/runs.ts';
import { ROUTINES_T0 } from './fixtures.ts';
import { demoWorld, type RoutinesWorld } from './store.ts';

const WEEK_MS = 7 * 86_400_000;

type Move = <Time extends number | null | undefined>(time: Time) => Time;

const movingTimes = (move: Move) => (run: RoutineRun) => ({
  ...run,
  queuedAt: move(run.queuedAt),
  startedAt: move(run.startedAt),
  endedAt: move(run.endedAt),
  readAt: move(run.readAt),
  notifiedAt: move(run.notifiedAt),
});

/** What is over moves by whole weeks and keeps weekday and time of day; a run that goes on keeps its age. */
export function demoWorldAt(now: number): RoutinesWorld {
  const world = demoWorld();
  if (now === ROUTINES_T0) return world;
  const days = 7 * Math.floor((now - ROUTINES_T0) / WEEK_MS);
  const byWeeks: Move = time => {
    if (typeof time !== 'number') return time;
    const date = new Date(time);
    return date.setDate(date.getDate() + days) as typeof time;
  };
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
