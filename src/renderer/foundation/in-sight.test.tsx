/*
 * Follows an interval for the screen through hiding, return and stop, with fake timers and a faked
 * document.hidden.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { everyInSight } from './in-sight.ts';

let hidden = false;

function setHidden(is: boolean) {
  hidden = is;
  document.dispatchEvent(new Event('visibilitychange'));
}

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(document, 'hidden', 'get').mockImplementation(() => hidden);
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test('it rests while the window is hidden, makes up for it at once, and goes on in step', () => {
  const act = vi.fn();
  const stop = everyInSight(act, 1000);
  vi.advanceTimersByTime(2000);
  expect(act).toHaveBeenCalledTimes(2);
  setHidden(true);
  vi.advanceTimersByTime(60_000);
  // The first beat while hidden clears the interval, so no timer is left until the window returns.
  expect([act.mock.calls.length, vi.getTimerCount()]).toEqual([2, 0]);
  setHidden(false);
  expect(act).toHaveBeenCalledTimes(3);
  vi.advanceTimersByTime(1000);
  expect(act).toHaveBeenCalledTimes(4);

  // Hidden for a moment only, it has missed nothing.
  setHidden(true);
  // No beat fell in between, so no listener was waiting to act.
  setHidden(false);
  expect(act).toHaveBeenCalledTimes(4);

  setHidden(true);
  vi.advanceTimersByTime(1000);
  // Stopping while at rest must also remove the waiting listener.
  stop();
  setHidden(false);
  expect([act.mock.calls.length, vi.getTimerCount()]).toEqual([4, 0]);
});
