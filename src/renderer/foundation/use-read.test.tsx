/*
 * Mounts useRead with reads that stay open until the test settles them, so that answers can come
 * late, out of order or never. Each read leaves its resolve and reject in a shared list; tests
 * pick a read by its index there and take the list's length as the number of reads asked. Notices
 * and a returning line come from the fake API, and time passes only on fake timers, so both are
 * set up before a hook is mounted.
 */
import { act, renderHook } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { installFake } from '../../../test/support/fake-api.ts';
import { tellBoxLeft } from './box-left.ts';
import { useRead } from './use-read.ts';

type Options = Parameters<typeof useRead>[2];

let box: ReturnType<typeof installFake>;
let asked: { resolve: (answer: string) => void; reject: (error: Error) => void }[];

const wait = (ms = 0) => act(() => vi.advanceTimersByTimeAsync(ms));
/**
 * Async, so that the answer has landed and the hook is drawn again before the next line looks.
 */
const answer = (at: number, text: string) => act(async () => asked[at]!.resolve(text));

function mount(key: string | null, options?: Options) {
  const read = () => new Promise<string>((resolve, reject) => asked.push({ resolve, reject }));
  const hook = renderHook(props => useRead(props.key, read, props.options), {
    initialProps: { key, options },
  });
  // One string for the whole state: "A down" is data kept beside an error, and "" is neither data,
  // loading nor error.
  const shown = () => {
    const { data, loading, error } = hook.result.current;
    return [data, loading && 'loading', error].filter(Boolean).join(' ');
  };
  return { ...hook, shown };
}

beforeEach(() => {
  vi.useFakeTimers();
  box = installFake();
  asked = [];
});
afterEach(() => vi.useRealTimers());

test('another key starts from nothing and drops what the old one still answers; null asks nothing', async () => {
  const { shown, rerender, result } = mount('a');
  await answer(0, 'A');
  void result.current.reload();
  rerender({ key: 'b', options: undefined });
  // The change of key stopped the old reader and cleared its latest read, so land() drops this
  // answer.
  await answer(1, 'late A');
  expect(shown()).toBe('loading');
  await answer(2, 'B');
  expect(shown()).toBe('B');
  rerender({ key: null, options: undefined });
  await act(result.current.reload);
  expect([shown(), asked.length]).toEqual(['', 3]);
});

test('the last question wins, and an overtaken reload ends with it', async () => {
  const { shown, result } = mount('a');
  const ended = vi.fn();
  void result.current.reload().then(ended);
  void result.current.reload();
  // Read 1 is no longer the latest, so it neither shows nor ends the reload that asked it. Read 2
  // ends both.
  await answer(1, 'older');
  expect(ended).not.toHaveBeenCalled();
  await answer(2, 'newer');
  await answer(0, 'oldest');
  expect([shown(), ended.mock.calls.length]).toEqual(['newer', 1]);
});

test('data stays through a failure, and is read again when the line is back', async () => {
  const { shown, result } = mount('a');
  await answer(0, 'A');
  void result.current.reload();
  await act(async () => asked[1]!.reject(new Error('down')));
  expect(shown()).toBe('A down');
  box.emit('onSyncDelta', { resync: true });
  await answer(2, 'A2');
  expect(shown()).toBe('A2');
});

test('a poll counts from the end of the last read, and can end', async () => {
  const { rerender, shown } = mount('a', { everyMs: 100 });
  // No poll is planned while the first read is open. The next is due 100 ms after its answer.
  await wait(1000);
  await answer(0, 'A');
  await wait(99);
  expect(asked).toHaveLength(1);
  await wait(1);
  await answer(1, 'A2');
  rerender({ key: 'a', options: {} });
  await wait(1000);
  expect([shown(), asked.length]).toEqual(['A2', 2]);
});

test('a view that nobody sees is read once, and again as soon as it is seen', async () => {
  const options = { everyMs: 100, rests: true };
  const { rerender, shown } = mount('a', options);
  await answer(0, 'A');
  await wait(1000);
  // At rest this only marks a read as owed, which is made up for once the view is seen.
  box.emit('onSyncDelta', { resync: true });
  expect([shown(), asked.length]).toEqual(['A', 1]);
  rerender({ key: 'a', options: { ...options, rests: false } });
  await answer(1, 'A2');
  await wait(100);
  expect([shown(), asked.length]).toEqual(['A2', 3]);
});

test('a view that comes into sight waits for the read under way, unless that was too long ago', async () => {
  const options = { everyMs: 100, rests: true };
  const { rerender } = mount('a', options);
  rerender({ key: 'a', options: { ...options, rests: false } });
  expect(asked).toHaveLength(1);
  rerender({ key: 'a', options });
  // Patience runs out meanwhile, but a resting reader only notes that it owes a read. Being seen
  // then asks it, as the open one is overdue.
  await wait(60_000);
  expect(asked).toHaveLength(1);
  rerender({ key: 'a', options: { ...options, rests: false } });
  expect(asked).toHaveLength(2);
});

test('of the notices that nobody saw, one read is made up for, and none without them', async () => {
  const changes: NonNullable<Options>['changes'] = (api, changed) => [api.onRoutinesUpdated?.(changed)];
  const { rerender } = mount('a', { changes, rests: true });
  await answer(0, 'A');
  rerender({ key: 'a', options: { changes } });
  expect(asked).toHaveLength(1);
  rerender({ key: 'a', options: { changes, rests: true } });
  for (const _ of 'abc') box.emit('onRoutinesUpdated');
  expect(asked).toHaveLength(1);
  rerender({ key: 'a', options: { changes } });
  expect(asked).toHaveLength(2);
});

test('notices settle, and lead to one read after the one under way', async () => {
  mount('a', { changes: (api, changed) => [api.onRoutinesUpdated?.(changed)], settleMs: 50 });
  const notice = async (ms: number) => {
    box.emit('onRoutinesUpdated');
    await wait(ms);
  };
  // Each notice settles after 50 ms and finds read 0 open, so all three set the same flag and one
  // read follows.
  for (const ms of [60, 60, 60]) await notice(ms);
  await answer(0, 'A');
  await answer(1, 'A2');
  // The second notice, at 40 ms, restarts the 50, so the read is due at 90 ms: not yet at 80, but
  // 10 later.
  for (const ms of [40, 40]) await notice(ms);
  expect(asked).toHaveLength(2);
  await wait(10);
  expect(asked).toHaveLength(3);
});

test('a remembered answer shows at once, but not for another box', async () => {
  const first = mount('a', { remember: true });
  await answer(0, 'A');
  first.unmount();
  expect([mount('a', { remember: true }).shown(), asked.length]).toEqual(['A', 2]);
  tellBoxLeft();
  expect(mount('a', { remember: true }).shown()).toBe('loading');
});

test('whoever has left the view in the middle of a change still learns what the box holds', async () => {
  const { result, unmount } = mount('a');
  await answer(0, 'A');
  unmount();
  // With the reader stopped, reload() asks directly and hands back the answer without touching the
  // store.
  const held = result.current.reload();
  await answer(1, 'changed');
  expect(await held).toBe('changed');
});

test('a read that never answers gives way when the line is back', async () => {
  const { shown } = mount('a');
  box.emit('onSyncDelta', { resync: true });
  await answer(1, 'A');
  expect(shown()).toBe('A');
});

test('a poll goes on behind a read that never answers, and a slow box still gets its turn', async () => {
  const { shown } = mount('a', { everyMs: 100 });
  await wait(30_000);
  expect(asked).toHaveLength(2);
  // Losing patience with read 0 doubled it for read 1, which is therefore still the latest.
  // Without that, a third read would have overtaken this answer.
  await wait(45_000);
  await answer(1, 'slow');
  expect([shown(), asked.length]).toEqual(['slow', 2]);
});

test('a notice behind a read that never answers is followed', async () => {
  mount('a', { changes: (api, changed) => [api.onRoutinesUpdated?.(changed)] });
  // With no poll and no notice waiting, lost patience asks nothing; it only lets the next notice
  // start a read at once.
  await wait(600_000);
  expect(asked).toHaveLength(1);
  box.emit('onRoutinesUpdated');
  expect(asked).toHaveLength(2);
});

test('whoever waits for a reload that never answers is let go', async () => {
  const { result } = mount('a');
  const ended = vi.fn();
  void result.current.reload().then(ended);
  box.emit('onSyncDelta', { resync: true });
  // Read 1, the reload's own, stays open. Its waiter ends with read 2, the one that counts.
  await answer(2, 'A');
  expect(ended).toHaveBeenCalledTimes(1);
  void result.current.reload().then(ended);
  await wait(30_000);
  expect(ended).toHaveBeenCalledTimes(2);
});
