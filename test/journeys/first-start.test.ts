/** Somebody's first quarter of an hour: a new box, a first project, a first answer, and the next morning. */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startBox, type TestBox } from '../box/box.ts';
import { small } from '../box/fixtures.ts';
import { attach, type Client, createHome, startClient } from '../support/desktop.ts';

/**
 * Follows one home folder and one box from an unpaired window to a project with an answer in it.
 * The client is killed and started again between steps, while home and box stay, and so what a new
 * window shows must come from what was kept. The tests build on each other and have to run in this
 * order; the last one, about a missing or dying browser, makes a home of its own.
 */
const home = createHome();
let box: TestBox;
let client: Client;
let page: Page;

/**
 * Sets the shared client and page anew. Whoever calls it again has first killed the old client and
 * waited for its end, so that no two use the home at once.
 */
async function openWindow() {
  client = startClient(home, 'host/main.js');
  page = await attach(home);
}

beforeAll(async () => {
  box = await startBox({ fixture: small });
  await openWindow();
});

// The home goes last, when neither client nor box is running that might still write there. The
// question marks cover a start that failed halfway.
afterAll(async () => {
  client?.kill();
  await client?.ended;
  await box?.stop();
  home.remove();
});

const prompt = () => page.getByPlaceholder('Describe a task, or leave it empty and just start');

test('from the first window to the first prompt, by keyboard alone', async () => {
  // Runs before the page's own scripts at the next load and watches each change of the document. A
  // workspace that flashes up before the setup leaves its mark in the title, even if it is gone
  // before a locator could see it. Once the setup shows, the watch ends, and later text no longer
  // counts.
  await page.addInitScript(() => {
    const watcher = new MutationObserver(() => {
      const text = document.body?.textContent ?? '';
      if (text.includes('Connect your server')) watcher.disconnect();
      else if (text.includes('New workspace')) document.title = 'An empty workspace';
    });
    watcher.observe(document, { childList: true, subtree: true });
  });
  // An init script does nothing for a page already loaded, hence the reload.
  await page.reload({ waitUntil: 'commit' });
  await page.getByText('Connect your server').waitFor();
  expect(await page.title()).not.toBe('An empty workspace');
  await page.getByRole('button', { name: 'Install & pair' }).press('Enter');
  // Both conditions must hold for one element: the field is there and has the focus, so the
  // keyboard can go on without a click.
  await page.getByRole('textbox', { name: 'Host or IP' }).and(page.locator(':focus')).waitFor();

  await page.getByRole('button', { name: 'Enter a pairing code instead' }).press('Enter');
  await page.keyboard.type(box.url);
  await page.keyboard.press('Tab');
  await page.keyboard.press('Tab');
  await page.keyboard.type('000000');
  await page.keyboard.press('Enter');
  await page.getByText("That code didn't work. Check it and try again.").waitFor();
  // Nothing is cleared or clicked first. This works only if the field still has the focus and the
  // refused code does not stay in front of the new one.
  await page.keyboard.type(box.pairingCode);
  await page.keyboard.press('Enter');
  await page.getByText('Your server is ready').waitFor();
  await page.keyboard.press('Enter');
  await page.getByRole('button', { name: 'Start using Brelo', disabled: false }).press('Enter');

  // The list that comes then has its buttons in another place.
  await page.getByText('Found 3 repositories').waitFor();
  const scratch = page.getByRole('button', { name: 'Start from scratch' });
  await scratch.focus();
  await page.keyboard.press('Enter');
  await prompt().waitFor();
  await page.keyboard.type('Build a small service');
  expect(await prompt().inputValue()).toBe('Build a small service');
});

test('the first prompt is there again when the window was closed over it, and gets its answer', async () => {
  await page.close();
  client.kill();
  await client.ended;
  await openWindow();
  // The same home brings the draft back into a new window, some time after the page is attached.
  await expect.poll(() => prompt().inputValue()).toBe('Build a small service');
  box.script([{ think: 'One file is enough.' }, { say: 'It says **hello** on port 8080.' }]);
  // Typing goes in at the caret. From the end, " that says hello." completes the sentence that is
  // looked for below.
  await prompt().press('End');
  await page.keyboard.type(' that says hello.');
  await page.keyboard.press('Enter');

  await page.getByText('It says hello on port 8080.').waitFor();
  // One message on the screen and one prompt at the box: neither the restart nor the restored
  // draft sent it twice.
  expect(await page.getByText('Build a small service that says hello.').count()).toBe(1);
  expect(box.calls.filter(({ channel }) => channel === 'opencode:prompt')).toHaveLength(1);
});

test('the next start shows the session before the box has answered, and then what has changed', async () => {
  // The last state is kept a moment after the last change.
  await page.waitForFunction(() => localStorage.getItem('brelo:sync:snapshot')?.includes('"projects":[{'));
  client.kill();
  await client.ended;
  // Renamed while no client is running, so the box knows the new name and the kept state still
  // says "default".
  box.state.projects[0]!.windows[0]!.name = 'Say hello';
  box.core.projectsChanged();
  // Must come before the window opens, or the box could answer first. While the call is held,
  // "default" can only come from the kept state; after end the new name takes its place.
  const calls = box.hold('sync:snapshot');
  await openWindow();
  await page.getByRole('treeitem', { name: 'default' }).waitFor();
  await calls.arrived();
  calls.end();
  await page.getByRole('treeitem', { name: 'Say hello' }).waitFor();
  await page.getByText('It says hello on port 8080.').waitFor();
});

test('a pairing that is locked in the keyring is no first start', async () => {
  client.kill();
  await client.ended;
  // Changed between two clients, so that the new one finds it at its start. The replace swaps the
  // first match alone, and the untouched text is kept to be written back below.
  const path = join(home.folder, 'brelo-dev', 'config.json');
  const config = readFileSync(path, 'utf8');
  writeFileSync(path, config.replace('"file:', '"os:'));
  await openWindow();
  await page.getByText('Your pairing is locked in your keyring').waitFor();
  const again = page.getByRole('button', { name: 'Try again' });
  await again.click();
  await page.getByText('The keyring is still locked.').waitFor();
  // Stands for a keyring that has been unlocked.
  writeFileSync(path, config);
  await again.click();
  await page.getByRole('treeitem', { name: 'Say hello' }).waitFor();
});

test.runIf(process.platform === 'linux').each([
  ['there is no browser', '', 'Brelo needs Chrome, Chromium or Edge'],
  ['the browser dies', '/bin/false', 'The browser ended with code 1'],
])('a click in the menu tells why no window comes: %s', async (_reason, browser, words) => {
  const bare = createHome();
  try {
    // writeFileSync makes no folders, so this one has to come with the new home.
    const programs = join(bare.folder, 'programs');
    writeFileSync(join(programs, 'zenity'), '#!/bin/sh\necho "$@" > "$HOME/told"\n', { mode: 0o755 });
    Object.assign(bare.env, { PATH: programs, BRELO_BROWSER: browser, BRELO_HEADLESS: '' });
    // The message is read after the client has ended, when it must have been written.
    expect(await startClient(bare, 'host/main.js').ended).toBe(1);
    expect(readFileSync(join(bare.folder, 'told'), 'utf8')).toContain(words);
  } finally {
    bare.remove();
  }
});
