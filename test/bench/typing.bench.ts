/** Typing while a reply streams: nothing may come between a key and its letter. */
import { expect, test } from 'vitest';
import { flood, workday } from '../box/fixtures.ts';
import { promptField, startPaired } from '../support/paired.ts';
import { judge } from './measure.ts';

const FRAME = 1000 / 60;
const TEXT = 'Then add the new endpoint to the docs, and tell support about it. '.repeat(4);

/** Begins to time each key, from its press until the frame with its letter is painted. Runs in the page. */
function timeKeys() {
  const times: number[] = [];
  const pressed: number[] = [];
  const painted = new MessageChannel();
  painted.port1.onmessage = () => {
    times.push(...pressed.splice(0).map(press => performance.now() - press));
  };
  addEventListener('keydown', ({ timeStamp }) => {
    pressed.push(timeStamp);
    requestAnimationFrame(() => painted.port2.postMessage(null));
  });
  Object.assign(globalThis, { times });
}

declare const times: number[];

test('a letter is drawn with the next frame while a reply streams', async () => {
  const { box, page, stop } = await startPaired(workday, 1);
  try {
    await page.getByRole('treeitem', { name: 'Newsletter for March' }).click();
    const field = promptField(page);
    box.script(flood(60));
    await field.fill('Report, please');
    await page.keyboard.press('Enter');
    await page.getByText('All is well. All is well.').first().waitFor();

    await page.evaluate(timeKeys);
    for (const [name, start] of Object.entries({ 'plain text': '', 'a command': '/help ' })) {
      await field.fill(start);
      await page.evaluate(() => times.splice(0));
      await page.keyboard.type(TEXT, { delay: 15 });
      judge(`key press to drawn letter, ${name}, reply streaming`, FRAME, await page.evaluate(() => times));
    }
    expect(await page.getByRole('button', { name: 'Stop the running turn' }).isVisible()).toBe(true);
  } finally {
    await stop();
  }
});
