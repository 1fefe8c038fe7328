/** What a reader does before anything is measured. */
import type { Page } from 'playwright-core';
import { vi } from 'vitest';
import type { Step } from '../box/script.ts';
import { promptField, type startPaired } from '../support/paired.ts';

export type Paired = Awaited<ReturnType<typeof startPaired>>;

export const LINE = 'The ledger keeps every booking once, and what the invoices say is derived from it. ';
const PROSE = `**Where they differ,** the ledger is right. ${LINE.repeat(4)}\n\n`.repeat(120);

/** It lasts for more than half a minute. */
export const LONG_REPLY: Step[] = [{ say: PROSE, perSecond: 200 }];

export const rows = (page: Page) => page.locator('[data-message-id]').filter({ visible: true });
export const scroller = (page: Page) => page.locator('[data-virtuoso-scroller]').filter({ visible: true });

export async function show(page: Page, session: string) {
  await page.getByRole('treeitem', { name: session }).first().click();
  await page.getByTitle(`/ ${session}`).filter({ visible: true }).waitFor();
  await rows(page).first().waitFor();
}

export async function loadEarlier(page: Page) {
  // The composer takes the focus when its chat has come into sight, and with it the first key.
  await vi.waitFor(async () => {
    await scroller(page).press('Home');
    await page.getByRole('button', { name: 'Jump to latest' }).waitFor({ timeout: 500 });
  }, 20_000);
  await page.getByText('Load earlier messages').click();
  await page.getByText('Loading…').waitFor({ state: 'detached' });
}

/** Ends when the reply has begun. */
export async function ask({ page, box }: Paired, reply = LONG_REPLY) {
  box.script(reply);
  await promptField(page).fill('Tell me more.');
  await page.keyboard.press('Enter');
  await page
    .getByText(/^(Where they differ,|All is well\.)/)
    .filter({ visible: true })
    .first()
    .waitFor();
}
