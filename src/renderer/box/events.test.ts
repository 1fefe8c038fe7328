/*
 * Drives the page's event connection with a fake WebSocket, fake timers and a fake window and
 * document. Before each test the credentials are saved, the controller is made to reconnect and
 * the newest socket is opened. A test then sends frames, lets time pass or drops the socket, and
 * looks at the listeners, the store and whether a newer socket has appeared. Controller, listeners
 * and store live on from test to test, so subscriptions are stopped at the end and the first test
 * has to stay first.
 */
import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { saveCredentials } from '../foundation/credentials.ts';
import { memoryStorage, replacePageStorage } from '../foundation/page-storage.ts';
import { useStore } from '../foundation/store/store.ts';
import { getController, on } from './events.ts';
import { answerListeners } from './rpc.ts';

/**
 * Each socket that is made joins `all`, so a replacement shows up as a new last entry.
 * `readyState` follows the standard's numbers: 0 connecting, 1 open, 3 closed.
 */
class FakeSocket {
  static all: FakeSocket[] = [];
  readyState = 0;
  onopen: (() => void) | null = null;
  onclose: (() => void) | null = null;
  onerror = null;
  onmessage: ((event: { data: unknown }) => void) | null = null;

  constructor(readonly url: string) {
    // Throws before the socket joins `all`, as a browser's constructor does for an address that it
    // can't parse. The message holds the whole address, which the last test relies on.
    if (url.includes('bad host')) throw new Error(`The URL '${url}' is invalid.`);
    FakeSocket.all.push(this);
  }
  open() {
    this.readyState = 1;
    this.onopen?.();
  }
  hear(frame: unknown) {
    // Text goes through as it is, so a test can send a frame that is no JSON.
    this.onmessage?.({ data: typeof frame === 'string' ? frame : JSON.stringify(frame) });
  }
  close() {
    this.readyState = 3;
    this.onclose?.();
  }
}

const socket = () => FakeSocket.all.at(-1)!;
/**
 * A real event target with a field that can be written, so a test can change the visibility and
 * then announce it.
 */
const page = Object.assign(new EventTarget(), { visibilityState: 'visible' });
const TOKEN = 'a'.repeat(32);

beforeAll(() => {
  vi.useFakeTimers();
  vi.stubGlobal('WebSocket', FakeSocket);
  vi.stubGlobal('window', new EventTarget());
  vi.stubGlobal('document', page);
  replacePageStorage(memoryStorage());
});

beforeEach(() => {
  saveCredentials({ brelo_server: 'http://box', brelo_token: TOKEN });
  getController().forceReconnect();
  socket().open();
  // The notices that follow an opened socket come a moment later; this lets them pass before a
  // test subscribes.
  vi.advanceTimersByTime(1);
});

// The first here, since the page starts only once.
test('everyone reads again when something got no answer at the start', () => {
  const heard: unknown[] = [];
  const stop = on('sync', payload => heard.push(payload));
  // Every listener hears first of a request without an answer and then of one that succeeded. The
  // call to read again follows more than 2 and at most 4 seconds later.
  for (const status of [0, 200]) for (const listener of answerListeners) listener(status);
  vi.advanceTimersByTime(2000);
  expect(heard).toEqual([]);
  vi.advanceTimersByTime(2000);
  expect(heard).toEqual([{ resync: true }]);
  stop();
});

test('frames reach the listeners of their kind, and one that throws stands in nobody’s way', () => {
  const failed = vi.spyOn(console, 'error').mockImplementation(() => {});
  const heard: unknown[] = [];
  const stops = [
    on('pty', () => {
      throw new Error('broken');
    }),
    on('pty', payload => heard.push(payload)),
    on('stream', payload => heard.push(payload)),
    on('runningSet', () => heard.push(useStore.getState().runEpoch.epoch)),
  ];
  socket().hear('not JSON');
  // Valid JSON but no record, so reading its `kind` unchecked would throw.
  socket().hear('null');
  socket().hear({ kind: 'heartbeat' });
  // Each plain object inherits `toString`, so a careless lookup by kind would find a function
  // here.
  socket().hear({ kind: 'toString', payload: 1 });
  socket().hear({ kind: 'pty', payload: { sessionKey: 't' } });
  socket().hear({ kind: 'stream', sub: 'delta', sessionId: 's1', payload: {}, extra: 1 });
  // The listener reads the store instead of the payload: 'run-7' shows that the store is updated
  // before the listeners are called.
  socket().hear({ kind: 'runningSet', payload: { epoch: 'run-7', sessions: [] } });
  for (const stop of stops) stop();
  socket().hear({ kind: 'pty', payload: 'late' });
  expect(heard).toEqual([{ sessionKey: 't' }, { sub: 'delta', sessionId: 's1', payload: {} }, 'run-7']);
  // Only the listener that throws is reported; the malformed and unknown frames before it cause no
  // error message.
  expect(failed).toHaveBeenCalledOnce();
  failed.mockRestore();
});

test('a socket that only looks alive is replaced, and then everyone reads again', () => {
  const heard: unknown[] = [];
  const stops = [
    on('sync', payload => heard.push(payload)),
    on('opencode', payload => heard.push(payload)),
    on('stream', payload => heard.push(payload)),
  ];
  const before = socket();
  // 90 seconds pass in all, but with a frame every 30, so the socket counts as alive.
  for (const _ of [1, 2, 3]) {
    vi.advanceTimersByTime(30_000);
    before.hear({ kind: 'heartbeat' });
  }
  expect(socket()).toBe(before);
  expect(useStore.getState().connectionState).toEqual({ state: 'connected' });

  // Now 61 seconds pass in silence. The old socket never reported a close, and yet it is given up.
  vi.advanceTimersByTime(61_000);
  expect(socket()).not.toBe(before);
  expect(useStore.getState().connectionState).toEqual({ state: 'connecting', attempt: 1 });
  const { connGen } = useStore.getState().runEpoch;
  socket().open();
  // The store changes as soon as the socket opens, while the listeners hear of it only a
  // millisecond later. By then the old epoch is gone and `connGen` has gone up by one.
  expect(useStore.getState().runEpoch).toEqual({ epoch: null, connGen: connGen + 1 });
  expect(heard).toEqual([]);
  vi.advanceTimersByTime(1);
  expect(heard).toEqual([
    { sub: 'resync', sessionId: '', payload: {} },
    { type: 'server.connected', properties: {} },
    { resync: true },
  ]);
  for (const stop of stops) stop();
});

test('subscribing anew keeps the socket; only who has missed frames needs a new one', async () => {
  let stop = on('runningSet', () => {});
  socket().open();
  const before = socket();
  stop();
  stop = on('runningSet', () => {});
  // Stopping and subscribing again within one turn leaves no gap, even after the pending
  // microtasks have run.
  await Promise.resolve();
  expect(socket()).toBe(before);
  stop();
  // This time a turn ends with nobody subscribed, so frames may have been missed and the next
  // subscription needs a new socket.
  await Promise.resolve();
  on('runningSet', () => {})();
  expect(socket()).not.toBe(before);
});

test('a page that comes back to view reopens a dropped socket at once', () => {
  on('pty', () => {})();
  socket().close();
  const dropped = socket();
  // The event alone must not reopen anything; the page has to be visible. No time passes in this
  // test, so a timer can't be what brings the new socket.
  page.visibilityState = 'hidden';
  page.dispatchEvent(new Event('visibilitychange'));
  expect(socket()).toBe(dropped);
  page.visibilityState = 'visible';
  page.dispatchEvent(new Event('visibilitychange'));
  expect(socket()).not.toBe(dropped);
  expect(socket().url).toBe(`ws://box/events?token=${TOKEN}`);
});

test('the warning about an address that is none keeps the token to itself', () => {
  const warned = vi.spyOn(console, 'warn').mockImplementation(() => {});
  saveCredentials({ brelo_server: 'http://bad host', brelo_token: TOKEN });
  getController().forceReconnect();
  // The fake socket's error quotes the address with its token, so the expected text, which ends at
  // the path, shows that the query was cut off before logging.
  expect(warned).toHaveBeenCalledWith(
    '[brelo] events WebSocket not opened:',
    "The URL 'ws://bad host/events' is invalid.",
  );
  warned.mockRestore();
});
