/*
 * Answers with the same state whatever the inputs: a hidden view, neither visible nor connected.
 * retry and rollback do nothing, onCleared isn't called, and each render gets a new object.
 */
import type { ServerUpdateProgress } from '../../../shared/box-services.ts';
import type { GateView } from '../../rules/upgrade.ts';

export interface UpgradeGateInputs {
  boxNeedsUpgrade: boolean;
  boxUpdating: boolean;
  boxUpdateError: string | null;
  boxUpdateProgress: ServerUpdateProgress | null;
  apiGeneration: number;
  onCleared: () => void;
}

export interface UpgradeGateState {
  view: GateView;
  visible: boolean;
  connected: boolean;
  retry: () => void;
  rollback: () => void;
}

export function useUpgradeGate(_inputs: UpgradeGateInputs): UpgradeGateState {
  return { view: { kind: 'hidden' }, visible: false, connected: false, retry: () => {}, rollback: () => {} };
}
