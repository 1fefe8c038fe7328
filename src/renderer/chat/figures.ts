/** What the header and the composer say of a session: its branch, its context, what it has saved. */
import { useSyncExternalStore } from 'react';
import type { CachePayload, ProviderModel } from '../../shared/chat.ts';
import { boxApi } from '../foundation/api.ts';
import { AGE_TICK_MS, nowMs, subscribeTick } from '../foundation/clock.ts';
import { useModelCatalog } from '../foundation/model-catalog.ts';
import { usePoll, useRead } from '../foundation/use-read.ts';
import { contextModelLabel } from '../header/context.ts';
import type { StaleCache } from '../header/context-pill.tsx';
import { modelRefIn } from '../rules/models.ts';
import { numOrNull } from '../rules/values.ts';
import type { SessionStream } from '../stream/session-stream.ts';
import { useLive } from '../stream/use-live.ts';

const BRANCH_POLL_MS = 5000;
/**
 * Defined once outside the hook, because useSyncExternalStore subscribes anew whenever it is given
 * another function.
 */
const followAge = (tell: () => void) => subscribeTick(AGE_TICK_MS, tell);

/**
 * Polls with a null key when the panel is inactive or has no folder. The value comes from the
 * stream's store, so it outlasts a pause in polling.
 */
export function useBranch(stream: SessionStream, folder: string, isActive: boolean): string | null {
  usePoll(isActive && folder ? folder : null, () => stream.refreshBranch(folder), BRANCH_POLL_MS);
  return useLive(stream.store, ({ branch }) => branch);
}

/**
 * Compares the clock with staleAt on each tick and on each render. The snapshot is a boolean, so
 * ticks cause no render until the answer flips. The idle time is the cache's whole lifetime,
 * whatever the time is now: last completed at 0 and stale at 300,000 gives 300,000.
 */
function useStaleCache(payload: CachePayload | null): StaleCache {
  const staleAt = payload?.staleAt ?? Number.POSITIVE_INFINITY;
  // A timer until then would stand still while the machine sleeps.
  const isStale = useSyncExternalStore(followAge, () => nowMs() >= staleAt);
  return {
    isStale,
    idleMs: payload?.lastCompleted ? Math.max(0, staleAt - payload.lastCompleted) : 0,
    staleTokens: payload?.staleTokens ?? 0,
  };
}

/** What the header says of the session's context. */
export function useContextFigures(stream: SessionStream, activeModel: ProviderModel | null) {
  const ctxBreakdown = useLive(stream.store, ({ contextPayload }) => contextPayload);
  const staleCache = useStaleCache(useLive(stream.store, ({ cachePayload }) => cachePayload));
  const { models } = useModelCatalog();
  // The model that the figures were measured with is kept apart from the active one, whose name is
  // only the fallback for the label.
  const measured = modelRefIn(ctxBreakdown?.model);
  const modelName = contextModelLabel(models, measured, ctxBreakdown?.basis, activeModel?.name ?? '');
  return { ctxBreakdown, staleCache, modelName: modelName || null };
}

/** What the box's optimizer has saved this session, in percent. */
export function useOptimizerSaving(sessionId: string, isSeen: boolean): number {
  const read = async () => {
    // The summary covers all sessions, so this one is picked out by its id.
    const { supported, bySession } = await boxApi().optimizerSummary();
    const saved = supported ? bySession?.find(({ sessionID }) => sessionID === sessionId)?.savedPct : 0;
    // Turns a fraction into a whole percentage, 0.127 into 13. Whatever isn't a number becomes 0.
    return Math.round(100 * (numOrNull(saved) ?? 0));
  };
  // The read is told to rest while the session isn't seen. Until there is data the saving is 0.
  const { data } = useRead(sessionId, read, { rests: !isSeen });
  return data ?? 0;
}
