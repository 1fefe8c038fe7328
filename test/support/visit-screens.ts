/**
 * Visits each screen of a list: first from a sound box, where it must be accessible, then from one that gets single
 * values wrong, where it may lose a piece but never the window.
 *
 * NONSENSE_ROUNDS=40 shakes it longer; a failure names its round and what the box got wrong.
 */
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { Fixture, TestBox } from '../box/box.ts';
import { workday } from '../box/fixtures.ts';
import { talkNonsense } from '../box/nonsense.ts';
import { expectAccessible } from './axe.ts';
import { startPaired } from './paired.ts';

const ROUNDS = Number(process.env.NONSENSE_ROUNDS ?? 1);
/** What a spoilt answer has taken away never comes, so a visit waits no longer for it than this. */
const SHORT_PATIENCE_MS = 1500;
const PATIENCE_MS = 40_000;

/** The window that is walked through. */
export let page: Page;
export let box: TestBox;

export const shown = (text: string | RegExp) =>
  page.getByText(text).filter({ visible: true }).first().waitFor();
export const press = (name: string | RegExp) =>
  page.getByRole('button', { name }).filter({ visible: true }).first().click();
export const open = (name: string) => page.getByRole('treeitem', { name }).first().click();

export async function openSettings(name: string) {
  await page.keyboard.press('Control+,');
  await page.getByRole('tab', { name }).click();
}

/** A new run of the box, so that it tells everything again and not only what the page hasn't saved. */
async function startAnew() {
  box.restart();
  await page.evaluate(() => {
    for (const key of Object.keys(localStorage)) {
      if (/^brelo:(artifacts:open|explorer:|session:.*:mode$)/.test(key)) localStorage.removeItem(key);
    }
  });
  await page.reload();
  // However long a busy machine loads, the steps begin in a window that stands.
  await page.locator('main').first().waitFor({ timeout: PATIENCE_MS });
}

/** The steps of each begin in a window that has just loaded, and end when its screen stands. */
export function visitEach(
  screens: [name: string, ...steps: (() => Promise<unknown>)[]][],
  fixture: Fixture = workday,
) {
  let client: Awaited<ReturnType<typeof startPaired>>;

  beforeAll(async () => {
    client = await startPaired(fixture);
    ({ page, box } = client);
  });

  afterAll(() => client?.stop());

  test.each(screens)('%s', { timeout: 120_000 + ROUNDS * 15_000 }, async (name, ...steps) => {
    const visit = async () => {
      await startAnew();
      for (const step of steps) await step();
    };
    await visit();
    await expectAccessible(page);

    for (let round = 1; round <= ROUNDS; round++) {
      const nonsense = talkNonsense(box, `${name} ${round}`);
      page.setDefaultTimeout(SHORT_PATIENCE_MS);
      page.setDefaultNavigationTimeout(PATIENCE_MS);
      await visit().catch(() => {});
      page.setDefaultTimeout(PATIENCE_MS);
      nonsense.stop();
      const lost = page.getByText(/^Something went wrong( —|$)/);
      await page.locator('main').or(lost).first().waitFor();
      expect(await lost.allTextContents(), [`Round ${round}:`, ...nonsense.told].join('\n')).toEqual([]);
    }
  });
}
