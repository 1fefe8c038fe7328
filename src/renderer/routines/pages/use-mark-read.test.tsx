/*
 * Checks that `useMarkRead` holds its call back while the document is hidden and makes it once
 * when that is seen again. The fake box counts the calls, and fake timers let the hook's delay
 * pass without real waiting.
 */
import { renderHook } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { installFake } from '../../../../test/support/fake-api.ts';
import { runIn } from '../answers.ts';
import { useMarkRead } from './use-mark-read.ts';

afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test('a report that comes in a hidden window is read when that is seen again, and once', async () => {
  vi.useFakeTimers();
  const hidden = vi.spyOn(document, 'hidden', 'get').mockReturnValue(true);
  const markRead = vi.fn(async () => ({ updated: 1 }));
  installFake({ routinesMarkRead: markRead });
  const run = runIn({ id: 'run1', status: 'done' });
  const initialProps = { loads: 1 };
  const { rerender } = renderHook(({ loads }) => useMarkRead(run, loads, () => {}), { initialProps });
  await vi.advanceTimersByTimeAsync(10);
  rerender({ loads: 2 });
  await vi.advanceTimersByTimeAsync(10);
  expect(markRead).not.toHaveBeenCalled();
  hidden.mockReturnValue(false);
  document.dispatchEvent(new Event('visibilitychange'));
  // This load comes before the timers move on, so the effect starts over just as the window is
  // back. The box must still hear of the run only once.
  rerender({ loads: 3 });
  await vi.advanceTimersByTimeAsync(10);
  expect(markRead).toHaveBeenCalledExactlyOnceWith(['run1']);
});
