import { useCallback, useEffect, useEffectEvent, useReducer, useRef, useState } from 'react';
import type { ServerUpdateProgress, UpgradeStatus } from '../../../shared/box-services.ts';
import { installedApi, useApiGeneration } from '../../foundation/api.ts';
import { useStore } from '../../foundation/store/store.ts';
import { useSubscriptions } from '../../foundation/subscriptions.ts';
import { doubtText, isUnanswered, messageOf } from '../../rules/failures.ts';
import { recordOf } from '../../rules/values.ts';
import {
  type GateView,
  gateReducer,
  initialGateState,
  isGateVisible,
  selectGateView,
  UPGRADE_POLL_MS,
  type UpgradeAction,
} from './gate-view.ts';

export interface UpgradeGateInputs {
  boxNeedsUpgrade: boolean;
  boxUpdating: boolean;
  boxUpdateError: string | null;
  boxUpdateProgress: ServerUpdateProgress | null;
  /** Called when the gate has gone away. */
  onCleared: () => void;
}

export interface UpgradeGateState {
  view: GateView;
  visible: boolean;
  connected: boolean;
  retry: () => void;
  rollback: () => void;
}

/** Reads the box's status, one request at a time: all urgent calls meanwhile lead to one more, others to none. */
class StatusReader {
  live = false;
  private asking = false;
  private askAgain = false;
  /** Goes up with each status that the box sends unasked. */
  private pushed = 0;
  private readonly tell: (status: UpgradeStatus | null) => void;

  constructor(tell: (status: UpgradeStatus | null) => void) {
    this.tell = tell;
  }

  onPush = (status: UpgradeStatus | null) => {
    this.pushed += 1;
    this.tell(status);
  };

  async read(urgent = false): Promise<void> {
    const { upgradeStatus } = installedApi();
    if (!upgradeStatus) return;
    if (this.asking) {
      this.askAgain ||= urgent;
      return;
    }
    this.asking = true;
    const { pushed } = this;
    try {
      const status = await upgradeStatus();
      // What came meanwhile is newer, and nothing would correct the older one.
      if (this.live && pushed === this.pushed) this.tell(status);
    } catch {
      // A box that restarts doesn't answer; what was last known stays.
    }
    this.asking = false;
    if (!this.askAgain) return;
    this.askAgain = false;
    if (this.live) await this.read(true);
  }
}

interface ActionResult {
  ok: boolean;
  error?: string;
}

async function request(action: UpgradeAction): Promise<ActionResult> {
  const { upgradeRetry, upgradeRollback } = installedApi();
  const ask = action === 'retry' ? upgradeRetry : upgradeRollback;
  if (!ask) return { ok: false, error: 'This box does not support that action.' };
  const { ok, error } = recordOf(await ask().catch(error => ({ error })));
  return { ok: ok === true, error: isUnanswered(error) ? doubtText() : messageOf(error) };
}

/** Follows the box through a major upgrade. */
export function useUpgradeGate(inputs: UpgradeGateInputs): UpgradeGateState {
  const apiGeneration = useApiGeneration();
  const connected = useStore(({ connectionState }) => connectionState.state === 'connected');
  const [state, dispatch] = useReducer(gateReducer, initialGateState);
  const [reader] = useState(() => new StatusReader(status => dispatch({ type: 'status', status })));

  useEffect(() => {
    reader.live = true;
    return () => {
      reader.live = false;
    };
  }, [reader]);

  useSubscriptions(api => [
    api.onUpgrade?.(reader.onPush),
    api.onBoxUpgrading?.(() => {
      dispatch({ type: 'upgradeModeSeen' });
      void reader.read(true);
    }),
  ]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: another API object may lead to another box.
  useEffect(() => {
    void reader.read(true);
    if (connected) return;
    const poll = setInterval(() => void reader.read(), UPGRADE_POLL_MS);
    return () => clearInterval(poll);
  }, [reader, connected, apiGeneration]);

  const view = selectGateView(state, { ...inputs, connected });
  const visible = isGateVisible(view);
  const wasVisible = useRef(false);
  const onCleared = useEffectEvent(inputs.onCleared);
  useEffect(() => {
    if (wasVisible.current && !visible) onCleared();
    wasVisible.current = visible;
  }, [visible]);

  const act = useCallback(
    async (action: UpgradeAction) => {
      dispatch({ type: 'actionStarted', action });
      const result = await request(action);
      if (!reader.live) return;
      dispatch({ type: 'actionFinished', action, result });
      // Also after a failure: the box may have begun all the same.
      void reader.read(true);
    },
    [reader],
  );
  return {
    view,
    visible,
    connected,
    retry: useCallback(() => void act('retry'), [act]),
    rollback: useCallback(() => void act('rollback'), [act]),
  };
}
