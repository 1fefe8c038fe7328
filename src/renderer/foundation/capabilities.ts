/**
 * What the paired box can do. A client newer than its box asks here before it calls for a feature, and
 * shows the feature's absent form instead.
 */
import { useEffect } from 'react';
import { isAuthError } from '../rules/failures.ts';
import { boxApi } from './api.ts';
import { canReachBox } from './store/selectors.ts';
import type { StoreFields } from './store/state.ts';
import { useStore } from './store/store.ts';

/** Each names a feature and its version, and is compared whole. */
export type Capability =
  | 'transcript-runs-1'
  | 'chat-cards-1'
  | 'sessions-close-1'
  | 'sessions-naming-1'
  | 'sessions-window-status-1'
  | 'forge-diff-view-1'
  | 'forge-inbox-view-1'
  | 'forge-pr-view-1'
  | 'forge-clone-view-1'
  | 'accounts-copy-1';

const CAPABILITY_RETRY_MS = [1000, 2000, 5000, 10_000];

let inflight: Promise<void> | undefined;
let retryTimer: ReturnType<typeof setTimeout> | undefined;
let attempt = 0;

function retryLater(): void {
  const delay = CAPABILITY_RETRY_MS[attempt] ?? CAPABILITY_RETRY_MS.at(-1);
  attempt += 1;
  retryTimer = setTimeout(() => {
    if (canReachBox(useStore.getState())) void refreshBoxCapabilities();
  }, delay);
}

async function read(): Promise<void> {
  const { setBoxCapabilities } = useStore.getState();
  try {
    const { capabilities } = await boxApi().apiVersion();
    attempt = 0;
    setBoxCapabilities({ state: 'loaded', ids: capabilities ?? [], loadedOnce: true });
  } catch (error) {
    setBoxCapabilities({ ...useStore.getState().boxCapabilities, state: 'failed' });
    if (!isAuthError(error)) retryLater();
  }
}

/** However many ask at once, one request goes out. Never fails. */
export function refreshBoxCapabilities(): Promise<void> {
  if (!inflight) {
    clearTimeout(retryTimer);
    inflight = read().finally(() => {
      inflight = undefined;
    });
  }
  return inflight;
}

/** For a new box, or a new road to it: everything is unknown again. */
export function resetBoxCapabilities(): void {
  clearTimeout(retryTimer);
  inflight = undefined;
  attempt = 0;
  useStore.getState().setBoxCapabilities({ state: 'loading', ids: [], loadedOnce: false });
}

/** Null until the box has told. */
export function boxCapability(
  capability: Capability,
  { boxCapabilities: { loadedOnce, ids } }: StoreFields = useStore.getState(),
): boolean | null {
  return loadedOnce ? ids.includes(capability) : null;
}

export function useBoxCapability(capability: Capability): boolean | null {
  const isReachable = useStore(canReachBox);
  const answer = useStore(state => boxCapability(capability, state));
  useEffect(() => {
    if (isReachable) void refreshBoxCapabilities();
  }, [isReachable]);
  return answer;
}
