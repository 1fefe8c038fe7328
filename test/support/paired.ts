import type { Page } from 'playwright-core';
import type { BreloPreload } from '../../src/shared/bridge.ts';
import { type Fixture, startBox } from '../box/box.ts';
import { attach, type Client, createHome, startClient } from './desktop.ts';

declare const __breloPreload: BreloPreload;

/** Where the session in front is written to. The others are there too, hidden. */
export const promptField = (page: Page) =>
  page.getByPlaceholder(/agent…|next task…/).filter({ visible: true });

/** The real client, paired with a box of its own and showing its sidebar. At a pace of 1 scripts take their time. */
export async function startPaired(fixture: Fixture, pace = 0, { flags = '', program = 'host/main.js' } = {}) {
  const box = await startBox({ fixture, pace });
  const home = createHome();
  if (flags) home.env.BRELO_BROWSER_FLAGS += ` ${flags}`;
  let client: Client;
  const open = (): Promise<Page> => {
    client = startClient(home, program);
    return attach(home);
  };
  const close = () => {
    client.kill();
    return client.ended;
  };
  const stop = async () => {
    await close();
    await box.stop();
    home.remove();
  };
  try {
    const page = await open();
    await page.waitForFunction(() => '__breloPreload' in globalThis);
    const claim = { serverUrl: box.url, code: box.pairingCode };
    await page.evaluate(input => __breloPreload.authClaim(input), claim);
    await page.reload();
    await page.getByRole('treeitem').first().waitFor();
    return { box, home, page, close, open, stop };
  } catch (error) {
    await stop();
    throw error;
  }
}

/** In a window that asks for a server, as its user does it. */
export async function pairByHand(page: Page, serverUrl: string, code: string) {
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  // With a pairing the setup opens at its second step, and with a refused one at the form.
  await button('Back')
    .or(button('Enter a pairing code instead'))
    .or(page.getByLabel('Pairing code'))
    .waitFor();
  if (await button('Back').isVisible()) await button('Back').click();
  if (!(await page.getByLabel('Pairing code').isVisible()))
    await button('Enter a pairing code instead').click();
  await page.getByRole('textbox', { name: 'Host', exact: true }).fill(serverUrl);
  await page.getByLabel('Pairing code').fill(code);
  await page.keyboard.press('Enter');
  await page.getByRole('button', { name: 'Next' }).click();
  await button('Start using Brelo').click();
  await page.getByRole('treeitem').first().waitFor();
}
