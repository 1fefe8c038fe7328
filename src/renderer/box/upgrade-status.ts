/** The record of a major upgrade, as the box reports it. */
import type {
  UpgradeError,
  UpgradeState,
  UpgradeStatus,
  UpgradeStatusView,
  UpgradeStep,
} from '../../shared/box-services.ts';
import { isFiniteNum, isNonEmptyText, isObj } from '../rules/values.ts';

/**
 * The lists here are the whole vocabulary accepted from the box. An unknown state rejects the
 * entire record, while an unknown step status only falls back to a default.
 */
const STATES: readonly UpgradeState[] = ['idle', 'running', 'failed', 'completed', 'rolled_back'];

const STEP_STATUSES: readonly UpgradeStep['status'][] = ['pending', 'running', 'done', 'failed'];

const STEP_LABELS = new Map([
  ['preflight', 'Check disk space'],
  ['stop', 'Stop running agents'],
  ['copy', 'Copy history'],
  ['migrate', 'Migrate conversations'],
  ['verify', 'Verify'],
  ['cutover', 'Switch over'],
]);

/**
 * Taken from the label map, so a step added there is also accepted as the place of an error.
 */
const STEP_IDS: readonly string[] = [...STEP_LABELS.keys()];

const defaultStepLabel = (id: string): string => STEP_LABELS.get(id) ?? id;

/**
 * Returns the listed item instead of the input, which gives the caller a typed value without a
 * cast. The match is strict: 'Running' finds nothing.
 */
const oneOf = <T>(known: readonly T[], value: unknown): T | undefined => known.find(item => item === value);

function normalizeProgress(raw: unknown): UpgradeStep['progress'] {
  if (!isObj(raw)) return null;
  const { label, numerator, denominator } = raw;
  return {
    ...(isNonEmptyText(label) && { label }),
    ...(isFiniteNum(numerator) && { numerator }),
    ...(isFiniteNum(denominator) && { denominator }),
  };
}

/**
 * Gives a list of one or none, so that flatMap drops an entry without a string id and keeps the
 * order of the rest. A step with an unlisted id stays, with the id as its label; a status such as
 * 'paused' becomes 'pending'.
 */
function normalizeStep(raw: unknown): UpgradeStep[] {
  if (!isObj(raw) || typeof raw.id !== 'string') return [];
  const { id, label, status, progress, error } = raw;
  const step: UpgradeStep = {
    id,
    label: isNonEmptyText(label) ? label : defaultStepLabel(id),
    status: oneOf(STEP_STATUSES, status) ?? 'pending',
    progress: normalizeProgress(progress),
  };
  return [isNonEmptyText(error) ? { ...step, error } : step];
}

/**
 * Only a literal false forbids a retry: a missing or malformed flag counts as retryable.
 */
function normalizeError(raw: unknown): UpgradeError | null {
  if (!isObj(raw)) return null;
  const { step, message, retryable, needBytes, haveBytes } = raw;
  return {
    step: oneOf(STEP_IDS, step) ?? 'preflight',
    message: isNonEmptyText(message) ? message : 'The upgrade failed.',
    retryable: retryable !== false,
    ...(isFiniteNum(needBytes) && { needBytes }),
    ...(isFiniteNum(haveBytes) && { haveBytes }),
  };
}

/** Null for what is no upgrade status that this page knows. */
export function normalizeUpgradeStatus(raw: unknown): UpgradeStatus | null {
  const state = isObj(raw) ? oneOf(STATES, raw.state) : undefined;
  // The object test is repeated because a found state doesn't narrow the type of raw for the
  // compiler.
  if (!isObj(raw) || !state) return null;
  const { steps, overall, etaSeconds, error, view } = raw;
  // An overall of 1.4 becomes 1 and -0.2 becomes 0. A negative remaining time becomes null instead
  // of 0.
  return {
    state,
    steps: Array.isArray(steps) ? steps.flatMap(normalizeStep) : [],
    overall: isFiniteNum(overall) ? Math.min(1, Math.max(0, overall)) : 0,
    etaSeconds: isFiniteNum(etaSeconds) && etaSeconds >= 0 ? etaSeconds : null,
    error: normalizeError(error),
    ...(isObj(view) && typeof view.kind === 'string' && { view: view as unknown as UpgradeStatusView }),
  };
}
