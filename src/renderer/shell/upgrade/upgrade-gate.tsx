/*
 * Declares the gate's view with its three callbacks; the component draws nothing.
 */
import type { GateView } from '../../rules/upgrade.ts';

export interface UpgradeGateProps {
  view: GateView;
  onUpgradeBox: () => void;
  onRetry: () => void;
  onRollback: () => void;
}

export const UpgradeGate = (_props: UpgradeGateProps) => null;
