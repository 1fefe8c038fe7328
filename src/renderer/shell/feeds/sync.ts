/** Projects and configuration: the first reading, every change after it, and what hangs on the set of sessions. */
import { useEffect, useMemo, useRef, useState } from 'react';
import type { Stop } from '../../../shared/bridge.ts';
import { getBreloPreload } from '../../foundation/bridge.ts';
import { canReachBox } from '../../foundation/store/selectors.ts';
import { useStore } from '../../foundation/store/store.ts';
import { useSubscriptions } from '../../foundation/subscriptions.ts';
import { isAuthError } from '../../rules/failures.ts';
import { sessionOwners } from '../../rules/place.ts';
import { sharedRead } from '../../rules/shared-read.ts';

const FIRST_REFRESH_RETRY_MS = 10_000;
/** With hundreds of sessions it takes minutes on a box that does answer. */
const BACKGROUND_SYNC_PATIENCE_MS = 10 * 60_000;

/** The box refuses this device. Onboarding needs a configuration to start from, so the host's own serves. */
async function pairAgain(): Promise<void> {
  if (!useStore.getState().loaded) {
    const config = await getBreloPreload()
      ?.configGet?.()
      .catch(() => undefined);
    useStore.getState().applyConfig(config ?? {});
  }
  await useStore.getState().relaunchOnboarding({ pairingAgain: true });
}

/** Tries until the box has answered once. */
function refreshUntilAnswered(): Stop {
  let retry: ReturnType<typeof setTimeout> | undefined;
  let stopped = false;
  const attempt = async () => {
    try {
      await useStore.getState().refresh();
    } catch (error) {
      if (stopped) return;
      if (isAuthError(error)) await pairAgain();
      else retry = setTimeout(attempt, FIRST_REFRESH_RETRY_MS);
    }
  };
  void attempt();
  return () => {
    stopped = true;
    clearTimeout(retry);
  };
}

/**
 * It makes two calls for each session, so only one runs at a time, and none while the box can't be reached. At the start
 * the conversation in front goes first.
 */
function useBackgroundSync(startIsOver: boolean): void {
  const projects = useStore(state => state.projects);
  const sessions = useMemo(() => [...sessionOwners(projects).keys()].sort().join(), [projects]);
  const isReachable = useStore(canReachBox);
  const synced = useRef('');
  const [{ refresh }] = useState(() =>
    sharedRead(() => useStore.getState().runBackgroundSync(), BACKGROUND_SYNC_PATIENCE_MS),
  );
  // A box that upgrades refuses every call, and its line starts anew afterwards.
  useSubscriptions(api => [
    api.onBoxUpgrading?.(() => {
      synced.current = '';
    }),
  ]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the line changes between the drawing and this.
  useEffect(() => {
    const state = useStore.getState();
    const isThere = canReachBox(state);
    // What the drop has cut off starts over when the box is back.
    if (!isThere && state.backgroundSyncing) synced.current = '';
    if (!startIsOver || !isThere || sessions === synced.current) return;
    synced.current = sessions;
    if (sessions) void refresh();
  }, [startIsOver, isReachable, sessions, refresh]);
}

export function useSyncFeed(startIsOver: boolean): void {
  useEffect(refreshUntilAnswered, []);
  useBackgroundSync(startIsOver);
  useSubscriptions(api => [
    api.onSyncDelta?.(payload => {
      const store = useStore.getState();
      if ('resync' in payload) store.refresh().catch(() => {});
      else store.applySyncPayload(payload);
    }),
  ]);
}
