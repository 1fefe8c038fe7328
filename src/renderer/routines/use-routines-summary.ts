import type { RoutinesSummary } from '../../shared/box-services.ts';
import { installedApi } from '../foundation/api.ts';
import { useRead } from '../foundation/use-read.ts';

const ROUTINES_POLL_MS = 60_000;
const SETTLE_MS = 250;

export interface RoutinesSummaryState {
  summary: RoutinesSummary | null;
  error: string | null;
  reload: () => void;
}

/** One instance serves the whole page. */
export function useRoutinesSummary(): RoutinesSummaryState {
  const { data, error, reload } = useRead('routines', async () => installedApi().routinesSummary?.(), {
    everyMs: ROUTINES_POLL_MS,
    changes: (api, changed) => [api.onRoutinesUpdated?.(changed)],
    settleMs: SETTLE_MS,
  });
  return { summary: data ?? null, error, reload };
}
