/*
 * Drives the session resources hook against a fake box and fake timers, so that polling and failed
 * removals can be followed step by step. Each test mounts the hook for the session 'ses', moves
 * the clock, then checks either how often the box was read or what the hook holds. Real timers
 * return after each test.
 */
import { act, renderHook } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { installFake } from '../../../../test/support/fake-api.ts';
import { raisePageEvent } from '../../foundation/page-events.ts';
import { useStore } from '../../foundation/store/store.ts';
import { useSessionResources } from './use-session-resources.ts';

const JOB = { id: 'job', cron: '0 9 * * *', prompt: 'Look.', recurring: true, sessionID: 'ses' };

/**
 * Even a wait of 0 ms lets pending promises settle, and act applies the state changes they cause.
 */
const wait = (ms = 0) => act(() => vi.advanceTimersByTimeAsync(ms));

function mount(isActive: boolean) {
  const box = {
    scheduleList: vi.fn(async () => [JOB]),
    scheduleDelete: vi.fn(async () => ({ deleted: true })),
    webhookList: vi.fn(async () => []),
  };
  installFake(box);
  const { result } = renderHook(() => useSessionResources('ses', isActive));
  return {
    box,
    result,
    // Counts run from the mount and are never reset: schedule reads first, webhook reads second.
    reads: () => [box.scheduleList, box.webhookList].map(({ mock }) => mock.calls.length),
  };
}

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('schedules are read slowly while their card is closed, and at once and faster when it opens', async () => {
  const { result, reads } = mount(true);
  await wait();
  await wait(30_000);
  // One read at the mount and one by 30 seconds. Opening the card adds a third at once and 10 more
  // seconds a fourth, hence the 4 below.
  expect(reads()).toEqual([2, 0]);
  act(result.current.toolbar.onSchedules);
  expect(result.current.toolbar.scheduleCount).toBe(1);
  await wait();
  await wait(10_000);
  expect(reads()).toEqual([4, 0]);
});

test('a chat out of sight reads only the webhooks that it was asked to show', async () => {
  const { reads } = mount(false);
  act(() => raisePageEvent('brelo-open-webhooks', { sessionId: 'another' }));
  await wait(60_000);
  expect(reads()).toEqual([0, 0]);
  act(() => raisePageEvent('brelo-open-webhooks', { sessionId: 'ses' }));
  await wait();
  await wait(10_000);
  expect(reads()).toEqual([0, 2]);
});

test('a task that the box keeps comes back with the reason, and tells whoever has closed its card', async () => {
  const { box, result } = mount(true);
  await wait();
  act(result.current.toolbar.onSchedules);
  await wait();
  box.scheduleDelete.mockRejectedValue(new Error('It is firing'));
  // The removal isn't awaited, so the next line can see the entry gone before the box has refused.
  act(() => void result.current.schedules.remove('job'));
  expect(result.current.schedules.entries).toEqual([]);
  await wait();
  expect(result.current.schedules).toMatchObject({ entries: [JOB], error: 'It is firing' });

  act(() => void result.current.schedules.remove('job'));
  // Closed before the refusal arrives, so the reason has to come as a toast.
  act(result.current.closePanel);
  await wait();
  expect(useStore.getState().appToasts.at(-1)?.message).toBe(
    "Couldn't cancel the scheduled task. It is firing",
  );
});

test.each([
  ['got no answer', new TypeError('Failed to fetch')],
  ['was refused, since another device had ended it,', new Error('No such task')],
])('a task whose end %s is gone when the list says so', async (_, failure) => {
  const { box, result } = mount(true);
  await wait();
  box.scheduleDelete.mockRejectedValue(failure);
  // Set after the first read, so the job was listed until its removal.
  box.scheduleList.mockResolvedValue([]);
  act(() => void result.current.schedules.remove('job'));
  await wait();
  expect(result.current.schedules).toMatchObject({ entries: [], error: null });
});
