/** One clock for every time that the page shows, and one timer for all views that move with it. */
import {
  createContext,
  useCallback,
  useContext,
  useLayoutEffect,
  useState,
  useSyncExternalStore,
} from 'react';
import type { Stop } from '../../shared/bridge.ts';
import { everyInSight } from './in-sight.ts';
import { pageNow } from './store/selectors.ts';
import { useStore } from './store/store.ts';

export const AGE_TICK_MS = 10_000;
export const WORKING_TICK_MS = 1000;

export const nowMs = (): number => pageNow(useStore.getState());

/** The demo shows the same ages at every run. */
export const pinDemoClock = (now: number): void => useStore.setState({ videoRenderNow: now });

interface TickerBucket {
  listeners: Set<() => void>;
  stop?: Stop;
  version: number;
}

const tickerBuckets = new Map<number, TickerBucket>();

function bucketFor(periodMs: number): TickerBucket {
  let bucket = tickerBuckets.get(periodMs);
  if (!bucket) {
    bucket = { listeners: new Set(), version: 0 };
    tickerBuckets.set(periodMs, bucket);
  }
  return bucket;
}

function tick(bucket: TickerBucket): void {
  bucket.version += 1;
  for (const listener of bucket.listeners) {
    try {
      listener();
    } catch (error) {
      console.error('[clock] a listener failed:', error);
    }
  }
}

export function subscribeTick(periodMs: number, callback: () => void): () => void {
  const bucket = bucketFor(periodMs);
  bucket.listeners.add(callback);
  bucket.stop ??= everyInSight(() => tick(bucket), periodMs);
  return () => {
    bucket.listeners.delete(callback);
    if (bucket.listeners.size > 0) return;
    bucket.stop?.();
    bucket.stop = undefined;
  };
}

const readTickVersion = (periodMs: number): number => bucketFor(periodMs).version;

/** False around what nobody sees for now: its clocks stand still, and are right again when it is seen. */
export const ClocksRun = createContext(true);

const nothing = () => {};

/** Draws the view again at every tick. */
export function useClockTick(periodMs: number): number {
  const runs = useContext(ClocksRun);
  return useSyncExternalStore(
    useCallback(callback => (runs ? subscribeTick(periodMs, callback) : nothing), [periodMs, runs]),
    () => readTickVersion(periodMs),
  );
}

export const useAgeTick = (): number => useClockTick(AGE_TICK_MS);

/** The time for a view that counts down to something. It stands still while nobody sees it. */
export function useNow(isShown = true): number {
  const [now, setNow] = useState(nowMs);
  useLayoutEffect(() => {
    if (!isShown) return;
    const read = () => setNow(nowMs());
    read();
    return subscribeTick(AGE_TICK_MS, read);
  }, [isShown]);
  return now;
}
