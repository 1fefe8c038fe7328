/*
 * Plays scripts against `WsReconnectController` with fake sockets and a fake clock, and compares
 * all that its owner is told as one line of text. `run` builds a fresh controller, takes the steps
 * of a script in order, and collects states, messages, errors and resyncs in a single list, so
 * their order is checked too. The fake clock has to be in place before a script starts, because
 * both the timers and the measured opening time depend on it. The last two tables check the delays
 * without a socket.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ConnectionState } from '../foundation/store/state.ts';
import { ExponentialBackoff, nextBackoffDelay, type WsLike, WsReconnectController } from './reconnect.ts';

/**
 * Uses the platform's numbers for `readyState`: 0 connecting, 1 open, 3 closed. `opens`, `drops`
 * and `fails` play the network's part; `close` is what the controller calls.
 */
class FakeSocket {
  readyState = 0;
  onopen: (() => void) | null = null;
  onclose: (() => void) | null = null;
  onerror: (() => void) | null = null;
  onmessage: ((event: { data: unknown }) => void) | null = null;

  opens() {
    this.readyState = 1;
    this.onopen?.();
  }
  drops() {
    this.readyState = 3;
    this.onclose?.();
  }
  /** A failing socket reports both. */
  fails() {
    this.readyState = 3;
    this.onerror?.();
    this.onclose?.();
  }
  close() {
    this.readyState = 3;
    // Each replaced socket throws here, so the scripts also prove that the controller goes on when
    // closing fails.
    throw new Error('already closed');
  }
}

const print = (state: ConnectionState): string => {
  switch (state.state) {
    case 'connecting':
      return `connecting#${state.attempt}`;
    case 'reconnecting':
      return `reconnecting#${state.attempt}/${state.backoffMs}`;
    case 'closed':
      return `closed(${state.reason})`;
    default:
      return state.state;
  }
};

/** Runs a script of what callers, sockets and the clock do, and tells what the owner is told. */
function run(script: string): string {
  const told: string[] = [];
  const sockets: FakeSocket[] = [];
  // Names the part that throws, and stays until the next `no-` step. `no-nothing` matches no part
  // and so mends everything.
  let broken = '';
  const fail = (part: string) => {
    if (broken === part) throw new Error(`no ${part}`);
  };
  const controller = new WsReconnectController({
    url: () => {
      fail('url');
      return 'ws://box/events';
    },
    create: () => {
      fail('socket');
      const socket = new FakeSocket();
      sockets.push(socket);
      return socket as unknown as WsLike;
    },
    onMessage: data => told.push(String(data)),
    onReconnect: () => told.push('RESYNC'),
    onState: state => told.push(print(state)),
    onConfigError: error => told.push((error as Error).message),
    backoff: new ExponentialBackoff({ base: 1000, max: 15_000, jitter: false }),
    maxTotalWindowMs: 10_000,
  });
  // Network steps act on the newest socket. `old` lets the very first one speak and open after it
  // was replaced; its handlers are gone, so nothing may be told.
  const steps: Record<string, () => void> = {
    ensure: () => controller.ensure(),
    visible: () => controller.markReconnectAndEnsure(),
    retry: () => controller.retryNow(),
    force: () => controller.forceReconnect(),
    close: () => controller.close(),
    opens: () => sockets.at(-1)?.opens(),
    drops: () => sockets.at(-1)?.drops(),
    fails: () => sockets.at(-1)?.fails(),
    old: () => {
      sockets[0]?.onmessage?.({ data: 'old frame' });
      sockets[0]?.opens();
    },
  };
  for (const step of script.split(' ')) {
    // A step that begins with a digit is a wait in seconds: `0.9` moves the clock by 900 ms and
    // fires what falls due.
    if (/^\d/.test(step)) vi.advanceTimersByTime(Number.parseFloat(step) * 1000);
    else if (step.startsWith('no-')) broken = step.slice(3);
    else steps[step]!();
  }
  return told.join(' ');
}

beforeEach(() => {
  // `Date.now()` is faked along with the timers, so `ensure 1.1 opens` measures 1100 ms, which is
  // over the 1000 ms limit and causes a resync.
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

// Some results are easy to misread. A reopening after a delay tells no `connecting`, because the
// state stays `reconnecting`. Sockets that can't be made start no window, so that row runs past 10
// s, and its fifth delay is 16,000 cut to 15,000. A retry at 9 s moves the end of the window from
// 10 s to 19 s. `close` doesn't reset the delays, so the next call is `connecting#2`.
test.each([
  ['the first open is no reconnect', 'ensure ensure opens ensure', 'connecting#1 connected'],
  ['unless it took long', 'ensure 1.1 opens', 'connecting#1 connected RESYNC'],
  [
    'a drop comes back and resyncs',
    'ensure opens drops 0.9 0.1 opens',
    'connecting#1 connected stalled reconnecting#1/1000 connected RESYNC',
  ],
  [
    'error and close are one failure, and delays grow until the next success',
    'ensure fails 1 fails 2 fails 4 opens drops',
    'connecting#1 reconnecting#1/1000 reconnecting#2/2000 reconnecting#3/4000 connected RESYNC stalled reconnecting#1/1000',
  ],
  [
    'a call in the middle of a delay opens at once, and the delay is spent',
    'ensure fails ensure opens 5',
    'connecting#1 reconnecting#1/1000 connected RESYNC',
  ],
  [
    'a page that becomes visible leaves a live socket alone; its next open resyncs',
    'ensure opens visible drops 1 opens',
    'connecting#1 connected stalled reconnecting#1/1000 connected RESYNC',
  ],
  [
    'a silent socket is replaced though it says it is open',
    'ensure opens force opens old',
    'connecting#1 connected connecting#1 connected RESYNC',
  ],
  ['retry leaves a live socket alone', 'ensure opens retry', 'connecting#1 connected'],
  [
    'no address: closed until somebody asks again',
    'no-url ensure 100 no-nothing ensure opens',
    'no url closed(no server configured) connecting#1 connected',
  ],
  [
    'a socket that cannot be made is tried again without end',
    'no-socket ensure 1 2 4 8',
    'connecting#1 no socket reconnecting#1/1000 no socket reconnecting#2/2000 no socket reconnecting#3/4000 no socket reconnecting#4/8000 no socket reconnecting#5/15000',
  ],
  [
    'after the window nothing reopens but a call',
    'ensure opens drops 1 10 60 retry opens',
    'connecting#1 connected stalled reconnecting#1/1000 closed(reconnect window exceeded) connecting#1 connected RESYNC',
  ],
  [
    'a retry has the whole window again',
    'ensure fails 9 retry 9 fails 2',
    'connecting#1 reconnecting#1/1000 reconnecting#1/1000 closed(reconnect window exceeded)',
  ],
  [
    'an open socket ends the window, and the next drop begins a new one',
    'ensure fails 9 opens 9 drops 9 opens',
    'connecting#1 reconnecting#1/1000 connected RESYNC stalled reconnecting#1/1000 connected RESYNC',
  ],
  [
    'closed is final for everything that was under way',
    'ensure opens drops close old 100 ensure opens',
    'connecting#1 connected stalled reconnecting#1/1000 closed(close) connecting#2 connected RESYNC',
  ],
])('%s', (_name, script, told) => {
  expect(run(script)).toBe(told);
});

// With 0.5 each delay is half its cap: the fifth is min(16,000, 15,000) × 0.5 = 7500. `undefined`
// switches jitter off.
test.each([
  [0.5, [500, 1000, 2000, 4000, 7500, 7500]],
  [undefined, [1000, 2000, 4000, 8000, 15_000, 15_000]],
])('delays with the random number %s', (random, delays) => {
  const backoff = new ExponentialBackoff({
    base: 1000,
    max: 15_000,
    jitter: random !== undefined,
    rng: () => random ?? 0,
  });
  expect(delays.map(() => backoff.next())).toEqual(delays);
});

// A cap below the base is raised to it, a negative or NaN attempt counts as 0, and a jitter of 2
// is cut to 1. Attempt 5000 with base 0 shows why doublings stop at 1000: 2 ** 5000 is Infinity,
// and 0 times that is NaN.
test.each([
  [0, 1000, 10, 1, 1000],
  [-3, 1000, 5000, 2, 1000],
  [Number.NaN, 1000, 5000, 1, 1000],
  [5000, 0, 5000, 1, 0],
  [5000, 1000, 5000, 1, 5000],
])('attempt %s, base %s, cap %s, jitter %s: %s ms', (attempt, base, cap, jitter, delay) => {
  expect(nextBackoffDelay(attempt, base, cap, jitter)).toBe(delay);
});
