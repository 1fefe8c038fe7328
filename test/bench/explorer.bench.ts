/** The explorer in the real window: a large folder, a long file, and its slide beside a long conversation. */
import type { Page } from 'playwright-core';
import { afterEach, test } from 'vitest';
import { longTranscript } from '../box/fixtures.ts';
import { specialFiles } from '../box/special-files.ts';
import { startPaired } from '../support/paired.ts';
import { judge, timeFrames } from './measure.ts';

/**
 * One frame at 60 a second, about 16.7 ms.
 */
const FRAME = 1000 / 60;
const OPENS_WITHIN_MS = 100;

let client: Awaited<ReturnType<typeof startPaired>>;

afterEach(() => client.stop());

/** Clicks a row of the tree, and times from the box's last answer until what `selector` finds is painted. */
const timeOpening = (page: Page, name: string, selector: string) =>
  page.evaluate(
    async ([name, selector]) => {
      // Each request that settles overwrites this, so the last answer before the paint is what
      // counts. If no request settled, it would stay 0 and the result would be the page's whole
      // age.
      let answered = 0;
      const { fetch } = window;
      // `finally` marks a failed request too, and hands the reply on unchanged. Only requests
      // begun after this line are seen.
      window.fetch = (...args) => fetch(...args).finally(() => (answered = performance.now()));
      document.querySelector<HTMLElement>(`[role=treeitem][title$="/${name}"]`)!.click();
      // The loop doesn't wait when the selector matches already, so what it looks for must not be
      // in the page before the click.
      while (!document.querySelector(selector!)) await new Promise(requestAnimationFrame);
      // The loop wakes in a frame callback, which runs before that frame is painted. A timeout is
      // a later task, so the painting is counted too.
      await new Promise(resolve => setTimeout(resolve));
      // Without this, each round would wrap the wrapper of the round before.
      window.fetch = fetch;
      return performance.now() - answered;
    },
    [name, selector],
  );

test('a folder of 2,000 entries and a file of 10,000 lines open at once', async () => {
  client = await startPaired(specialFiles);
  const { page } = client;
  await page.getByRole('treeitem', { name: 'Odd files' }).click();
  await page.getByRole('button', { name: 'Show file explorer' }).click();
  const row = (name: string) => page.getByRole('treeitem', { name, exact: true });
  const folder: number[] = [];
  const file: number[] = [];
  for (let round = 0; round < 7; round += 1) {
    await row('many').waitFor();
    await page.waitForTimeout(400);
    folder.push(await timeOpening(page, 'many', '[title$="/0001.txt"]'));
    await row('many').click();
    await row('src').click();
    await row('rates.ts').waitFor();
    file.push(await timeOpening(page, 'rates.ts', '.cm-line'));
    await row('empty.txt').click();
    // A new tree knows no folder.
    await page.getByRole('button', { name: 'Hide file tree' }).click();
    await page.getByRole('button', { name: 'Show file tree' }).click();
  }
  // Of seven times the fourth smallest is the median, and `judge` fails only from four times the
  // aim: 400 ms here.
  judge('folder of 2,000 entries, from the answer', OPENS_WITHIN_MS, folder);
  judge('file of 10,000 lines, from the answer', OPENS_WITHIN_MS, file);
});

test('the explorer slides beside 10,000 messages', async () => {
  client = await startPaired(longTranscript(10_000));
  const { page } = client;
  await page.getByRole('treeitem', { name: 'A long story' }).click();
  await page.locator('[data-message-id]').last().waitFor();
  await page.locator('[data-virtuoso-scroller]').focus();
  await page.keyboard.press('Home');
  await page.getByText('Load earlier messages').click();
  await page.getByText('Loading…').waitFor({ state: 'detached' });
  const frames: number[] = [];
  for (let round = 0; round < 20; round += 1) {
    await page.waitForTimeout(300);
    // The key is pressed before the timing starts, and each round then adds 12 frames, so 20
    // rounds give 240 times.
    await page.keyboard.press('Control+E');
    frames.push(...(await page.evaluate(timeFrames, 12)));
  }
  judge('frame while the explorer slides, 10,000 messages', FRAME, frames);
});
