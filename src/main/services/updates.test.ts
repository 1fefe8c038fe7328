/*
 * Checks the updater's wiring against an in-memory shell: how error texts are classed, which
 * updater events the page hears of, what a check by hand answers and when the timed checks run.
 * Before each test a packaged shell is wired to a `notify` that records channel and payload in
 * `told`. A test then plays an event or asks an operation and compares what came out. Fake timers
 * and muted console methods are set up for each test and undone after it.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { MemoryShell } from '../../../test/support/memory-shell.ts';
import type { UpdateEvent } from '../../desktop/api.ts';
import type { Notify } from '../context.ts';
import { classifyUpdateError, startUpdateChecks, wireUpdater } from './updates.ts';

// Two rows hold the order of the tests in place: 'EACCES while checking the CheckSum' matches the
// permission and the integrity patterns, and integrity must win; the 'no signature' row matches
// feed and integrity, and feed must win.
test.each([
  ['', 'transient'],
  ['getaddrinfo ENOTFOUND', 'transient'],
  ['EACCES while checking the CheckSum', 'integrity'],
  ['err_updater_invalid_update_info: no signature', 'feed'],
  ['read-only file system', 'permission'],
  ['the disk is readonly', 'permission'],
  ['The disk is full', 'space'],
])('the error %j is %s', (text, kind) => {
  expect(classifyUpdateError(text)).toBe(kind);
});

let shell: MemoryShell;
let told: [string, unknown][];

beforeEach(() => {
  vi.useFakeTimers();
  for (const method of ['log', 'warn'] as const) vi.spyOn(console, method).mockImplementation(() => {});
  shell = new MemoryShell('/nowhere');
  shell.packaged = true;
  told = [];
  const notify: Notify = (channel, payload) => told.push([channel, payload]);
  wireUpdater(shell, notify);
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

const RAW = 'sha512 checksum mismatch';
const MESSAGE =
  "An update was downloaded but failed its integrity check, so it wasn't installed. Download the latest version manually.";

// An empty list means that the page hears nothing. 'offline' matches no pattern, so it is
// transient and only logged, while 120 percent is cut to 100 and NaN becomes 0.
test.each<[UpdateEvent, [string, unknown][]]>([
  [{ type: 'checking' }, []],
  [{ type: 'none', info: null }, []],
  [{ type: 'available', info: { version: '2' } }, [['autoUpdate:available', { version: '2' }]]],
  [{ type: 'downloaded', info: { version: '2' } }, [['autoUpdate:downloaded', { version: '2' }]]],
  [{ type: 'progress', percent: 120 }, [['autoUpdate:progress', { percent: 100 }]]],
  [{ type: 'progress', percent: Number.NaN }, [['autoUpdate:progress', { percent: 0 }]]],
  [{ type: 'error', message: 'offline' }, []],
  [{ type: 'error', message: RAW }, [['autoUpdate:error', { message: MESSAGE, raw: RAW }]]],
])('the page hears of %j', (event, notices) => {
  shell.tellUpdate(event);
  expect(told).toEqual(notices);
});

const unsupported = { supported: false, available: false, version: null };

// A check that finds null reads the same as an app that isn't packaged. A rejected one still
// resolves, with `supported` true and an error text.
test.each([
  [false, async () => ({ version: '2', newer: true }), unsupported],
  [true, async () => null, unsupported],
  [true, async () => ({ version: '2', newer: true }), { supported: true, available: true, version: '2' }],
  [
    true,
    () => Promise.reject(new Error('offline')),
    { supported: true, available: false, version: null, error: "Couldn't check for updates." },
  ],
])('a check by hand always has a verdict (packaged: %s)', async (packaged, check, verdict) => {
  shell.packaged = packaged;
  shell.updater.check = check;
  expect(await shell.ask('autoUpdate:check')).toEqual(verdict);
});

test('the host looks after 5 seconds and every 6 hours, and loads nothing by itself', async () => {
  const check = vi.spyOn(shell.updater, 'check').mockRejectedValue(new Error('offline'));
  const download = vi.spyOn(shell.updater, 'download');
  const stop = startUpdateChecks(shell);
  await vi.advanceTimersByTimeAsync(4_999);
  expect(check).toHaveBeenCalledTimes(0);
  // The clock now stands at 12 hours and 4,999 ms. Checks ran at 5 seconds, 6 hours and 12 hours,
  // which makes three, although each of them was rejected.
  await vi.advanceTimersByTimeAsync(12 * 60 * 60_000);
  expect(check).toHaveBeenCalledTimes(3);
  expect(download).not.toHaveBeenCalled();
  stop();
  shell.packaged = false;
  expect(vi.getTimerCount()).toBe(0);
});
