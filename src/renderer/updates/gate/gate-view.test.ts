/*
 * Follows an upgrade status from the box's raw answer to the view that the gate shows. Raw objects
 * go through `normalizeUpgradeStatus`, the reducer folds them into the gate's state, and
 * `selectGateView` weighs that state against the other inputs. The cases fix which source wins
 * when several have something to say, and how long an outcome or a wait is remembered.
 */
import { expect, test } from 'vitest';
import { normalizeUpgradeStatus } from '../../box/upgrade-status.ts';
import {
  type GateInputs,
  type GateState,
  gateReducer,
  initialGateState,
  selectGateView,
} from './gate-view.ts';

/**
 * Builds on a failed status, which `fields` may override, and takes the same way through the
 * normalizer as an answer of the box.
 */
const status = (fields: object) => normalizeUpgradeStatus({ state: 'failed', ...fields })!;

test.each([undefined, [], {}, { state: 'paused' }])('%o is no upgrade status', raw =>
  expect(normalizeUpgradeStatus(raw)).toBeNull(),
);

// An overall of 1.7 is capped at 1 and a negative estimate becomes null. The step's label is
// filled in from its id, while entries without an id, or that aren't objects, are dropped.
test('what a box leaves out or misspells gets its default', () => {
  const steps = [{ id: 'copy', status: 'odd', progress: { label: '', numerator: 3 } }, { label: 'no id' }, 7];
  expect(
    status({ overall: 1.7, etaSeconds: -5, steps, error: { step: 'odd', retryable: 0 }, view: { kind: 5 } }),
  ).toEqual({
    state: 'failed',
    steps: [{ id: 'copy', label: 'Copy history', status: 'pending', progress: { numerator: 3 } }],
    overall: 1,
    etaSeconds: null,
    error: { step: 'preflight', message: 'The upgrade failed.', retryable: true },
  });
});

/**
 * With these and no status the gate is hidden, so each case changes just what it is about.
 */
const inputs: GateInputs = {
  boxNeedsUpgrade: false,
  boxUpdating: false,
  boxUpdateError: null,
  boxUpdateProgress: null,
  connected: true,
};
const needed = { ...inputs, boxNeedsUpgrade: true };
const gate = (fields: Partial<GateState>): GateState => ({ ...initialGateState, ...fields });
const failedStep = { id: 'copy', status: 'failed', error: 'Disk full' };

// The views are matched in part: a case names the fields that matter to it. The first two also
// need an upgrade by their inputs, and show that a completed status and a refused call both come
// before that.
test.each([
  [
    'a finished upgrade hides it',
    gate({ status: status({ state: 'completed' }) }),
    needed,
    { kind: 'hidden' },
  ],
  ['a refused call', gate({ upgradeModeSeen: true }), needed, { kind: 'waiting' }],
  ['an old box', gate({}), { ...needed, boxUpdateError: 'no' }, { kind: 'upgrade-box', error: 'no' }],
  [
    'an old box restarting',
    gate({}),
    { ...needed, boxUpdating: true, connected: false, boxUpdateError: 'no' },
    { kind: 'upgrade-box', restarting: true, error: null },
  ],
  [
    'a failed step speaks when nobody else does',
    gate({ status: status({ steps: [failedStep] }) }),
    inputs,
    { kind: 'failed', message: 'Disk full', canRetry: true, canRollback: false, hasView: false },
  ],
  [
    "the box's words for another state don't count",
    gate({ status: status({ view: { kind: 'running', message: 'old' } }) }),
    inputs,
    { kind: 'failed', message: 'The upgrade failed.' },
  ],
])('%s', (_, state, given, view) => expect(selectGateView(state, given)).toMatchObject(view));

// The second 'failed' status is no move, so the refusal stays. 'running' is one, and puts the
// outcome back to idle.
test('the outcome of a press lasts as long as the state in which it was made', () => {
  let state = gateReducer(initialGateState, { type: 'status', status: status({}) });
  state = gateReducer(state, { type: 'actionFinished', action: 'retry', result: { ok: false } });
  const refused = { phase: 'error', message: 'The box refused the request.' };
  state = gateReducer(state, { type: 'status', status: status({}) });
  expect(state.retry).toEqual(refused);
  state = gateReducer(state, { type: 'status', status: status({ state: 'running' }) });
  expect(state.retry).toEqual({ phase: 'idle' });
});

// A running status keeps the flag, since the box is still busy. Null counts as over, just like
// 'idle' and 'completed'.
test('only a status that says so ends the wait for an upgrading box', () => {
  const seen = gateReducer(initialGateState, { type: 'upgradeModeSeen' });
  expect(gateReducer(seen, { type: 'status', status: status({ state: 'running' }) }).upgradeModeSeen).toBe(
    true,
  );
  expect(gateReducer(seen, { type: 'status', status: null }).upgradeModeSeen).toBe(false);
});
