import { useCallback, useEffect, useState } from 'react';
import type { RoutinesSummary } from '../../shared/box-services.ts';
import { installedApi } from '../foundation/api.ts';
import { messageOf } from '../rules/values.ts';

/** A burst of changes leads to one read, this long after the last. */
const SETTLE_MS = 250;

export interface RoutinesSummaryState {
  summary: RoutinesSummary | null;
  error: string | null;
  reload: () => void;
}

/** One instance serves the whole page. `generation` counts the API objects that were installed. */
export function useRoutinesSummary(pollMs: number, generation: number): RoutinesSummaryState {
  const [summary, setSummary] = useState<RoutinesSummary | null>(null);
  const [error, setError] = useState<string | null>(null);

  const reload = useCallback(() => {
    const read = installedApi().routinesSummary;
    if (!read) return;
    read().then(
      next => {
        setSummary(next ?? null);
        setError(null);
      },
      failure => setError(messageOf(failure)),
    );
  }, []);

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new API object starts it all over.
  useEffect(() => {
    reload();
    const poll = setInterval(reload, pollMs);
    let settle: ReturnType<typeof setTimeout> | undefined;
    const stop = installedApi().onRoutinesUpdated?.(() => {
      clearTimeout(settle);
      settle = setTimeout(reload, SETTLE_MS);
    });
    return () => {
      clearInterval(poll);
      clearTimeout(settle);
      stop?.();
    };
  }, [reload, pollMs, generation]);

  return { summary, error, reload };
}
