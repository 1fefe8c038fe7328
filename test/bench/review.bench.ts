/** A review of 200 files with 500 lines each, in the real window. */
import { afterEach, test } from 'vitest';
import { workday } from '../box/fixtures.ts';
import { diffFile } from '../box/forge-state.ts';
import { startPaired } from '../support/paired.ts';
import { judge } from './measure.ts';

let client: Awaited<ReturnType<typeof startPaired>>;

afterEach(() => client.stop());

/** Runs in the page: from the next key until the frame after it is painted. */
const timeLetter = () => ({
  took: new Promise<number>(resolve => {
    const onKey = () => {
      const pressed = performance.now();
      const painted = new MessageChannel();
      painted.port1.onmessage = () => resolve(performance.now() - pressed);
      requestAnimationFrame(() => painted.port2.postMessage(null));
    };
    addEventListener('keydown', onKey, { once: true, capture: true });
  }),
});

test('a review of 100,000 lines is readable at once, and takes letters within a frame', async () => {
  client = await startPaired(workday);
  const { page, box } = client;
  const lines = Array.from({ length: 500 }, (_, i) => `${'+- '[i % 3]}const rate${i} = rates.get(${i});`);
  box.state.forge.pulls[0]!.files = Array.from({ length: 200 }, (_, i) => diffFile(`src/${i}.ts`, 1, lines));
  await page.keyboard.press('Control+k');
  await page.getByRole('button', { name: /^Inbox/ }).click();
  const line = page.locator('[role=group][data-kind]').first();
  const opening: number[] = [];
  for (let round = 0; round < 5; round += 1) {
    if (round > 0) await page.getByRole('button', { name: 'Back to inbox' }).click();
    // From the first byte of the box's answer until a line is painted.
    const timing = await page.evaluateHandle(() => {
      let answered = 0;
      const { fetch } = window;
      window.fetch = (...args) =>
        fetch(...args).finally(() => {
          if (/forge(:|%3A)diff/.test(`${args[0]}`)) answered = performance.now();
        });
      const painted = async () => {
        while (!document.querySelector('[role=group][data-kind]')) await new Promise(requestAnimationFrame);
        await new Promise(resolve => setTimeout(resolve));
        window.fetch = fetch;
        return performance.now() - answered;
      };
      return { took: painted() };
    });
    await page.getByRole('button', { name: 'Open review' }).click();
    opening.push(await timing.evaluate(({ took }) => took));
  }
  await line.press('Enter');
  // At a quick typist's pace: letters that come faster than frames would measure their own queue.
  const letters: number[] = [];
  for (let round = 0; round < 60; round += 1) {
    const timing = await page.evaluateHandle(timeLetter);
    await page.keyboard.press('a', { delay: 80 });
    letters.push(await timing.evaluate(({ took }) => took));
  }
  judge('a letter in a comment, from key to paint', 1000 / 60, letters);
  judge('a review of 200 × 500 lines readable', 500, opening);
});
