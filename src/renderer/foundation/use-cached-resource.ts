import { useCallback, useState } from 'react';
import { failureText } from '../rules/failures.ts';
import { carryOut } from './carry-out.ts';
import { createChange } from './change.ts';
import { useStore } from './store/store.ts';
import { useIsShown } from './use-is-shown.ts';
import { type ReadOptions, useRead } from './use-read.ts';

export interface CachedResource<T> {
  data: T | null;
  loading: boolean;
  /** Of the last load or change, when it failed. */
  error: string | null;
  refresh: () => Promise<T | null>;
  /**
   * Runs a change and reads again. Several may be under way, as in a table. `isDone` finds the change in what was read,
   * for when its own answer was lost. Returns whether it was done, and never fails. `whatFailed` is a sentence for
   * whoever has left the view by then.
   */
  mutate: (
    whatFailed: string,
    change: () => Promise<unknown>,
    isDone?: (held: T) => boolean,
  ) => Promise<boolean>;
}

/** Tells the view on show that a change has ended whose own view has gone. */
const endedLate = createChange();

/** A settings card's data: opened again, the card shows what it last had and reads behind it. */
export function useCachedResource<T>(
  key: string,
  fetcher: () => Promise<T>,
  changes?: ReadOptions['changes'],
): CachedResource<T> {
  const { data, loading, error, reload } = useRead(key, fetcher, {
    remember: true,
    changes: (api, changed) => [...(changes?.(api, changed) ?? []), endedLate.subscribe(changed)],
  });
  const [changeError, setChangeError] = useState<string | null>(null);
  const isShown = useIsShown();
  const refresh = useCallback(() => {
    setChangeError(null);
    return reload();
  }, [reload]);
  const mutate = useCallback(
    async (whatFailed: string, change: () => Promise<unknown>, isDone?: (held: T) => boolean) => {
      setChangeError(null);
      const ending = await carryOut(change, { reload, isDone });
      // One that was done takes away no other's failure.
      if (!isShown()) endedLate.notify();
      if (ending.done) return true;
      if (isShown()) setChangeError(ending.message);
      else if (ending.message)
        useStore.getState().pushAppToast({ tone: 'error', message: `${whatFailed} ${ending.message}` });
      return false;
    },
    [reload, isShown],
  );
  return { data, loading, error: changeError ?? (error && failureText(error)), refresh, mutate };
}
