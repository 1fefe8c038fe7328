/** A box that the browser can reach is one that the client can pair with, write to and download from: each once. */
import { readFileSync } from 'node:fs';
import type { Page } from 'playwright-core';
import { describe, expect, onTestFinished, test } from 'vitest';
import { findOnPath } from '../../src/desktop/chromium/find-browser.mjs';
import type { WindowApi } from '../../src/shared/api.ts';
import type { BreloPreload } from '../../src/shared/bridge.ts';
import { startBox, type TestBox } from '../box/box.ts';
import { workday } from '../box/fixtures.ts';
import { attach, createHome, startClient } from '../support/desktop.ts';
import { pairByHand, promptField, startPaired } from '../support/paired.ts';
import { startTlsProxy } from '../support/tls-proxy.ts';

declare const __breloPreload: BreloPreload;
/**
 * Both constants are globals of the page and have no value in the test's own process. The loose
 * arguments let arrivals call a member by its name with a mere 'x'.
 */
declare const api: Record<keyof WindowApi, (...args: unknown[]) => Promise<unknown>>;

/** How often a request reaches a box that cuts the line instead of answering. */
async function arrivals(
  box: TestBox,
  page: Page,
  member: keyof WindowApi,
  asked: Parameters<TestBox['fail']>[0],
) {
  box.fail(asked, 'network');
  // The function runs in the page and can't see the variables around it, so member is passed in.
  // The clip is built there too, because a Blob can't be handed over from the test.
  await page.evaluate(async member => {
    // Only on a kept connection does a browser try again.
    await Promise.all([api.configGet(), api.apiVersion()]);
    const clip = { sessionId: 's', buffer: new Blob(['clip']), peaks: new Uint8Array() };
    // The call is bound to fail, so its error is dropped. Awaiting it still matters: the count is
    // taken after the page has given up.
    await api[member](member === 'voiceUploadNote' ? clip : 'x').catch(() => {});
  }, member);
  // The page asks for the CTO's works by itself.
  const own = box.calls.filter(({ args }) => !/work_(list|inspect)/.test(JSON.stringify(args)));
  // This counts over the box's whole record, so a channel can be asked about only once for each
  // box. That is why every row of the table below has its own.
  return own.filter(({ channel }) => channel === asked).length;
}

test('what writes reaches the box once, though its connection breaks', async () => {
  const { box, page, stop } = await startPaired(workday);
  onTestFinished(stop);
  for (const [member, asked] of [
    ['serverCliUpdate', 'server:cli-update'],
    ['ptySpawn', 'pty:spawn'],
    ['routinesDelete', 'routines:delete'],
    ['ctoWorkRun', 'POST /api/cto'],
    ['upgradeRollback', 'POST /api/upgrade/rollback'],
    ['voiceUploadNote', 'POST /api/voice'],
  ] as const) {
    // 0 would mean that the write was never sent, and 2 that it was repeated after the break. A
    // soft expectation lets the other rows run when one fails.
    expect.soft(await arrivals(box, page, member, asked), asked).toBe(1);
  }
});

describe.skipIf(!findOnPath('openssl'))('behind a proxy with an authority of its own', () => {
  type Proxy = Awaited<ReturnType<typeof startTlsProxy>>;

  // machine is a function because the proxy's address and authority are known only once it has
  // started. Of what it returns, flags go to the browser and the rest into the environment, where
  // they win over the defaults set here.
  async function start(machine: (proxy: Proxy) => { flags?: string; [name: string]: string | undefined }) {
    const box = await startBox({ fixture: workday });
    const home = createHome();
    const proxy = await startTlsProxy(home.folder, box.url);
    const { flags = '', ...env } = machine(proxy);
    Object.assign(home.env, { no_proxy: '', NO_PROXY: '', XDG_CURRENT_DESKTOP: '' }, env);
    // Added to the flags that the home already has, which the client needs as well.
    home.env.BRELO_BROWSER_FLAGS += ` ${flags}`;
    const client = startClient(home, 'host/main.js');
    // Registered before attach, so that a client whose page never comes up is ended too.
    onTestFinished(async () => {
      client.kill();
      await client.ended;
      await box.stop();
      proxy.stop();
      home.remove();
    });
    return { box, proxy, page: await attach(home) };
  }

  async function work({ box, proxy, page }: Awaited<ReturnType<typeof start>>) {
    // The client is given the proxy's address for the box, not box.url, which would lead past the
    // proxy.
    await pairByHand(page, proxy.boxUrl, box.pairingCode);
    await promptField(page).fill('Through the proxy');
    await page.keyboard.press('Enter');
    await box.waitForCall('opencode:prompt', ({ text }) => text === 'Through the proxy');

    // 14 letters 100,000 times over make 1.4 million, too much to arrive in one small piece.
    const report = 'a long report '.repeat(100_000);
    box.state.files.set('/report.txt', report);
    const saved = await page.evaluate(() => __breloPreload.downloadFileToDownloads('/report.txt', ''));
    // Compared with === so that a failure prints "false" and not the whole report.
    expect(readFileSync(saved, 'utf8') === report).toBe(true);
    // The page's socket, and the host's two streams.
    await expect.poll(() => box.listeners).toBe(3);
  }

  test('that the system knows of', async () => {
    const client = await start(({ url, authorityFile, browserTrust }) => ({
      https_proxy: url,
      SSL_CERT_FILE: authorityFile,
      flags: browserTrust,
    }));
    await work(client);
    expect(await arrivals(client.box, client.page, 'ptySpawn', 'pty:spawn')).toBe(1);
  });

  // The environment says nothing of the proxy here, only the browser's flags do. The same work,
  // download included, still has to get through.
  test('that only the browser knows of', async () => {
    await work(await start(({ url, browserTrust }) => ({ flags: `--proxy-server=${url} ${browserTrust}` })));
  });

  test('that nobody trusts, the box hears nothing', async () => {
    const { box, proxy, page } = await start(({ url }) => ({ https_proxy: url }));
    const claim = { serverUrl: proxy.boxUrl, code: box.pairingCode };
    expect(await page.evaluate(input => __breloPreload.authClaim(input), claim)).toMatchObject({
      kind: 'network',
    });
    // The claim carries a pairing code. An empty record shows that the connection was given up
    // before any request reached the box.
    expect(box.calls).toEqual([]);
  });
});
