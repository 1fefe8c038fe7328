/*
 * Drives the alerts hook through a fake box API and a stopped clock, and reads the outcome from
 * the toasts in the store. The fake has to be installed before the hook mounts, since the hook
 * asks for its list at once, and a flush must follow so that the answer arrives. A toast's message
 * is a React node, so a test renders it apart from the hook to check its words.
 */
import { act, render, renderHook, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { installFake } from '../../../../test/support/fake-api.ts';
import type { UsageAlert } from '../../../shared/box-services.ts';
import { useStore } from '../../foundation/store/store.ts';
import { useUsageAlerts } from './use-usage-alerts.tsx';

/**
 * Built from local parts, with months counted from zero: noon on 4 June in whatever zone the tests
 * run, which the "12:00" expected of a reminder relies on.
 */
const NOW = new Date(2025, 5, 4, 12).getTime();
const openResumeModal = vi.fn();

const limit: UsageAlert = {
  id: 'a1',
  key: 'claude/session',
  level: 'limit',
  text: 'Claude: the 5-hour limit is used up',
  resetsAt: NOW + 125 * 60_000,
  canRemind: true,
  canKeepGoing: true,
};

const toasts = () => useStore.getState().appToasts;
/**
 * A label that no toast offers presses nothing and raises no error, so a test must check an effect
 * of the press.
 */
const press = (label: string) =>
  act(async () =>
    toasts()
      .flatMap(toast => toast.actions ?? [])
      .find(action => action.label === label)
      ?.onClick(),
  );
const watch = (activeSessionId: string | null = 's1') =>
  renderHook(() => useUsageAlerts({ activeSessionId, openResumeModal }));
/**
 * Even 0 ms lets pending promises go on, which is how the first list gets in.
 */
const settle = (ms = 0) => act(() => vi.advanceTimersByTimeAsync(ms));

beforeEach(() => {
  vi.useFakeTimers({ now: NOW });
  // With `true` the state is replaced, not merged, so no toast of an earlier test stays.
  useStore.setState(useStore.getInitialState(), true);
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('a limit stays until the box retires it, and offers what can be done about it', async () => {
  const usageRemindAtReset = vi.fn(async () => ({ ok: true, fireAt: NOW + 7_500_000 }));
  const { emit } = installFake({
    usageAlerts: async () => ({ bootId: 'A', revision: 1, alerts: [limit] }),
    usageRemindAtReset,
  });
  watch();
  await settle();
  expect(toasts()).toMatchObject([{ tone: 'error', ttl: null }]);
  render(<p>{toasts()[0]?.message}</p>);
  screen.getByText('Claude: the 5-hour limit is used up — resets in 2h5m.');
  // The message rendered above is still mounted and counts on: 125 minutes less 120 leaves 5.
  await settle(2 * 3_600_000);
  screen.getByText('Claude: the 5-hour limit is used up — resets in 5m.');
  await press('Keep going at reset');
  expect(openResumeModal).toHaveBeenCalledOnce();
  // Unlike a reminder, this action leaves the alert standing.
  expect(toasts()).toHaveLength(1);

  // Without `resetsAt` there is no reset to tell of, so the words end right after the text.
  const early = { id: 'a2', key: 'k', level: 'warn', text: 'Codex: 90% used' };
  emit('onUsageAlert', { bootId: 'A', revision: 2, alert: early });
  emit('onUsageAlert', { bootId: 'A', revision: 3, retired: ['a1'] });
  expect(toasts()).toMatchObject([{ id: 'usage-alert-a2' }]);
  render(<p>{toasts()[0]?.message}</p>);
  screen.getByText('Codex: 90% used.');
});

test.each([
  [async () => ({ ok: true, fireAt: NOW }), /^Reminder set for .*12:00.*\.$/],
  [async () => ({ ok: false, message: 'The window has reset already.' }), 'The window has reset already.'],
  [() => Promise.reject(new Error('box is away')), "Couldn't set a reminder: box is away"],
])('a reminder closes the alert and tells what came of it, case %#', async (usageRemindAtReset, told) => {
  installFake({
    usageAlerts: async () => ({ bootId: 'A', revision: 1, alerts: [limit] }),
    usageRemindAtReset,
  });
  watch();
  await settle();
  await press('Remind me at reset');
  // The alert's own toast has gone, so the one left is the answer.
  expect(toasts()).toHaveLength(1);
  render(<p>{toasts()[0]?.message}</p>);
  screen.getByText(told);
});

test('without a chat before the user an alert has no actions', async () => {
  installFake({ usageAlerts: async () => ({ bootId: 'A', revision: 1, alerts: [limit] }) });
  watch(null);
  await settle();
  expect(toasts()).toMatchObject([{ tone: 'error', actions: [] }]);
});

test('a failed reading is tried again after 1, 2, 5 and then every 30 seconds, and at once after a reconnect', async () => {
  const asked: number[] = [];
  const usageAlerts = async () => {
    asked.push((Date.now() - NOW) / 1000);
    throw new Error('box is away');
  };
  const { emit } = installFake({ usageAlerts });
  const { unmount } = watch();
  await settle(70_000);
  // The waits add up: 0, then +1, +2, +5, +30 and +30. The next would fall at 98, after the 70
  // seconds.
  expect(asked).toEqual([0, 1, 3, 8, 38, 68]);
  emit('onSyncDelta', { resync: true });
  // No flush is needed, because the reading starts within the event itself.
  expect(asked.at(-1)).toBe(70);
  unmount();
  await settle(100_000);
  expect(asked).toHaveLength(7);
});

test.each([
  ['doesn’t know of alerts', () => Promise.reject(new Error('unknown rpc channel usage:alerts')), 1],
  // Its changes run ahead of its list for ever.
  ['contradicts itself', async () => ({ bootId: 'A', revision: 1, alerts: [] }), 12],
])('a box that %s is not pestered', async (_, answer, most) => {
  // After 50 calls the answer never comes, so a loop without pauses ends in a failed check and not
  // in a hanging test.
  const usageAlerts = vi.fn(() =>
    usageAlerts.mock.calls.length > 50 ? new Promise<never>(() => {}) : answer(),
  );
  const { emit } = installFake({ usageAlerts });
  watch();
  // Sent while the first reading is under way, with a revision ahead of the list's 1.
  emit('onUsageAlert', { bootId: 'A', revision: 9 });
  await settle(4500);
  expect(usageAlerts.mock.calls.length).toBeLessThanOrEqual(most);
});
