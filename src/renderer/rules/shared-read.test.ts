/*
 * Drives sharedRead with fake timers and reads that hang until told to end. The tests count how
 * many reads begin, since a late answer must neither block the next read nor have the last word.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { READ_PATIENCE_MS, sharedRead } from './shared-read.ts';

afterEach(() => vi.useRealTimers());

test('a read that never answers holds up the next one only for a while', async () => {
  vi.useFakeTimers();
  const read = vi.fn(() => new Promise<void>(() => {}));
  const { ensure, refresh } = sharedRead(read);
  void ensure();
  // Starts nothing yet: it marks the running read as outdated, so a second begins once patience
  // runs out.
  void refresh();
  await vi.advanceTimersByTimeAsync(READ_PATIENCE_MS - 1);
  expect(read).toHaveBeenCalledTimes(1);
  await vi.advanceTimersByTimeAsync(10 * READ_PATIENCE_MS);
  expect(read).toHaveBeenCalledTimes(2);
});

test.each([
  ['after', [1, 0], 3],
  ['before', [0, 1], 2],
])('an overdue read that ends %s the next one: the last word is a fresh one', async (_, order, reads) => {
  vi.useFakeTimers();
  const ends: (() => void)[] = [];
  const { ensure, refresh } = sharedRead(() => new Promise<void>(end => ends.push(end)));
  void ensure();
  void refresh();
  await vi.advanceTimersByTimeAsync(READ_PATIENCE_MS);
  for (const at of order) {
    ends[at]!();
    // Lets the promise callbacks run, so that a third read can begin when read 1 ends after read
    // 2.
    await vi.advanceTimersByTimeAsync(0);
  }
  expect(ends).toHaveLength(reads);
});
