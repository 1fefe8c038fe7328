import type { RoutinesSummary } from '../../shared/routines.ts';
import { installedApi } from '../foundation/api.ts';
import { type Read, useRead } from '../foundation/use-read.ts';
import { tellBoxZone } from './box-zone.ts';

const ROUTINES_REFETCH_DEBOUNCE_MS = 250;
const BADGE_POLL_MS = 60_000;
const PANE_POLL_MS = 30_000;

/** Reads, and again whenever the box says that routines or runs have changed. */
export const useRoutinesRefetch = <T>(key: string | null, load: () => Promise<T>, pollMs: number): Read<T> =>
  useRead(key, load, {
    everyMs: pollMs,
    changes: (api, changed) => [api.onRoutinesUpdated?.(changed)],
    settleMs: ROUTINES_REFETCH_DEBOUNCE_MS,
    steady: true,
  });

/** One instance serves the sidebar's badge and the routines' pane. */
export const useRoutinesSummary = (paneOpen: boolean): Read<RoutinesSummary | null> =>
  useRoutinesRefetch(
    'routines',
    async () => {
      const { routinesSummary } = installedApi();
      if (!routinesSummary) return null;
      const answer = await routinesSummary();
      // The reader is the pane's code, which the first frame doesn't wait for.
      const summary = (await import('./answers.ts')).summaryIn(answer);
      tellBoxZone(summary.tz);
      return summary;
    },
    paneOpen ? PANE_POLL_MS : BADGE_POLL_MS,
  );
