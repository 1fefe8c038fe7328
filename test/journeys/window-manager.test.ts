/** On a real desktop nothing of the browser shows through: not its keys, its menu, or its name. */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { join } from 'node:path';
import type { Frame, Page } from 'playwright-core';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { attach, type Client, createHome, type Home, startClient } from '../support/desktop.ts';
import { canHaveScreen, startScreen } from '../support/screen.ts';

/**
 * These live in the probe page, not here. Callbacks that name them run there through `evaluate`,
 * and each frame with the script has its own.
 */
declare const heard: string[];
declare const lastMenu: Event | undefined;

/**
 * Listens in the capture phase, so that a field which stops its key events can't hide them.
 * Modifiers are left out, which makes a chord one entry. In the top page a key whose default was
 * already prevented is noted as "too late".
 */
const LISTENS = `<script>heard = []; lastMenu = undefined; addEventListener('keydown', event => {
  if (!/^(Control|Shift|Alt)$/.test(event.key)) heard.push(event.defaultPrevented && top === self ? 'too late' : event.key)
}, true); addEventListener('contextmenu', event => (lastMenu = event), true)</script>`;
/**
 * The places differ in what they let out: `#greedy` keeps its keys from bubbling, the first frame
 * runs scripts but is cut off from the page, and the second runs none and so can't report
 * anything.
 */
const PAGE = `<!doctype html><title>Probe</title>${LISTENS}
  <p id="text" style="width: 300px">Some words on the page</p> <input id="field">
  <input id="greedy" onkeydown="event.stopPropagation()">
  <iframe name="sandboxed" sandbox="allow-scripts" srcdoc="${LISTENS}<p id=inside>A widget</p>"></iframe>
  <iframe id="inert" sandbox srcdoc="A preview"></iframe>`;
/**
 * Seven single entries, thirteen with ctrl and seven with ctrl+shift: 27 chords, which is the
 * count that a listening place has to report.
 */
const KEYS = [
  ...'F1 F3 F5 F7 F12 alt+Left shift+Escape'.split(' '),
  ...[...'rpsguohjdfntw'].map(key => `ctrl+${key}`),
  ...[...'cijntw', 'Delete'].map(key => `ctrl+shift+${key}`),
];

const NOTIFICATIONS = ['/org/freedesktop/Notifications', 'org.freedesktop.Notifications'] as const;

/** Stands for the desktop's notification service. An installed one would be started as soon as the browser asks for it. */
async function showNotifications(busAddress = '') {
  const [path, name] = NOTIFICATIONS;
  const bus = createRequire(import.meta.url)('@homebridge/dbus-native').sessionBus({ busAddress });
  // An emitter throws when an `error` has no listener, so the end of the bus would otherwise fail
  // the run.
  bus.connection.on('error', () => {});
  const shown: unknown[][] = [];
  const Notify = (...args: unknown[]) => {
    shown.push(args);
    // The id of the notification, the same for each. The browser has to name it when a later
    // notification replaces this one.
    return 7;
  };
  // The signature has eight arguments in D-Bus notation, from the application's name to the
  // timeout, and one unsigned number as the answer.
  bus.exportInterface({ Notify }, path, { name, methods: { Notify: ['susssasa{sv}i', 'u'] } });
  // The name has to be ours before the client starts, since its browser may look for the service
  // early.
  await new Promise(resolve => bus.requestName(name, 0, resolve));
  return { bus, shown };
}

describe.skipIf(!canHaveScreen)('under a window manager', () => {
  let home: Home;
  let screen: Awaited<ReturnType<typeof startScreen>>;
  let notifications: Awaited<ReturnType<typeof showNotifications>>;
  let client: Client;
  let page: Page;
  let windowId: string;
  let windows: number;

  beforeAll(async () => {
    home = createHome();
    screen = await startScreen(home);
    notifications = await showNotifications(home.env.DBUS_SESSION_BUS_ADDRESS);
    const folder = join(home.folder, 'page');
    mkdirSync(folder);
    writeFileSync(join(folder, 'index.html'), PAGE);
    client = startClient(home, 'probe/probe-host.js', folder);
    page = await attach(home);
    // `--sync` waits until such a window is there, and the answer is its id, which the later
    // commands need.
    windowId = await screen.xdotool('search --sync --onlyvisible --class probe');
    await screen.xdotool(`windowactivate --sync ${windowId}`);
    // Counted with the probe's window already up, as the number to which the key tests compare.
    windows = await screen.countWindows();
  });

  afterAll(async () => {
    // Closed so, the client waits for its browser's end.
    if (page) await page.close();
    else client?.kill();
    // The screen stops after the client has ended, and the folder goes last, since both use it.
    // The question marks are for a start that failed halfway.
    await client?.ended;
    screen?.stop();
    home.remove();
  });

  async function click(selector: string, button = '1') {
    const { x, y } = (await page.locator(selector).boundingBox())!;
    // The mouse is placed relative to the window, but the box is measured within the page, so the
    // height of the window's own bar is added. With a bar of 30, an element at 8, 50 is clicked at
    // 28, 86.
    const top = await page.evaluate(() => outerHeight - innerHeight);
    await screen.xdotool(
      `mousemove --window ${windowId} ${Math.round(x + 20)} ${Math.round(y + top + 6)} click ${button}`,
    );
    // Of a frame's focus the browser hears a moment later, and until then the keys go elsewhere.
    const focused = page.locator(selector === '#text' ? 'body' : selector);
    await expect.poll(() => focused.evaluate(element => element === document.activeElement)).toBe(true);
  }

  /** A key that is heard has passed the browser, and so has everything before it. */
  async function pressLast(place: Page | Frame): Promise<string[]> {
    // End serves as a marker. Once it is the last entry, the list is emptied and returned without
    // it: `['F1', 'End']` gives `['F1']`. The keyboard focus must lie in `place`, or the marker
    // never comes.
    await screen.xdotool('key End');
    await expect.poll(() => place.evaluate(() => heard.at(-1))).toBe('End');
    return place.evaluate(() => heard.splice(0).slice(0, -1));
  }

  test.each(['#text', '#field', '#greedy', '[name=sandboxed]', '#inert'])(
    'the browser’s keys do nothing in %s',
    async selector => {
      await click(selector);
      await screen.xdotool(`key --delay 40 ${KEYS.join(' ')}`);
      // The inert frame can't hear the marker, so the focus goes back to the page first. The page
      // is then expected to have heard none of the chords.
      if (selector === '#inert') await click('#text');
      const keys = await pressLast(
        selector === '[name=sandboxed]' ? page.frame({ name: 'sandboxed' })! : page,
      );
      expect(keys).toHaveLength(selector === '#inert' ? 0 : KEYS.length);
      expect(keys).not.toContain('too late');
      // Compared as a whole: a reload that printed a second "loaded" would show here.
      expect(client.output()).toBe('loaded\n');
      // No chord may have opened a window or closed one, and the line below says the same of pages
      // handed to the desktop.
      await expect.poll(screen.countWindows).toBe(windows);
      expect(home.opened()).toEqual([]);
    },
  );

  test('editing, zoom and full screen stay', async () => {
    await click('#field');
    // Types "hi", selects and copies it, drops the selection with End and pastes behind it, which
    // gives "hihi".
    await screen.xdotool('key --delay 40 h i ctrl+a ctrl+c End ctrl+v');
    await expect.poll(() => page.inputValue('#field')).toBe('hihi');
    // Zoom changes the pixel ratio and full screen the width, so one string serves to notice both
    // and to see them undone.
    const measure = () => page.evaluate(() => `${devicePixelRatio} ${innerWidth}`);
    const before = await measure();
    for (const [there, back] of [
      ['ctrl+equal', 'ctrl+0'],
      ['F11', 'F11'],
    ]) {
      await screen.xdotool(`key ${there}`);
      await expect.poll(measure, { message: there }).not.toBe(before);
      await screen.xdotool(`key ${back}`);
      await expect.poll(measure).toBe(before);
    }
  });

  test('a right click gives a menu in a field and on a selection, and nowhere else', async () => {
    for (const [selector, place] of [
      ['[name=sandboxed]', page.frame({ name: 'sandboxed' })!],
      ['#text', page],
    ] as const) {
      await click(selector, '3');
      // The event did reach the page, and its default was prevented: no menu comes up. Until it
      // arrives the value is undefined, and the poll goes on.
      await expect.poll(() => place.evaluate(() => lastMenu?.defaultPrevented)).toBe(true);
    }
    for (const selector of ['#field', '#text']) {
      // The same paragraph gave no menu above. Now it holds a selection, which is all that
      // differs.
      if (selector === '#text') await page.locator(selector).selectText();
      const before = await screen.countWindows();
      await click(selector, '3');
      // A menu is a window of its own on the screen, so counting the windows tells whether it is
      // open.
      await expect.poll(screen.countWindows).toBeGreaterThan(before);
      await screen.xdotool('key Escape');
      await expect.poll(screen.countWindows).toBeLessThanOrEqual(before);
    }
  });

  test('a widget in which somebody works has the keys again after a look at another window', async () => {
    // Playwright makes every page believe that it has the focus.
    const session = await page.context().newCDPSession(page);
    // Otherwise `document.hasFocus()` would stay true while the other window is in front, and the
    // poll below would never see a change.
    await session.send('Emulation.setFocusEmulationEnabled', { enabled: false });
    await click('[name=sandboxed]');
    const widget = page.frame({ name: 'sandboxed' })!;
    expect(await pressLast(widget)).toEqual([]);
    const hasFocus = () => page.evaluate(() => document.hasFocus());
    // Ends only when its window is killed, so it is awaited later. The `catch` takes the error of
    // a process that was killed.
    const other = screen.run('xmessage', 'Another window').catch(() => {});
    await expect.poll(hasFocus).toBe(false);
    // A look takes a moment.
    await page.waitForTimeout(1000);
    await screen.xdotool('search --class xmessage windowkill');
    await other;
    await expect.poll(hasFocus).toBe(true);
    // Nothing was clicked since. That the marker is heard inside the widget shows that the focus
    // came back to the frame and not just to the window.
    expect(await pressLast(widget)).toEqual([]);
  });

  test('the window’s class leads to the entry with its name and icon', async () => {
    // The second of the two strings is the class. A desktop matches it to `StartupWMClass` in the
    // entry, so the two have to agree.
    expect(await screen.run('xprop', '-id', windowId, 'WM_CLASS')).toMatch(/, "probe"$/);
    const entry = readFileSync(join(home.folder, 'share/applications/probe.desktop'), 'utf8');
    expect(entry.split('\n')).toEqual(expect.arrayContaining(['Name=Probe', 'StartupWMClass=probe']));
  });

  test('a notification bears our name, and its click raises the window and reaches the page', async () => {
    const { bus, shown } = notifications;
    // Out of sight, so that the active window at the end proves that the click raised it.
    await screen.xdotool(`windowminimize --sync ${windowId}`);
    await page.evaluate(() => {
      // The array is used again, now for the bodies of the notifications that were clicked.
      heard.length = 0;
      for (const body of ['first', '<b> & more']) {
        // Both have the tag `s1`, so the second replaces the first. That is why the arguments
        // below have 0 at first and then the 7 that `Notify` gave.
        new Notification('Your agent needs you', { body, tag: 's1' }).onclick = () => heard.push(body);
      }
    });
    const icon = expect.stringMatching(/icon\.svg$/);
    // Of the eight arguments the hints and the timeout are left out. The body is expected with its
    // markup characters escaped.
    await expect
      .poll(() => shown.map(args => args.slice(0, 6)))
      .toEqual([
        ['Probe', 0, icon, 'Your agent needs you', 'first', ['default', 'Open']],
        ['Probe', 7, icon, 'Your agent needs you', '&lt;b&gt; &amp; more', ['default', 'Open']],
      ]);
    // The second answer may still be on its way.
    await new Promise(resolve => bus.getId(resolve));
    // Plays the desktop's part of a click on notification 7. Only the handler of the replacement
    // may run, so "first" must not be in the list.
    bus.sendSignal(...NOTIFICATIONS, 'ActionInvoked', 'us', [7, 'default']);
    await expect.poll(() => page.evaluate(() => heard)).toEqual(['<b> & more']);
    // The command fails when no window is active. That counts as an empty answer, and the poll
    // asks again.
    await expect.poll(() => screen.xdotool('getactivewindow').catch(() => '')).toBe(windowId);
  });
});
