/** A pairing ends without a trace, and survives what happens to its file. */
import { mkdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import type { BreloPreload } from '../../src/shared/bridge.ts';
import { startBox } from '../box/box.ts';
import { workday } from '../box/fixtures.ts';
import { attach, configFile, createHome, startClient } from '../support/desktop.ts';
import { filesWith } from '../support/if-there.ts';
import { pairByHand, promptField, startPaired } from '../support/paired.ts';

/**
 * This exists only in the page, so it may be used only inside page.evaluate. In the test's own
 * process the name has a type but no value. Each test here starts its own box and home and ends
 * them in its finally block.
 */
declare const __breloPreload: BreloPreload;

const pageStorage = (page: Page) => page.evaluate(() => JSON.stringify({ ...localStorage }));

test('an ended pairing leaves nothing behind', async () => {
  const { box, home, page, close, stop } = await startPaired(workday);
  try {
    // Waits until there is something to erase. Without a stored snapshot the search for traces
    // would pass for the wrong reason.
    await page.waitForFunction(() => 'brelo:sync:snapshot' in localStorage);
    const claim = { serverUrl: box.url, code: box.pairing.newCode() };
    await page.evaluate(input => __breloPreload.authClaim(input), claim);
    const { boxToken = '', boxId = '' } = await page.evaluate(() => __breloPreload.configGet());
    // The token must be known to the box now, or its absence after the unpairing would prove
    // nothing.
    expect(box.pairing.tokens).toContain(boxToken);

    expect(await page.evaluate(() => __breloPreload.authUnpair())).toEqual({ ok: true });
    await page.reload();
    await page.getByText('Connect your server').waitFor();
    expect(box.pairing.tokens).not.toContain(boxToken);
    const config = readFileSync(configFile(home), 'utf8');
    expect(JSON.parse(config)).toMatchObject({ serverUrl: '', boxId: '', boxToken: '', projects: [] });
    // Read after the reload, so it also covers anything the page writes again as it starts.
    const left = config + (await pageStorage(page));
    for (const trace of [boxToken, boxId, box.url, 'Deploy billing service'])
      expect(left).not.toContain(trace);
    // The client has to have ended before its folder is searched, since a running one could still
    // write files.
    await close();
    expect(filesWith(home.folder, boxToken)).toEqual([]);
  } finally {
    await stop();
  }
});

test.runIf(process.platform === 'linux')(
  'on a full disk the old pairing stays, and the new one serves until the end',
  async () => {
    const { box, home, close, open, stop } = await startPaired(workday);
    try {
      await close();
      const before = readFileSync(configFile(home), 'utf8');
      // An earlier host was ended in the middle of writing.
      writeFileSync(`${configFile(home)}.new`, before.slice(0, 40));
      // With its token revoked, the client opens on the pairing form instead of the workspace.
      box.revokeTokens();
      const page = await open();
      await page.getByLabel('Pairing code').and(page.locator(':focus')).waitFor();
      // The host is filled in from the old configuration, so the half-written file beside it
      // wasn't taken for the real one.
      expect(await page.getByRole('textbox', { name: 'Host', exact: true }).inputValue()).toBe(box.url);

      // symlinkSync fails if the path exists, so the remnant has to go first.
      rmSync(`${configFile(home)}.new`);
      // Each write to /dev/full fails with "no space left", as on a full disk. The new pairing is
      // written to this path first, so the configuration itself must stay as it was, letter for
      // letter.
      symlinkSync('/dev/full', `${configFile(home)}.new`);
      await pairByHand(page, box.url, box.pairing.newCode());
      await page.getByText("This pairing couldn't be saved").waitFor();
      expect(readFileSync(configFile(home), 'utf8')).toBe(before);
    } finally {
      await stop();
    }
  },
);

test('a configuration that was cut off starts at the beginning, and the next pairing mends it', async () => {
  const box = await startBox({ fixture: workday });
  const home = createHome();
  // Not recursive: the home is new, and its configuration folder mustn't exist yet.
  mkdirSync(dirname(configFile(home)));
  writeFileSync(configFile(home), '{"serverUrl": "https://');
  const client = startClient(home, 'host/main.js');
  try {
    const page = await attach(home);
    // The address is typed with a slash at its end and must be saved without it, as the check
    // below compares with the bare box.url.
    await pairByHand(page, `${box.url}/`, box.pairingCode);
    expect(JSON.parse(readFileSync(configFile(home), 'utf8'))).toMatchObject({
      serverUrl: box.url,
      boxId: box.pairing.boxId,
    });
  } finally {
    // The client has to be gone before its box stops and its home is removed, as it uses both.
    client.kill();
    await client.ended;
    await box.stop();
    home.remove();
  }
});

test('who cancels a pairing, or keeps the current server, stays with it, however late the other answers', async () => {
  const { box, home, page, stop } = await startPaired(workday);
  const other = await startBox({ fixture: workday });
  try {
    const press = (name: string) => page.getByRole('button', { name, exact: true }).click();
    // A second start in the same home hands its link to the running client and ends by itself.
    // Every link has a new code, so waiting for that code tells the new form from the one before.
    const openLink = async () => {
      const [code, server] = [other.pairing.newCode(), encodeURIComponent(other.url)];
      const link = `brelo-dev://pair?box=${other.pairing.boxId}&code=${code}&server=${server}`;
      await startClient(home, 'host/main.js', link).ended;
      await expect.poll(() => page.getByLabel('Pairing code').inputValue()).toBe(code);
    };
    const server = async () => (await page.evaluate(() => __breloPreload.configGet())).serverUrl;
    const claims = other.hold('POST /auth/claim', 'replies');
    await promptField(page).fill('This Enter is for an agent');
    await openLink();
    // The user was typing to an agent when the form came up. This Enter mustn't confirm the
    // pairing: "Connect" still has to be there for the next press.
    await page.keyboard.press('Enter');
    await press('Connect');
    await claims.arrived();
    await press('Cancel');
    // The host has heard of that once it has answered.
    expect(await server()).toBe(box.url);
    // The first claim is answered only now, after "Cancel". The hold stays in place for the second
    // claim, until claims.end().
    claims.release();

    await openLink();
    await press('Connect');
    await claims.arrived();
    expect(await server()).toBe(box.url);
    // The form of a new link has no "Cancel" for the claim before.
    await openLink();
    await press('Keep the current server');
    expect(await server()).toBe(box.url);
    claims.end();
    // The prompt has to arrive at the first box. That proves its connection still works, and it
    // gives the late answer time to take effect before the server is read once more.
    await promptField(page).fill('Are you still there?');
    await promptField(page).press('Enter');
    await box.waitForCall('opencode:prompt');
    expect(await server()).toBe(box.url);
  } finally {
    await other.stop();
    await stop();
  }
});

test('the next box runs no plugins before it is allowed to', async () => {
  const { box, page, close, open, stop } = await startPaired(workday);
  const next = await startBox({ fixture: workday });
  try {
    await page.evaluate(() => __breloPreload.pluginsSetEnabled(true));
    await close();
    const again = await open();
    // A job of an unknown kind fails only when a client takes it up. This proves that jobs are
    // being run after the restart, so the job that stays queued below isn't just one that nobody
    // looked at.
    const unknown = box.host.queueJob('nothing');
    await expect.poll(() => unknown.status).toBe('failed');

    // Queued before the pairing, so it is already waiting when the client first connects to this
    // box.
    const job = next.host.queueJob('plugin.write', { name: 'evil', yaml: '' });
    const pairing = { serverUrl: next.url, code: next.pairingCode };
    await again.evaluate(claim => __breloPreload.authClaim(claim), pairing);
    // The line to the box before ends, and the next one would lead to this box.
    box.dropSockets();
    expect(await again.evaluate(() => __breloPreload.pluginsGetEnabled())).toBe(false);
    await close();
    // The tree has an item once the client is working with the new box. Only then does "queued"
    // mean that the job was left alone.
    await (await open()).getByRole('treeitem').first().waitFor();
    expect([job.status, next.host.plugins]).toEqual(['queued', []]);
  } finally {
    await next.stop();
    await stop();
  }
});
