import { useEffect, useEffectEvent } from 'react';
import type { InstalledApi } from '../../shared/api.ts';
import type { Stop } from '../../shared/bridge.ts';
import { installedApi, useApiGeneration } from './api.ts';

/** A member that the installed object lacks leaves a gap. */
export type Stops = (Stop | null | undefined)[];

/**
 * Subscribes on the installed API object when the view mounts, and anew on each one that follows. What
 * `subscribe` reads of the view stays as it was then, so callbacks that need the latest take it from an
 * effect event.
 */
export function useSubscriptions(subscribe: (api: InstalledApi) => Stops): void {
  const generation = useApiGeneration();
  const begin = useEffectEvent(subscribe);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each API object gets its own subscriptions.
  useEffect(() => {
    const stops = begin(installedApi());
    return () => {
      for (const stop of stops) stop?.();
    };
  }, [generation]);
}

/** Nobody is told of what changes while the line is down: whoever shows it reads it again when it is back. */
export const onLineBack = ({ onSyncDelta }: InstalledApi, read: () => void): Stop | undefined =>
  onSyncDelta?.(payload => {
    if ('resync' in payload) read();
  });

/** Reads now, and whenever the line is back. */
export function readOnConnect(api: InstalledApi, read: () => void): Stop | undefined {
  read();
  return onLineBack(api, read);
}
