/*
 * Drives the queue against a fake box whose answers the tests hold back, refuse or let go, and
 * reads from the recorded calls what went out and in which order. The queues and the hold on keys
 * outlive a single test, so each test uses session keys of its own.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { installFake } from '../../../../test/support/fake-api.ts';
import { holdsKeysBack, letKeysGoOn } from './lost-keys.ts';
import { redrawPty, resizePty, writeToPty } from './pty-queue.ts';

afterEach(() => vi.unstubAllGlobals().useRealTimers());

test('a pty’s calls go one at a time, joined where they piled up, and keys behind lost ones are dropped', async () => {
  const sent: string[] = [];
  const answers: (() => void)[] = [];
  const call = (...args: unknown[]) => {
    sent.push(args.join(' '));
    return new Promise((resolve, reject) =>
      answers.push(() => (args[1] === 'it' ? reject('lost') : resolve(null))),
    );
  };
  installFake({ ptyWrite: call, ptyResize: call });

  // `g` finds no queue and goes out at once. `i` and `t` wait behind it and are joined to `it`.
  for (const key of 'git') void writeToPty('a', key);
  resizePty('a', 70, 24);
  // Takes the place of the waiting 70 24. The detour behind it has max(2 * 80, 80 + 200) = 280
  // columns and joins with neither size around it.
  resizePty('a', 80, 24);
  redrawPty('a', 80, 24);
  const last = writeToPty('a', '!');
  void writeToPty('b', 'x');
  expect(sent).toEqual(['a g', 'b x']);

  while (answers.length > 0) {
    answers.shift()!();
    await new Promise(resolve => setTimeout(resolve));
    // At most one call under way for `a` and one for `b`.
    expect(answers.length).toBeLessThanOrEqual(2);
  }
  await expect(last).rejects.toThrow('The line dropped');
  expect(sent).toEqual(['a g', 'b x', 'a it', 'a 80 24', 'a 280 24', 'a 80 24']);
});

test('after keys without an answer none go out until the user goes on, and the old ones never', async () => {
  vi.useFakeTimers();
  const sent: unknown[] = [];
  installFake({
    ptyWrite: async (_, data) => {
      sent.push(data);
      if (data === 'l') await new Promise(() => {});
    },
  });

  for (const key of 'ls\r') void writeToPty('hung', key);
  await vi.advanceTimersByTimeAsync(9000);
  expect(sent).toEqual(['l']);
  // This completes the 10,000 ms of patience: the waiting `s\r` is dropped, and `x` is refused
  // before it reaches the queue.
  await vi.advanceTimersByTimeAsync(1000);
  void writeToPty('hung', 'x');
  expect([sent, holdsKeysBack('hung')]).toEqual([['l'], true]);
  letKeysGoOn('hung');
  void writeToPty('hung', 'y');
  await vi.advanceTimersByTimeAsync(0);
  expect(sent).toEqual(['l', 'y']);
});

test('lost reports of the focus and the mouse hold no keys back', async () => {
  installFake({ ptyWrite: () => Promise.reject('lost') });
  for (const report of ['\x1b[O\x1b[I', '\x1b[<35;4;7M', '\x1b[M !!'])
    await writeToPty('look', report).catch(() => {});
  expect(holdsKeysBack('look')).toBe(false);
  // The `x` behind the report makes this typed text. The hold is set shortly after the write
  // rejects, hence the poll.
  await writeToPty('look', '\x1b[Ox').catch(() => {});
  await expect.poll(() => holdsKeysBack('look')).toBe(true);
});
