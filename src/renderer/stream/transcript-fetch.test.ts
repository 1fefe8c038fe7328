/*
 * Runs the retrying fetch on fake timers, once with a fetch that never settles and once with one
 * that fails and then answers.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { fetchTranscriptWithRetry } from './transcript-fetch.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const LIMITS = { timeoutMs: 15_000, retryDelayMs: 2000 };

test('a first fetch that hangs gets one more try, after the pause', async () => {
  const fetchOnce = vi.fn(() => new Promise<string>(() => {}));
  // Caught at once, so the rejection is handled when the clock moves on.
  const outcome = fetchTranscriptWithRetry(fetchOnce, LIMITS).catch(error => error.message);
  // One millisecond short of 15000 for the timeout plus 2000 for the pause.
  await vi.advanceTimersByTimeAsync(16_999);
  expect(fetchOnce).toHaveBeenCalledTimes(1);
  await vi.advanceTimersByTimeAsync(1);
  expect(fetchOnce).toHaveBeenCalledTimes(2);
  await vi.advanceTimersByTimeAsync(15_000);
  expect(await outcome).toBe('transcript fetch timed out after 15000ms');
  expect(fetchOnce).toHaveBeenCalledTimes(2);
});

test('a good answer leaves no timer behind', async () => {
  const fetchOnce = vi.fn().mockRejectedValueOnce(new Error('offline')).mockResolvedValue('rows');
  const outcome = fetchTranscriptWithRetry(fetchOnce, LIMITS);
  // The first try fails immediately, so only the pause has to pass.
  await vi.advanceTimersByTimeAsync(2000);
  expect(await outcome).toBe('rows');
  expect(vi.getTimerCount()).toBe(0);
});
