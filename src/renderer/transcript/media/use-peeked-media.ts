/** Files of the box as addresses that the page can show, for as long as a view shows them. */
import { useEffect, useEffectEvent, useState } from 'react';
import { fetchMeasuredBlob, type PeekFailureReason } from './peek.ts';

/** The address is released with the abort of the signal. */
export function objectUrlUntil(signal: AbortSignal, blob: Blob): string {
  signal.throwIfAborted();
  const url = URL.createObjectURL(blob);
  signal.addEventListener('abort', () => URL.revokeObjectURL(url));
  return url;
}

const LOADING = { status: 'loading' } as const;

/** Loads once for each key. The signal aborts when the key or the view goes, also long after the load. */
export function useLoad<T>(key: string, load: (signal: AbortSignal) => Promise<T>, failure: T) {
  const [loaded, setLoaded] = useState<{ key: string; outcome: T } | null>(null);
  const start = useEffectEvent((signal: AbortSignal) => load(signal).catch(() => failure));
  useEffect(() => {
    const abort = new AbortController();
    void start(abort.signal).then(outcome => abort.signal.aborted || setLoaded({ key, outcome }));
    return () => {
      abort.abort();
      setLoaded(null);
    };
  }, [key]);
  return loaded?.key === key ? loaded.outcome : LOADING;
}

export type PeekedMedia =
  { status: 'loading' } | { status: 'ready'; url: string } | { status: 'failed'; reason: PeekFailureReason };

/** Another `version` loads the same path again. */
export const usePeekedMedia = (path: string, version = 0): PeekedMedia =>
  useLoad<PeekedMedia>(
    `${version} ${path}`,
    async signal => {
      const read = await fetchMeasuredBlob(path, { signal });
      return read.ok
        ? { status: 'ready', url: objectUrlUntil(signal, read.blob) }
        : { status: 'failed', reason: read.reason };
    },
    { status: 'failed', reason: 'network' },
  );
