/*
 * Turns reports about sessions into store updates, and raw stream frames into calls of some of
 * these actions. Most actions hand the current state to a function from `status-rules.ts` and
 * store what it returns; the two for window status compare and merge here. The frame handler knows
 * only the sink it is given, so it reaches the state through that sink's three actions and needs
 * no store of its own.
 */
import type { StreamEnvelope } from '../../../shared/events.ts';
import type { AttentionKind } from '../../../shared/workspace.ts';
import { isEqual } from '../../rules/keep-same.ts';
import { isObj, recordOf } from '../../rules/values.ts';
import { pageNow } from './selectors.ts';
import type { Slice } from './slice.ts';
import type { StoreActions } from './state.ts';
import {
  chatAttention,
  chatProgress,
  chatRunning,
  runningSet,
  statusBatch,
  withoutBlocking,
} from './status-rules.ts';

export const createStatus: Slice<
  | 'applyStatusBatch'
  | 'setChatRunning'
  | 'setChatAttention'
  | 'setChatProgressLabel'
  | 'clearBlockingAttention'
  | 'setWindowStatus'
  | 'fillWindowStatus'
  | 'reconcileRunningSet'
> = set => ({
  applyStatusBatch: batch => set(state => statusBatch(state, batch)),
  setChatRunning: (sessionId, running) =>
    set(state => chatRunning(state, sessionId, running, pageNow(state))),
  setChatAttention: (sessionId, kind) => set(state => chatAttention(state, sessionId, kind)),
  setChatProgressLabel: (sessionId, label) => set(state => chatProgress(state, sessionId, label)),
  clearBlockingAttention: () => set(state => ({ status: withoutBlocking(state.status) })),
  reconcileRunningSet: sessionIds => set(state => runningSet(state, sessionIds, pageNow(state))),

  // An equal rollup yields an empty patch, so the map and its entry keep their identity for
  // whoever selects them.
  setWindowStatus: (sessionId, rollup) =>
    set(({ windowStatusBySession: held }) =>
      isEqual(held[sessionId], rollup) ? {} : { windowStatusBySession: { ...held, [sessionId]: rollup } },
    ),
  fillWindowStatus: rollups =>
    set(state => {
      const held = state.windowStatusBySession;
      // Only adds sessions and never overwrites: held `{a: X}` filled with `{a: Y, b: Z}` becomes
      // `{a: X, b: Z}`, because `held` is spread last. With nothing new, the same state goes back.
      const isNew = Object.keys(rollups).some(sessionId => !held[sessionId]);
      return isNew ? { windowStatusBySession: { ...rollups, ...held } } : state;
    }),
});

type SidebarSink = Pick<StoreActions, 'setChatRunning' | 'setChatAttention' | 'setWindowStatus'>;

/** Picks out of every session's live frames what the sidebar shows. */
export const createSidebarFrameHandler =
  (sink: SidebarSink) =>
  ({ sub, sessionId, payload }: StreamEnvelope): void => {
    if (!sessionId) return;
    const frame = recordOf(payload);
    switch (sub) {
      case 'windowStatus':
        if (isObj(payload)) sink.setWindowStatus(sessionId, payload);
        break;
      case 'running':
        // Only a literal `true` counts as running; a missing or odd value means stopped.
        sink.setChatRunning(sessionId, frame.running === true);
        break;
      // Either of these ends the run by itself, without waiting for a `running` frame.
      case 'sessionError':
      case 'aborted':
        sink.setChatRunning(sessionId, false);
        break;
      case 'attention':
        sink.setChatAttention(sessionId, (frame.kind as AttentionKind | undefined) ?? null);
        break;
    }
  };
