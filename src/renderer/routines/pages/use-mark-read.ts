import { useEffect, useEffectEvent, useRef } from 'react';
import type { RoutineRun } from '../../../shared/routines.ts';
import { boxApi } from '../../foundation/api.ts';
import { laterInSight } from '../../foundation/in-sight.ts';
import { isTerminal } from '../runs.ts';

/**
 * Tells the box, once, that a finished run is being looked at: in a hidden window, when that is seen again. After a
 * failure the next of the `loads` tries again.
 */
export function useMarkRead(run: RoutineRun | null | undefined, loads: number, onMarked: () => void): void {
  const marked = useRef(new Set<string>());
  const done = useEffectEvent(onMarked);
  const id = run && run.readAt === null && isTerminal(run.status) ? run.id : null;
  // biome-ignore lint/correctness/useExhaustiveDependencies: see above.
  useEffect(() => {
    if (!id || marked.current.has(id)) return;
    return laterInSight(() => {
      marked.current.add(id);
      boxApi()
        .routinesMarkRead([id])
        .then(
          () => done(),
          () => marked.current.delete(id),
        );
    }, 0);
  }, [id, loads]);
}
