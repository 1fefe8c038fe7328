/*
 * Runs startHost on a MemoryShell over a temporary folder and plays the desktop's part: pages
 * finish loading, windows close, links arrive, the program is started again. start() passes
 * callbacks that note in one log when the updater is wired and when the services start and stop,
 * so their order can be compared as a list. What the page would get is read from the window's
 * notices and from the answers to shell.ask.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { MemoryShell, type MemoryWindow } from '../../test/support/memory-shell.ts';
import type { ServiceContext } from './context.ts';
import { startHost } from './host.ts';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'brelo-host-'));
});
afterEach(() => rmSync(folder, { recursive: true }));

/** `log` holds what became of the services, in order. */
async function start(argv: string[] = [], change: Partial<MemoryShell> = {}) {
  const log: string[] = [];
  const quit = async () => void log.push('shell quits');
  // The change goes last, so a test's own property wins over the shell's and over this quit.
  const shell = Object.assign(new MemoryShell(folder), { quit }, change);
  let context: ServiceContext | undefined;
  const host = await startHost(shell, argv, {
    wireUpdater: () => log.push('updater'),
    startServices: given => {
      context = given;
      log.push('services');
      return { stop: () => log.push('stop'), stopScreenshots: () => log.push('stop screenshots') };
    },
  });
  // A function, because the services start after the page has loaded: when start() returns,
  // context is still undefined.
  return { shell, host, log, context: () => context };
}

const links = (window: MemoryWindow | undefined) => window?.noticesOn('pair:link-received');

test('starts its services once, after the page has loaded, and stops them before the desktop', async () => {
  const { shell, host, log, context } = await start();
  expect(shell.app).toEqual({
    userDataDir: 'brelo-dev',
    appName: 'Brelo UI (Dev)',
    appId: 'com.kelvaro.breloui',
  });
  expect(shell.schemes).toEqual(['brelo-dev']);
  expect(log).toEqual(['updater']);
  const [window] = shell.windows();
  window?.finishLoading();
  window?.finishLoading();
  expect(log).toEqual(['updater', 'services']);

  await shell.ask('plugins:set-enabled', true);
  expect(context()?.config().pluginsEnabled).toBe(true);

  await window?.close();
  await host.ended;
  // The host has already ended with its last window; asking again must add no second stop to the
  // log.
  await host.quit();
  expect(log).toEqual(['updater', 'services', 'stop screenshots', 'stop', 'shell quits']);
});

test('a second start opens nothing and ends at once', async () => {
  const { shell, host, log } = await start([], { first: false });
  await host.ended;
  expect(shell.windows()).toEqual([]);
  expect(shell.schemes).toEqual([]);
  // No stop is logged, since no services were started.
  expect(log).toEqual(['updater', 'shell quits']);
  await expect(start(['--demo'], { first: false })).rejects.toThrow('open already');
});

test('a packaged client runs as the release it was made for', async () => {
  const { shell } = await start([], { packaged: true });
  expect(shell.app).toEqual({ userDataDir: 'brelo', appName: 'Brelo UI', appId: 'com.kelvaro.breloui' });
  expect(shell.schemes).toEqual(['brelo']);
});

// The value is encoded, so the & in "empty&x" becomes %26 and cannot begin another parameter. A
// missing and an empty value both give explorer, and --demos is not taken for --demo.
test.each([
  [[], 'index.html'],
  [['--demo'], 'index.html?demo&state=explorer'],
  [['--demo='], 'index.html?demo&state=explorer'],
  [['--demo=empty&x'], 'index.html?demo&state=empty%26x'],
  [['--demos'], 'index.html'],
])('with %j on the command line it shows %s', async (argv, page) => {
  const { shell } = await start(argv);
  expect(shell.windows()[0]?.options.page).toBe(page);
});

test('a pair link reaches the page as soon as one has loaded', async () => {
  const { shell } = await start(['--x', 'brelo-dev://pair?own']);
  const [window] = shell.windows();
  // There is room for one waiting link: the one from the command line gives way to ?1, and that to
  // ?2. The two links with other schemes are passed over and leave it in place.
  shell.openUrl('brelo-dev://pair?1');
  shell.openUrl('brelo-dev://pair?2');
  shell.openUrl('brelo://pair?another-release');
  shell.openUrl('https://brelo.dev/m?web');
  window?.finishLoading();
  expect(links(window)).toEqual(['brelo-dev://pair?2']);
  expect(window?.focused).toBe(0);

  await window?.hide();
  shell.openUrl('brelo-dev://pair?3');
  expect(links(window)).toEqual(['brelo-dev://pair?2', 'brelo-dev://pair?3']);
  expect(window).toMatchObject({ focused: 1, hidden: false });

  // Stands for a reload: links wait again until the page is back, though this window has loaded
  // before.
  window!.loading = true;
  shell.openUrl('brelo-dev://pair?while-reloading');
  expect(links(window)).toHaveLength(2);
  window?.finishLoading();
  expect(links(window)?.slice(2)).toEqual(['brelo-dev://pair?while-reloading']);
});

test('a link on the own command line is delivered once', async () => {
  const { shell } = await start(['brelo-dev://pair?own', 'brelo-dev://pair?second']);
  const [window] = shell.windows();
  window?.finishLoading();
  // A later load finds nothing waiting, as the first one took the link. Of the two on the command
  // line, the first counts.
  window?.finishLoading();
  expect(links(window)).toEqual(['brelo-dev://pair?own']);
});

test('another start brings the window forward and hands over its link, if it has one', async () => {
  const { shell } = await start();
  const [window] = shell.windows();
  window?.finishLoading();
  shell.startAgain(['--flag', 'https://brelo.dev/m?web']);
  expect(window?.focused).toBe(1);
  expect(links(window)).toEqual([]);
  shell.startAgain(['--flag', 'brelo-dev://pair?again']);
  expect(links(window)).toEqual(['brelo-dev://pair?again']);
});

test('on macOS the host outlives its window, and a link or the dock opens a new one', async () => {
  const { shell, log } = await start([], { platform: 'darwin' });
  shell.windows()[0]?.finishLoading();
  await shell.windows()[0]?.close();
  expect(log).toEqual(['updater', 'services', 'stop screenshots']);

  // With no window open, the link has to wait for a new one's page. The dock follows at once,
  // while that window may still be opening, and the two together must leave one window.
  shell.openUrl('brelo-dev://pair?windowless');
  shell.activate();
  await expect.poll(() => shell.windows().length).toBe(1);
  shell.windows()[0]?.finishLoading();
  expect(links(shell.windows()[0])).toEqual(['brelo-dev://pair?windowless']);

  await shell.windows()[0]?.close();
  shell.activate();
  await expect.poll(() => shell.windows().length).toBe(1);
  // The second window loaded its page too, yet the services of the first go on and are not started
  // again.
  expect(log.filter(entry => entry === 'services')).toHaveLength(1);
});

test('a keyring that asks an absent user holds the window up for seconds, and opens the pairing when it answers', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const token = '0123456789abcdef0123456789abcdef';
  const { secrets } = new MemoryShell(folder);
  writeFileSync(join(folder, 'config.json'), JSON.stringify({ boxToken: secrets.seal(token) }));
  let isLocked = true;
  let answer = (_keeper: 'os') => {};
  // Stays pending until answer is called, so start() has to return before the keyring has replied.
  const ready = vi.fn(() => new Promise<'os'>(resolve => (answer = resolve)));
  const open = (sealed: string) => {
    if (isLocked) throw new Error('locked');
    return secrets.open(sealed);
  };
  const { shell } = await start([], { secrets: { ...secrets, ready, open } as never });
  expect(await shell.ask('config:get')).toMatchObject({ boxToken: '' });

  const unlocked = shell.ask('auth:unlock');
  // The key must be there before the answer comes, because the token is opened again after it.
  isLocked = false;
  answer('os');
  expect(await unlocked).toBe('open');
  expect(await shell.ask('config:get')).toMatchObject({ boxToken: token });
  // One call in all: auth:unlock joins the question asked at the start. It carries the sealed text
  // as the file holds it.
  expect(ready.mock.calls).toEqual([[secrets.seal(token)]]);
});

// In both cases open fails even after the keyring has answered. With "os" there was a keyring and
// the text still doesn't open, so the pairing counts as lost; with "none" there was no keyring to
// try, so it is merely locked.
test.each([
  ['os', 'lost'],
  ['none', 'locked'],
] as const)('where the keyring says "%s", a pairing that can’t be opened is %s', async (keeper, end) => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  writeFileSync(join(folder, 'config.json'), JSON.stringify({ boxToken: 'os:sealed' }));
  const open = () => {
    throw new Error('no key that fits');
  };
  const { shell } = await start([], { secrets: { ready: async () => keeper, open } as never });
  expect(await shell.ask('auth:unlock')).toBe(end);
});
