import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import type { Page } from 'playwright-core';
import { type Fixture, startBox, type TestBox } from '../box/box.ts';
import { attach, type Client, configFile, createHome, type Home, startClient } from './desktop.ts';

/** Where the session in front is written to. The others are there too, hidden. */
export const promptField = (page: Page) =>
  page.getByPlaceholder(/agent…|next task…/).filter({ visible: true });

function writePairing(home: Home, box: TestBox) {
  mkdirSync(dirname(configFile(home)));
  writeFileSync(configFile(home), JSON.stringify(box.pair()));
}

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
    // Written down beforehand: a claim needs a load of its own.
    writePairing(home, box);
    const page = await open();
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
