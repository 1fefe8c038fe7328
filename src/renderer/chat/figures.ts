/** What the header and the composer say of a session: its branch, its context, what it has saved. */
import { useEffect, useState } from 'react';
import type { CachePayload, ProviderModel } from '../../shared/chat.ts';
import { boxApi } from '../foundation/api.ts';
import { nowMs } from '../foundation/clock.ts';
import { useModelCatalog } from '../foundation/model-catalog.ts';
import { usePoll, useRead } from '../foundation/use-read.ts';
import { contextModelLabel } from '../header/context.ts';
import type { StaleCache } from '../header/context-pill.tsx';
import { modelRefIn } from '../rules/models.ts';
import { numOrNull } from '../rules/values.ts';
import type { SessionStream } from '../stream/session-stream.ts';
import { useLive } from '../stream/use-live.ts';

/** A cache is called cold a moment after it went, so that the figure is never early. */
const STALE_MARGIN_MS = 50;
const BRANCH_POLL_MS = 5000;

export function useBranch(stream: SessionStream, folder: string, isActive: boolean): string | null {
  usePoll(isActive && folder ? folder : null, () => stream.refreshBranch(folder), BRANCH_POLL_MS);
  return useLive(stream.store, ({ branch }) => branch);
}

function useStaleCache(payload: CachePayload | null): StaleCache {
  const staleAt = payload?.staleAt ?? Number.POSITIVE_INFINITY;
  const [now, setNow] = useState(nowMs);
  useEffect(() => {
    const wait = staleAt - nowMs();
    if (wait === Number.POSITIVE_INFINITY) return;
    const timer = setTimeout(() => setNow(nowMs()), wait > 0 ? wait + STALE_MARGIN_MS : 0);
    return () => clearTimeout(timer);
  }, [staleAt]);
  return {
    isStale: now >= staleAt,
    idleMs: payload?.lastCompleted ? Math.max(0, Math.min(now, staleAt) - payload.lastCompleted) : 0,
    staleTokens: payload?.staleTokens ?? 0,
  };
}

/** What the header says of the session's context. */
export function useContextFigures(stream: SessionStream, activeModel: ProviderModel | null) {
  const ctxBreakdown = useLive(stream.store, ({ contextPayload }) => contextPayload);
  const staleCache = useStaleCache(useLive(stream.store, ({ cachePayload }) => cachePayload));
  const { models } = useModelCatalog();
  const measured = modelRefIn(ctxBreakdown?.model);
  const modelName = contextModelLabel(models, measured, ctxBreakdown?.basis, activeModel?.name ?? '');
  return { ctxBreakdown, staleCache, modelName: modelName || null };
}

/** What the box's optimizer has saved this session, in percent. */
export function useOptimizerSaving(sessionId: string, isSeen: boolean): number {
  const read = async () => {
    const { supported, bySession } = await boxApi().optimizerSummary();
    const saved = supported ? bySession?.find(({ sessionID }) => sessionID === sessionId)?.savedPct : 0;
    return Math.round(100 * (numOrNull(saved) ?? 0));
  };
  const { data } = useRead(sessionId, read, { rests: !isSeen });
  return data ?? 0;
}
