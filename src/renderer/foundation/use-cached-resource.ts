import { useCallback, useState } from 'react';
import { failureText } from '../rules/failures.ts';
import { carryOut } from './carry-out.ts';
import { type ReadOptions, useRead } from './use-read.ts';

export interface CachedResource<T> {
  data: T | null;
  loading: boolean;
  /** Of the last load or change, when it failed. */
  error: string | null;
  refresh: () => Promise<T | null>;
  /**
   * Runs a change and reads again. Several may be under way, as in a table. `isDone` finds the change in what was read,
   * for when its own answer was lost. Returns whether it was done, and never fails.
   */
  mutate: (change: () => Promise<unknown>, isDone?: (held: T) => boolean) => Promise<boolean>;
}

/** A settings card's data: opened again, the card shows what it last had and reads behind it. */
export function useCachedResource<T>(
  key: string,
  fetcher: () => Promise<T>,
  changes?: ReadOptions['changes'],
): CachedResource<T> {
  const { data, loading, error, reload } = useRead(key, fetcher, { remember: true, changes });
  const [changeError, setChangeError] = useState<string | null>(null);
  const refresh = useCallback(() => {
    setChangeError(null);
    return reload();
  }, [reload]);
  const mutate = useCallback(
    async (change: () => Promise<unknown>, isDone?: (held: T) => boolean) => {
      const ending = await carryOut(change, { reload, isDone });
      setChangeError(ending.done ? null : ending.message);
      return ending.done;
    },
    [reload],
  );
  return { data, loading, error: changeError ?? (error && failureText(error)), refresh, mutate };
}
