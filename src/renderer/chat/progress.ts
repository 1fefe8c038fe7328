import { useEffect } from 'react';
import type { ProgressRecord } from '../../shared/box-services.ts';
import { boxApi } from '../foundation/api.ts';
import { useStore } from '../foundation/store/store.ts';
import { useRead } from '../foundation/use-read.ts';
import { strOrNull } from '../rules/values.ts';
import { progressAttentionKind } from '../stream/turns.ts';

/** The agent's own record of how far it has come. The sidebar tells of it too. */
export function useProgress(sessionId: string): ProgressRecord | null {
  const { data: progress } = useRead(sessionId, () => boxApi().progressGet(sessionId), {
    changes: (api, changed) => [
      api.onProgressUpdated?.(({ sessionID }) => sessionID === sessionId && changed()),
    ],
  });
  const label = progress?.state === 'working' ? strOrNull(progress.label) : null;
  useEffect(() => useStore.getState().setChatProgressLabel(sessionId, label), [sessionId, label]);

  const attention = progressAttentionKind(progress?.state);
  // biome-ignore lint/correctness/useExhaustiveDependencies: an answered card takes the mark away, the next record brings it back.
  useEffect(() => {
    if (attention) useStore.getState().setChatAttention(sessionId, attention);
  }, [sessionId, attention, progress]);
  useEffect(() => {
    if (attention) return () => useStore.getState().setChatAttention(sessionId, null);
  }, [sessionId, attention]);
  return progress;
}
