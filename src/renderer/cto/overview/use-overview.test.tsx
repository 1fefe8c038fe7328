/*
 * Drives useOverview against a fake box API on fake timers. Each test renders the hook and moves
 * the clock inside act, so that pending promises and state updates settle before the result is
 * looked at. Between them they cover reading again while in sight, telling a lasting error once,
 * and recognising a box that has none of the lists.
 */
import { act, renderHook } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { installFake } from '../../../../test/support/fake-api.ts';
import type { CtoState } from '../../../shared/box-services.ts';
import { useStore } from '../../foundation/store/store.ts';
import { useOverview } from './use-overview.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('a dashboard that stays in front follows what the box tells nobody, and rests when it is covered', async () => {
  const finished = vi.fn(async () => ({ items: [] }));
  // Looked up at each ctoTonightGet, so changing it later plays a box whose window opens
  // unannounced.
  let state = 'scheduled';
  installFake({
    ctoDigestGet: async () => ({ digest: null, stale: false }),
    ctoCardsGet: async () => ({ cards: [] }),
    ctoFinishedGet: finished,
    ctoTonightGet: async () => ({ tasks: [], window: { state, pinnedOrder: [] } }),
  });
  const box = { tier: 'high', tonightCount: 1 } as CtoState;
  const { result, rerender } = renderHook(({ isInSight }) => useOverview(box, isInSight), {
    initialProps: { isInSight: true },
  });
  const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));
  await pass(0);
  expect([finished.mock.calls.length, result.current.tonight.windowOpen]).toEqual([1, false]);
  state = 'open';
  await pass(60_000);
  expect([finished.mock.calls.length, result.current.tonight.windowOpen]).toEqual([2, true]);
  rerender({ isInSight: false });
  // Ten covered minutes add no read. Coming back into sight then brings the third at once, with no
  // time passing.
  await pass(600_000);
  expect(finished).toHaveBeenCalledTimes(2);
  rerender({ isInSight: true });
  await pass(0);
  expect(finished).toHaveBeenCalledTimes(3);
});

test('a read that goes on failing is told once', async () => {
  installFake({
    ctoDigestGet: () => Promise.reject(new Error('disk full')),
    ctoCardsGet: async () => ({ cards: [] }),
    ctoFinishedGet: async () => ({ items: [] }),
  });
  const told = vi.spyOn(useStore.getState(), 'pushAppToast');
  const { result } = renderHook(() => useOverview(null, true));
  // Runs well past the minute in which the first test sees a second read, so a toast for each
  // failure would push the count above 1.
  await act(() => vi.advanceTimersByTimeAsync(200_000));
  expect([told.mock.calls.length, result.current.loadError]).toEqual([1, 'disk full']);
});

test.each([
  [1, false],
  [3, true],
])('a box that lacks %i of its lists is too old for the dashboard: %s', async (lacking, isOlder) => {
  // Reads numbered below lacking fail: with 1 only the finished list is refused, with 3 all of
  // them, and just the latter makes olderBox true.
  const read = (at: number) => async () => {
    if (at < lacking) throw new Error('HTTP 404');
    return {} as never;
  };
  installFake({ ctoFinishedGet: read(0), ctoCardsGet: read(1), ctoDigestGet: read(2) });
  const { result } = renderHook(() => useOverview(null, true));
  await act(() => vi.advanceTimersByTimeAsync(0));
  expect(result.current.olderBox).toBe(isOlder);
});
