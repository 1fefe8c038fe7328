/*
 * Counts timers and draws on fake time to show how views share a tick, pause and resume.
 * `pinDemoClock` fixes what `nowMs` returns, so a drawn value tells which reading a view used,
 * however far the timers have moved.
 */
import { act, render } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import {
  AGE_TICK_MS,
  ClocksRun,
  nowMs,
  pinDemoClock,
  subscribeTick,
  useAgeTick,
  WORKING_TICK_MS,
} from './clock.ts';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test('rows that show ages share one timer, which ends with the last of them', () => {
  const drawn = vi.fn();
  const Age = () => {
    useAgeTick();
    drawn(nowMs());
    return null;
  };
  pinDemoClock(42);
  const rows = render(Array.from({ length: 200 }, (_, index) => <Age key={index} />));
  expect(vi.getTimerCount()).toBe(1);
  // Drops the draws of mounting, so that the 200 counted next belong to one tick.
  drawn.mockClear();
  act(() => vi.advanceTimersByTime(AGE_TICK_MS));
  expect(drawn).toHaveBeenCalledTimes(200);
  expect(drawn).toHaveBeenLastCalledWith(42);
  rows.unmount();
  expect(vi.getTimerCount()).toBe(0);
});

test('a clock that nobody sees stands still, and is right as soon as it is seen', () => {
  const drawn = vi.fn();
  const Age = () => {
    useAgeTick();
    drawn(nowMs());
    return null;
  };
  // One element is used for both renders. React would skip it as unchanged, so the second draw
  // comes from the changed context value.
  const age = <Age />;
  const { rerender } = render(<ClocksRun value={false}>{age}</ClocksRun>);
  act(() => vi.advanceTimersByTime(5 * AGE_TICK_MS));
  expect(drawn).toHaveBeenCalledTimes(1);
  pinDemoClock(43);
  rerender(<ClocksRun value={true}>{age}</ClocksRun>);
  expect(drawn).toHaveBeenLastCalledWith(43);
});

test('a listener that fails costs the others no tick', () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const other = vi.fn();
  // Listeners run in the order they were added, so the failing one comes before the other at both
  // ticks.
  const stops = [
    subscribeTick(WORKING_TICK_MS, () => {
      throw new Error('mine');
    }),
    subscribeTick(WORKING_TICK_MS, other),
  ];
  vi.advanceTimersByTime(2 * WORKING_TICK_MS);
  expect(other).toHaveBeenCalledTimes(2);
  for (const stop of stops) stop();
});
