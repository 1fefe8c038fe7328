/** Who works, who waits and who is done: what the sidebar tells of every session. */

import { useEffect, useEffectEvent, useRef } from 'react';
import type { RunningSet } from '../../../shared/workspace.ts';
import { installedApi, useApiGeneration } from '../../foundation/api.ts';
import { useBoxCapability } from '../../foundation/capabilities.ts';
import { createSidebarFrameHandler } from '../../foundation/store/status.ts';
import { useStore } from '../../foundation/store/store.ts';
import { useSubscriptions } from '../../foundation/subscriptions.ts';
import { messageOf } from '../../rules/failures.ts';
import { sessionOwners } from '../../rules/place.ts';
import { isNonEmptyText } from '../../rules/values.ts';

/** What the line's drop kept from the page stands in the answer; what a live frame told since is newer than it. */
async function readWindowStatus(): Promise<void> {
  const before = useStore.getState().windowStatusBySession;
  try {
    const rollups = (await installedApi().sessionsWindowStatus?.()) ?? {};
    const { windowStatusBySession: held, fillWindowStatus, setWindowStatus } = useStore.getState();
    fillWindowStatus(rollups);
    for (const [sessionId, rollup] of Object.entries(rollups)) {
      if (held[sessionId] === before[sessionId]) setWindowStatus(sessionId, rollup);
    }
  } catch (error) {
    console.warn('[window-status] read failed:', messageOf(error));
  }
}

/**
 * Comes first on every connection, and may come again. Whoever waited for an answer before may have got it meanwhile:
 * the old marks go, and these are asked again. Without a connection, whoever runs may have begun to wait, too.
 */
function applyRunningSet({ sessions }: RunningSet, isFirst: boolean): void {
  const { projects, status: before, clearBlockingAttention, reconcileRunningSet } = useStore.getState();
  clearBlockingAttention();
  const { status, markWaitingSessions } = useStore.getState();
  const owners = sessionOwners(projects);
  const waited = [...owners]
    .filter(([, { project, window }]) => status[project]?.[window] !== before[project]?.[window])
    .map(([sessionId]) => sessionId);
  const running = sessions.map(({ sessionId }) => sessionId).filter(isNonEmptyText);
  reconcileRunningSet(running);
  const others = isFirst ? running.filter(sessionId => owners.has(sessionId)) : [];
  void markWaitingSessions(new Set([...waited, ...others]));
}

export function useStatusFeed(): void {
  const generation = useApiGeneration();
  const lastConnection = useRef<number>(null);
  const hasRollups = useBoxCapability('sessions-window-status-1') === true;
  const readRollups = useEffectEvent(() => {
    if (hasRollups) void readWindowStatus();
  });

  // biome-ignore lint/correctness/useExhaustiveDependencies: each API object is read for itself.
  useEffect(() => readRollups(), [generation, hasRollups]);

  useSubscriptions(api => [
    api.onStatusEvent?.(batch => useStore.getState().applyStatusBatch(batch)),
    api.onStreamEvent?.(createSidebarFrameHandler(useStore.getState())),
    api.onRunningSet?.(set => {
      const { connGen } = useStore.getState().runEpoch;
      applyRunningSet(set, connGen !== lastConnection.current);
      lastConnection.current = connGen;
      readRollups();
    }),
  ]);
}
