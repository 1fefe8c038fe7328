/** The large screens, from the click that opens each for the first time until its content stands. */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { workday } from '../box/fixtures.ts';
import { startPaired } from '../support/paired.ts';
import { cpuOf } from './measure.ts';

/** Their code is there by then. */
const IDLE_MS = 5000;
const MAY_TAKE = 2;

let client: Awaited<ReturnType<typeof startPaired>>;

beforeAll(async () => {
  client = await startPaired(workday);
  await client.page.waitForTimeout(IDLE_MS);
});
afterAll(() => client.stop());

/** Runs in the page: clicks at the beginning of a frame, and counts from that one on. */
async function framesUntil([button, content]: readonly [string, string]) {
  const inSight = (selector: string) =>
    [...document.querySelectorAll<HTMLElement>(selector)].filter(element => element.checkVisibility());
  const named = inSight('button').find(({ ariaLabel, textContent }) =>
    (ariaLabel ?? textContent).trim().startsWith(button),
  )!;
  await new Promise(requestAnimationFrame);
  named.click();
  let frames = 0;
  do {
    await new Promise(requestAnimationFrame);
    frames += 1;
  } while (frames < 100 && inSight(content).length === 0);
  return frames;
}

test.each([
  ['the settings', [], 'Settings', '[role=tabpanel] button'],
  ["the CTO's dashboard", ['Open the CTO overview'], 'Dashboard', '[aria-label^="Open CTO settings"]'],
  ['a review', [/^Inbox/], 'Open review', '[aria-label^="Review of"] [tabindex="-1"]'],
])('%s', async (name, ways, button, content) => {
  const { page } = client;
  if (name === 'a review') await page.keyboard.press('Control+k');
  for (const way of ways) await page.getByRole('button', { name: way }).click();
  await page.getByRole('button', { name: button }).first().waitFor();
  await page.waitForTimeout(1000);
  let frames = 0;
  const cpu = await cpuOf(page, async () => {
    frames = await page.evaluate(framesUntil, [button, content] as const);
  });
  console.log(
    `first opening of ${name}: ${frames} frames (may take ${MAY_TAKE}), page's CPU ${cpu.toFixed(0)} ms`,
  );
  expect(frames, name).toBeLessThanOrEqual(MAY_TAKE);
  await page.keyboard.press('Escape');
});
