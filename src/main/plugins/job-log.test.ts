import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { JobLog } from './job-log.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('a log travels once a second, and holds writers back until the box has taken it', async () => {
  const sent: string[] = [];
  let taken = () => {};
  const log = new JobLog(chunk => {
    sent.push(chunk);
    return new Promise<void>((_, reject) => {
      taken = () => reject(new Error('refused'));
    });
  });
  log.line('one');
  expect(log.write('two')).toBeUndefined();
  await vi.advanceTimersByTimeAsync(3_000);
  expect(sent).toEqual(['one\ntwo']);

  const room = vi.fn();
  log.write('x'.repeat(4 * 1024 * 1024))?.then(room);
  await vi.advanceTimersByTimeAsync(1_000);
  expect(sent).toHaveLength(2);
  expect(room).not.toHaveBeenCalled();
  taken();
  await vi.advanceTimersByTimeAsync(0);
  expect(room).toHaveBeenCalled();

  log.line('last');
  log.end();
  expect(sent.at(-1)).toBe('last\n');
  expect(vi.getTimerCount()).toBe(0);
});
