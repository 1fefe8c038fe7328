/*
 * Drives the gate hook through a major upgrade, from the box's status to the view that is shown.
 * The first two tests talk to a running test box over HTTP and a WebSocket, so they wait for each
 * state to arrive. The later ones install an API object of their own and release its answers by
 * hand, which fixes the order in which answers and notices reach the hook. The connection state
 * lives in the shared store, and the spy for the cleared gate is shared too.
 */
import { act, renderHook, waitFor } from '@testing-library/react';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import { startBox, type TestBox } from '../../../../test/box/box.ts';
import type { InstalledApi } from '../../../shared/api.ts';
import type { UpgradeStatus } from '../../../shared/box-services.ts';
import { closeEvents } from '../../box/events.ts';
import { installHttpTransport } from '../../box/pairing.ts';
import { setWindowApi } from '../../foundation/api.ts';
import { useStore } from '../../foundation/store/store.ts';
import { doubtText } from '../../rules/failures.ts';
import { useUpgradeGate } from './use-upgrade-gate.ts';

const onCleared = vi.fn();
let box: TestBox;

const status = (state: UpgradeStatus['state']): UpgradeStatus => ({
  state,
  steps: [],
  overall: 0,
  etaSeconds: null,
  error: null,
});

/**
 * Returns the result holder, not its value: `current` changes with each render, so tests must read
 * `gate.current` afresh. With the box inputs all off, the view depends on the upgrade status and
 * the connection.
 */
const openGate = () =>
  renderHook(() =>
    useUpgradeGate({
      boxNeedsUpgrade: false,
      boxUpdating: false,
      boxUpdateError: null,
      boxUpdateProgress: null,
      onCleared,
    }),
  ).result;

const connected = () => waitFor(() => expect(useStore.getState().connectionState.state).toBe('connected'));

beforeAll(async () => {
  vi.spyOn(Math, 'random').mockReturnValue(0.1);
  vi.stubGlobal('WebSocket', WebSocket);
  box = await startBox({ crossOrigin: true });
  const { serverUrl, boxToken } = box.pair();
  installHttpTransport({ brelo_server: serverUrl, brelo_token: boxToken });
});
// The spy outlives each test, so without this the call counts would add up.
beforeEach(() => onCleared.mockClear());
afterAll(async () => {
  closeEvents();
  await box.stop();
});

test('an upgrade fails, is tried again and comes through', async () => {
  const gate = openGate();
  await connected();
  expect(gate.current.visible).toBe(false);

  act(() => box.upkeep.reach('copy', 0.5));
  await waitFor(() => expect(gate.current.view).toMatchObject({ kind: 'running', currentFraction: 0.5 }));
  act(() => box.upkeep.fail());
  await waitFor(() => expect(gate.current.view).toMatchObject({ kind: 'failed', failedStep: 'copy' }));

  act(() => gate.current.retry());
  // The retry dispatches its start before it first awaits, so the pending phase shows before the
  // box can have answered.
  expect(gate.current.view).toMatchObject({ retry: { phase: 'pending' } });
  await waitFor(() => expect(gate.current.view.kind).toBe('hidden'));
  expect(onCleared).toHaveBeenCalledTimes(1);
});

test('a box that is rolled back says so, also to an app that starts later', async () => {
  // The box fails before the hook is mounted, so the hook has to learn of it from the status it
  // reads on mounting.
  box.upkeep.reach('verify');
  box.upkeep.fail();
  const gate = openGate();
  await waitFor(() => expect(gate.current.view.kind).toBe('failed'));
  act(() => gate.current.rollback());
  await waitFor(() => expect(gate.current.view.kind).toBe('rolled_back'));
  // The callback runs only when the gate goes from visible to not visible, so a reported rollback
  // mustn't count as gone.
  expect(onCleared).not.toHaveBeenCalled();
});

test('refused calls ask for the status once more, however many there are', async () => {
  // Holds one resolver per call, in the order of the calls, so `answers[0]` settles the read made
  // on mounting.
  const answers: ((status: UpgradeStatus | null) => void)[] = [];
  const upgradeStatus = vi.fn(() => new Promise<UpgradeStatus | null>(answer => answers.push(answer)));
  let refuse = () => {};
  setWindowApi({
    upgradeStatus,
    onBoxUpgrading: callback => {
      refuse = callback;
      return () => {};
    },
  });
  const gate = openGate();
  expect(upgradeStatus).toHaveBeenCalledTimes(1);
  // That first read is still open, so the three urgent calls only set the reader's flag to ask
  // again.
  for (const _ of [1, 2, 3]) act(refuse);
  expect(gate.current.view.kind).toBe('waiting');
  await act(async () => answers[0]!(status('running')));
  expect(gate.current.view.kind).toBe('running');
  // One call on mounting and one for all three refusals make two, not four.
  expect(upgradeStatus).toHaveBeenCalledTimes(2);
  // A box that has no upgrades can't be in one.
  await act(async () => answers[1]!(null));
  expect(gate.current.view.kind).toBe('hidden');
  expect(upgradeStatus).toHaveBeenCalledTimes(2);
});

test('an answer that was overtaken by the box’s own notice is dropped', async () => {
  let answer = (_: UpgradeStatus) => {};
  let notify = (_: UpgradeStatus) => {};
  setWindowApi({
    upgradeStatus: () => new Promise(resolve => (answer = resolve)),
    onUpgrade: callback => {
      notify = callback;
      return () => {};
    },
  });
  const gate = openGate();
  // The notice raises the reader's counter from 0 to 1. The open read noted 0, so its late answer
  // no longer matches and is dropped.
  act(() => notify(status('failed')));
  await act(async () => answer(status('running')));
  expect(gate.current.view.kind).toBe('failed');
});

// Returned errors and rejections end up in the same field, so both show their message. A null
// reply carries no error and gets a general text, while HTTP 524 counts as unanswered and gives
// the text of doubt.
test.each([
  ['refuses', async () => ({ ok: false, error: 'The disk is full.' }), 'The disk is full.'],
  ['answers nothing', async () => null, 'The box refused the request.'],
  ['breaks off', () => Promise.reject(new Error('HTTP 500')), 'HTTP 500'],
  ['is cut off from its gateway', async () => ({ ok: false, error: 'HTTP 524' }), doubtText()],
  ['lacks the action', undefined, 'This box does not support that action.'],
])('a retry on a box that %s', async (_, upgradeRetry, message) => {
  setWindowApi({ upgradeStatus: async () => status('failed'), upgradeRetry } as InstalledApi);
  const gate = openGate();
  await waitFor(() => expect(gate.current.view.kind).toBe('failed'));
  await act(async () => gate.current.retry());
  expect(gate.current.view).toMatchObject({ retry: { phase: 'error', message } });
});
