/** What the gate over the window shows of a major upgrade of the box. */
import type { UpgradeStatus, UpgradeStep } from '../../../shared/box-services.ts';

/** How often the gate asks for the status while no event socket brings it. */
export const UPGRADE_POLL_MS = 1000;

export type ActionOutcome =
  { phase: 'idle' } | { phase: 'pending' } | { phase: 'ok' } | { phase: 'error'; message: string };

export type UpgradeAction = 'retry' | 'rollback';

export interface GateState {
  status: UpgradeStatus | null;
  /** A call was refused because the box is upgrading, and no status since has said that this is over. */
  upgradeModeSeen: boolean;
  /** What became of the user's last press. */
  retry: ActionOutcome;
  rollback: ActionOutcome;
}

export const IDLE: ActionOutcome = { phase: 'idle' };

export const initialGateState: GateState = {
  status: null,
  upgradeModeSeen: false,
  retry: IDLE,
  rollback: IDLE,
};

type GateAction =
  | { type: 'status'; status: UpgradeStatus | null }
  | { type: 'upgradeModeSeen' }
  | { type: 'actionStarted'; action: UpgradeAction }
  | { type: 'actionFinished'; action: UpgradeAction; result: { ok: boolean; error?: string } };

export function gateReducer(state: GateState, action: GateAction): GateState {
  switch (action.type) {
    case 'status': {
      const { status } = action;
      const over = !status || status.state === 'idle' || status.state === 'completed';
      const moved = status?.state !== state.status?.state;
      return {
        status,
        upgradeModeSeen: state.upgradeModeSeen && !over,
        retry: moved ? IDLE : state.retry,
        rollback: moved ? IDLE : state.rollback,
      };
    }
    case 'upgradeModeSeen':
      return state.upgradeModeSeen ? state : { ...state, upgradeModeSeen: true };
    case 'actionStarted':
      return { ...state, [action.action]: { phase: 'pending' } };
    case 'actionFinished': {
      const { ok, error } = action.result;
      const outcome: ActionOutcome = ok
        ? { phase: 'ok' }
        : { phase: 'error', message: error || 'The box refused the request.' };
      return { ...state, [action.action]: outcome };
    }
  }
}

interface BoxUpdateProgress {
  step: number;
  total: number;
  label: string;
}

/** What the gate weighs beside the box's own status. */
export interface GateInputs {
  boxNeedsUpgrade: boolean;
  boxUpdating: boolean;
  boxUpdateError: string | null;
  boxUpdateProgress: BoxUpdateProgress | null;
  connected: boolean;
}

export type GateView =
  | { kind: 'hidden' }
  | { kind: 'waiting' }
  | {
      kind: 'upgrade-box';
      updating: boolean;
      restarting: boolean;
      progress: BoxUpdateProgress | null;
      error: string | null;
    }
  | {
      kind: 'running';
      steps: UpgradeStep[];
      overall: number;
      etaText: string | null;
      current: UpgradeStep | null;
      currentFraction: number | null;
    }
  | {
      kind: 'failed';
      steps: UpgradeStep[];
      message: string;
      diskSentence: string | null;
      failedStep: string;
      retryLabel: string;
      canRetry: boolean;
      retryDisabledReason: string | null;
      canRollback: boolean;
      /** Whether the box sent words of its own for the failure. */
      hasView: boolean;
      details: string;
      retry: ActionOutcome;
      rollback: ActionOutcome;
    }
  | { kind: 'rolled_back'; details: string };

export function selectGateView(state: GateState, inputs: GateInputs): GateView {
  const { status } = state;
  // The box's words count only for the state they were written for.
  const view = status?.view?.kind === status?.state ? status?.view : undefined;
  switch (status?.state) {
    case 'running':
      return {
        kind: 'running',
        steps: status.steps,
        overall: status.overall,
        etaText: view?.etaText ?? null,
        current: status.steps.find(step => step.id === view?.currentStepId) ?? null,
        currentFraction: view?.currentFraction ?? null,
      };
    case 'failed':
      return {
        kind: 'failed',
        steps: status.steps,
        message:
          view?.message ??
          status.error?.message ??
          status.steps.find(step => step.status === 'failed')?.error ??
          'The upgrade failed.',
        diskSentence: view?.diskSentence ?? null,
        failedStep: view?.failedStep ?? status.error?.step ?? 'preflight',
        retryLabel: view?.retryLabel ?? 'Retry',
        // Without the box's word Retry is always offered; the box refuses with a message of its own.
        canRetry: view?.canRetry ?? true,
        retryDisabledReason: view?.retryDisabledReason ?? null,
        canRollback: view?.canRollback ?? false,
        hasView: view !== undefined,
        details: view?.details ?? '',
        retry: state.retry,
        rollback: state.rollback,
      };
    case 'rolled_back':
      return { kind: 'rolled_back', details: view?.details ?? '' };
    case 'completed':
      return { kind: 'hidden' };
  }
  if (state.upgradeModeSeen) return { kind: 'waiting' };
  if (!inputs.boxNeedsUpgrade) return { kind: 'hidden' };
  return {
    kind: 'upgrade-box',
    updating: inputs.boxUpdating,
    restarting: inputs.boxUpdating && !inputs.connected,
    progress: inputs.boxUpdateProgress,
    error: inputs.boxUpdating ? null : inputs.boxUpdateError,
  };
}

export const isGateVisible = (view: GateView): boolean => view.kind !== 'hidden';
