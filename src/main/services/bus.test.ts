import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { LoopbackBox, until } from '../../../test/support/loopback-box.ts';
import type { LocalConfig } from '../../shared/config.ts';
import { createBusConsumer, FrameCutter, readFrame } from './bus.ts';

test.each([
  ['event: x\ndata: {"kind":"pty","payload":1}', 1],
  ['data:   {"kind": "pty", "payload": 2}  ', 2],
  ['data: {"kind":"pty","payload":3}\ndata: {"kind":"pty","payload":4}', 3],
  ['data: {"kind":"status","payload":"\\"pty\\" \\"pty"}', undefined],
  ['data: {"kind":"pty", broken', undefined],
  ['data:\n: "pty"', undefined],
  [': "pty"', undefined],
])('the frame %j', (frame, payload) => {
  expect(readFrame(frame, 'pty')?.payload).toBe(payload);
});

test('frames come whole and in order, however the stream is cut', () => {
  const stream = 'a\nb\n\nc\n\n\n\nd';
  for (let size = 1; size <= stream.length; size++) {
    const cutter = new FrameCutter();
    const frames = [];
    for (let i = 0; i < stream.length; i += size) frames.push(...cutter.push(stream.slice(i, i + size)));
    expect(frames).toEqual(['a\nb', 'c', '']);
  }
  expect(() => new FrameCutter(3).push('abcd')).toThrow();
});

let box: LoopbackBox;
let config: LocalConfig;
let consumer: { stop(): void };
let heard: unknown[];
let connected: number;

beforeEach(async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date'] });
  vi.spyOn(console, 'error').mockImplementation(() => {});
  box = await new LoopbackBox().start();
  config = { projects: [], serverUrl: `${box.url}/prefix/`, boxToken: 'secret' };
  heard = [];
  connected = 0;
});

const listen = () => {
  consumer = createBusConsumer({
    config: () => config,
    kind: 'pty',
    onPayload: payload => {
      heard.push(payload);
      if (payload === 'bad') throw new Error('bad');
    },
    onConnected: () => {
      connected += 1;
    },
  });
};

afterEach(async () => {
  consumer?.stop();
  await box.close();
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test('an event stream is read, and opened again after a drop', async () => {
  listen();
  await until(() => box.streams.size === 1);
  expect(box.requests[0]).toMatchObject({
    path: '/events',
    headers: { accept: 'text/event-stream', authorization: 'Bearer secret' },
  });
  for (const payload of [1, 'bad', 2]) box.tell('pty', payload);
  box.tell('status', 3);
  await until(() => heard.length === 3);
  expect(heard).toEqual([1, 'bad', 2]);

  for (const stream of box.streams) stream.destroy();
  await until(() => box.streams.size === 0 && vi.getTimerCount() === 2);
  vi.advanceTimersByTime(2_999);
  expect(box.requests).toHaveLength(1);
  vi.advanceTimersByTime(1);
  await until(() => connected === 2);

  consumer.stop();
  await until(() => box.streams.size === 0);
  expect(vi.getTimerCount()).toBe(0);
});

test('with another pairing the stream is left for its own', async () => {
  listen();
  await until(() => connected === 1);
  config = { ...config, boxToken: 'another' };
  box.tell('pty', 'of the box before');
  await until(() => box.streams.size === 0 && vi.getTimerCount() === 2);
  vi.advanceTimersByTime(3_000);
  await until(() => connected === 2);
  expect(box.requests[1]?.headers.authorization).toBe('Bearer another');
  expect(heard).toEqual([]);
});

test('a refusal and a missing pairing are tried again until they end', async () => {
  config = { projects: [], serverUrl: 'no address' };
  box.answer = () => (box.requests.length < 3 ? 401 : undefined);
  listen();
  await vi.advanceTimersByTimeAsync(9_000);
  expect(box.requests).toHaveLength(0);
  config = { projects: [], serverUrl: box.url };
  await until(() => {
    if (vi.getTimerCount() === 2) vi.advanceTimersByTime(3_000);
    return connected === 1;
  });
  expect(box.requests).toHaveLength(3);
});

test('a silent stream is given up after 45 seconds; a comment is a sign of life', async () => {
  listen();
  await until(() => connected === 1);
  vi.advanceTimersByTime(40_000);
  box.write(': still here\n\n');
  box.tell('pty', 'now');
  await until(() => heard.length === 1);
  vi.advanceTimersByTime(45_000);
  expect(console.error).not.toHaveBeenCalled();
  vi.advanceTimersByTime(15_000);
  expect(console.error).toHaveBeenCalledWith('[bus] stale stream (no frames for 45s) — reconnecting');
  await until(() => box.streams.size === 0 && vi.getTimerCount() === 2);
  vi.advanceTimersByTime(3_000);
  await until(() => connected === 2);
});
