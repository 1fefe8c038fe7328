/*
 * Checks on fake timers that one open read holds the page back only until patience runs out.
 */
import { act, renderHook } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { useFirstReads } from './use-first-reads.ts';

afterEach(() => void vi.useRealTimers());

test('a page waits for all of its reads, but not for one that never answers', () => {
  vi.useFakeTimers();
  const view = renderHook(useFirstReads, { initialProps: [{ loading: true }, { loading: true }] });
  view.rerender([{ loading: false }, { loading: true }]);
  expect(view.result.current).toBe(false);
  // Past the 600 ms, which run from the first drawing: isWaiting stayed true through the second,
  // so the timer wasn't restarted.
  act(() => void vi.advanceTimersByTime(1000));
  expect(view.result.current).toBe(true);
  view.rerender([{ loading: false }, { loading: false }]);
  expect(view.result.current).toBe(true);
});
