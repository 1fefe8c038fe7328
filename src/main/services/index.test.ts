import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { LoopbackBox, until } from '../../../test/support/loopback-box.ts';
import { MemoryShell } from '../../../test/support/memory-shell.ts';
import type { LocalConfig } from '../../shared/config.ts';
import type { Notify, Services } from '../context.ts';
import { startServices } from './index.ts';

let box: LoopbackBox;
let shell: MemoryShell;
let services: Services;
let config: LocalConfig;
let told: [string, unknown][];

beforeEach(async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date'] });
  for (const method of ['log', 'error'] as const) vi.spyOn(console, method).mockImplementation(() => {});
  box = await new LoopbackBox().start();
  shell = new MemoryShell(mkdtempSync(join(tmpdir(), 'brelo-services-')));
  config = { projects: [], serverUrl: `${box.url}/prefix`, boxToken: 'secret' };
  told = [];
});

const start = () => {
  const notify: Notify = (channel, payload) => told.push([channel, payload]);
  services = startServices({ shell, config: () => config, notify });
};

afterEach(async () => {
  services.stop();
  await box.close();
  rmSync(shell.paths.home, { recursive: true });
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test('the box learns how long nobody has been here, at once when the screen is locked or woken', async () => {
  const reports = () => box.on('/push/desktop-presence').map(request => request.body);
  const report = async (count: number) => {
    await until(() => reports().length === count);
    return reports().at(-1);
  };
  shell.idle = 12.7;
  start();
  const timeZone = Intl.DateTimeFormat().resolvedOptions().timeZone;
  expect(await report(1)).toEqual({ idleSeconds: 12, lockedSeconds: null, timeZone });
  shell.tellPower('lock');
  expect(await report(2)).toMatchObject({ lockedSeconds: 0 });
  vi.advanceTimersByTime(1_500);
  shell.tellPower('suspend');
  expect(await report(3)).toMatchObject({ lockedSeconds: 1.5 });
  vi.advanceTimersByTime(28_500);
  expect(await report(4)).toMatchObject({ lockedSeconds: 30 });
  config = { ...config, boxToken: '' };
  shell.tellPower('resume');
  expect(await report(5)).toMatchObject({ lockedSeconds: null });
  expect(box.on('/push/desktop-presence').map(request => request.headers.authorization)).toEqual([
    ...Array(4).fill('Bearer secret'),
    undefined,
  ]);

  config = { projects: [], serverUrl: '' };
  shell.tellPower('lock');
  vi.advanceTimersByTime(60_000);
  services.stop();
  config = { projects: [], serverUrl: box.url };
  shell.tellPower('unlock');
  await vi.advanceTimersByTimeAsync(60_000);
  expect(reports()).toHaveLength(5);
});

test('two kinds of events are handed on to the page', async () => {
  start();
  await until(() => box.streams.size === 2);
  box.tell('desktopNotify', { title: 'Done', body: 'All of it', odd: 1 });
  for (const payload of [undefined, { version: '' }, { version: '2.0', notesUrl: 5 }]) {
    box.tell('serverUpdateAvailable', payload);
  }
  await until(() => told.length === 2);
  expect(new Map(told)).toEqual(
    new Map<string, unknown>([
      ['desktop:notify', { title: 'Done', body: 'All of it', odd: 1 }],
      ['server:update-available', { version: '2.0', notesUrl: null }],
    ]),
  );
});

test('everything ends with stop, the plugin jobs too', async () => {
  config = { ...config, pluginsEnabled: true };
  start();
  await until(() => vi.mocked(console.log).mock.calls.flat().includes('[cap] catch-up: 0 queued jobs'));
  expect(box.streams.size).toBe(3);
  writeFileSync(join(shell.paths.home, '.brelo/plugins/new.yaml'), '');
  services.stop();
  await until(() => box.streams.size === 0);
  expect(vi.getTimerCount()).toBe(0);
});
