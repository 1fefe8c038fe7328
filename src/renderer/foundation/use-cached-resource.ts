import { useCallback, useState } from 'react';
import { failureText, refusalIn } from '../rules/failures.ts';
import { useRead } from './use-read.ts';

export interface CachedResource<T> {
  data: T | null;
  loading: boolean;
  /** Of the last load or change, when it failed. */
  error: string | null;
  refresh: () => Promise<void>;
  /** Runs a change, as a rule a call and then `refresh()`. Several may be under way, as in a table. Never fails. */
  mutate: (change: () => Promise<unknown>) => Promise<void>;
}

/** A settings card's data: opened again, the card shows what it last had and reads behind it. */
export function useCachedResource<T>(key: string, fetcher: () => Promise<T>): CachedResource<T> {
  const { data, loading, error, reload } = useRead(key, fetcher, { remember: true });
  const [changeError, setChangeError] = useState<string | null>(null);
  const refresh = useCallback(() => {
    setChangeError(null);
    return reload();
  }, [reload]);
  const mutate = useCallback(async (change: () => Promise<unknown>) => {
    try {
      setChangeError(refusalIn(await change())?.message ?? null);
    } catch (failure) {
      setChangeError(failureText(failure));
    }
  }, []);
  return { data, loading, error: changeError ?? (error && failureText(error)), refresh, mutate };
}
