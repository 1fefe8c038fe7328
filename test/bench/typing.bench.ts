/** Typing while a reply streams: nothing may come between a key and its letter. */
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, onTestFinished, test, vi } from 'vitest';
import { flood, workday } from '../box/fixtures.ts';
import { edit } from '../box/script.ts';
import { promptField, startPaired } from '../support/paired.ts';
import { cpuOf, judge, spreadOf, timeFrames } from './measure.ts';
import { ask, LONG_REPLY, show } from './reading.ts';
import { startEmpty } from './unwatched.ts';

const FRAME = 1000 / 60;
const KEY_MS = 15;
const TEXT = 'Then add the new endpoint to the docs, and tell support about it. '.repeat(4);

/** Begins to time each key, from its press until the frame with its letter is painted. Runs in the page. */
function timeKeys() {
  const times: number[] = [];
  addEventListener('keydown', ({ timeStamp }) => {
    // A message posted from the frame's callback is handled as a task of its own after it, so the
    // time includes the painting. A reading in the callback itself would come before that.
    const painted = new MessageChannel();
    painted.port1.onmessage = () => times.push(performance.now() - timeStamp);
    requestAnimationFrame(() => painted.port2.postMessage(null));
  });
  Object.assign(globalThis, { times });
}

declare const times: number[];

/** While frames follow one another, a key has to wait for the next. */
const DRAWING = `(function draw(time) {
  document.body.firstChild.data = time;
  requestAnimationFrame(draw);
})()`;

test.each([
  ['an empty window', ''],
  ['an empty window that draws every frame', DRAWING],
])('the floor: a field in %s', async (where, script) => {
  const { session, evaluate, stop } = await startEmpty();
  onTestFinished(stop);
  await vi.waitUntil(() => evaluate('document.body?.textContent'), 30_000);
  // The field has to have the focus before the first key is sent, as the keys go to whatever has
  // it.
  await evaluate(`document.body.appendChild(document.createElement('textarea')).focus(); (${timeKeys})()`);
  await evaluate(script);
  for (const text of TEXT) {
    await session.send('Input.dispatchKeyEvent', { type: 'keyDown', text });
    // Keys come a little faster than frames of 16.7 ms, so they fall on changing points within a
    // frame.
    await sleep(KEY_MS);
    await session.send('Input.dispatchKeyEvent', { type: 'keyUp' });
  }
  // Shows that no key was lost, since a lost one would be missing from the times as well.
  expect(await evaluate('document.activeElement.value')).toBe(TEXT);
  console.log(`key to letter in ${where}: ${spreadOf((await evaluate('times')) as number[])}`);
});

test.each([
  ['a reply', LONG_REPLY],
  ['one endless paragraph', flood(60)],
])('a letter is drawn with the next frame while %s streams', async (what, reply) => {
  const client = await startPaired(workday, 1);
  onTestFinished(client.stop);
  const { page } = client;
  await show(page, 'Newsletter for March');
  await page.evaluate(timeKeys);
  const typeAfter = async (start: string) => {
    await promptField(page).fill(start);
    // Empties the array in place, because the key listener goes on pushing to that same array. A
    // new one would stay empty.
    await page.evaluate(() => times.splice(0));
    await page.keyboard.type(TEXT, { delay: KEY_MS });
    return page.evaluate(() => times);
  };

  // Has to come before the reply is asked for, as it stands for typing while nothing streams.
  const floor = await typeAfter('');
  await ask(client, reply);
  const [plain, command] = [await typeAfter(''), await typeAfter('/help ')];
  // The turn must still be running after both passes, or part of the keys would have been typed
  // beside a finished reply.
  expect(await page.getByRole('button', { name: 'Stop the running turn' }).isVisible()).toBe(true);
  console.log(`key to letter while nothing streams: ${spreadOf(floor)}`);
  judge(`key to letter while ${what} streams (aim: 95 of 100 within a frame)`, FRAME, plain);
  judge('the same after a command', FRAME, command);
});

test('an open diff of 5,000 lines, every second one changed, is there at once and costs no key anything', async () => {
  const client = await startPaired(workday, 1);
  onTestFinished(client.stop);
  const { page, box } = client;
  await show(page, 'Newsletter for March');
  const typing = () => cpuOf(page, () => promptField(page).pressSequentially(TEXT.slice(0, 100)));
  // A first pass whose result is dropped, so that one-time work does not raise the floor.
  await typing();
  const floor = await typing();

  const lines = Array.from({ length: 5000 }, (_, at) => `${at % 2 ? '+' : ' '}const value${at} = ${at};`);
  box.script([edit('src/values.ts', `@@ -1,2500 +1,5000 @@\n${lines.join('\n')}\n`), { say: 'Edited.' }]);
  await promptField(page).fill('Change them');
  await page.keyboard.press('Enter');
  await page.getByText('Edited.', { exact: true }).waitFor();
  const open = page.getByRole('button', { name: /values\.ts/ }).last();
  // The button may not be there yet, in which case the tool calls have to be unfolded first.
  if ((await open.count()) === 0) await page.getByTitle('Show tool calls').last().click();
  const opening = await cpuOf(page, async () => {
    // Clicks from within the page, so that Playwright's own checks before a click are not counted
    // as the page's work.
    await open.evaluate((button: HTMLElement) => button.click());
    await page.evaluate(timeFrames, 10);
  });
  await page.getByText('const value21 = 21;').waitFor();
  console.log(`opening the diff, page's CPU: ${opening.toFixed(0)} ms (aim: 200 ms)`);
  const below = await typing();
  console.log(
    `a key below it, page's CPU: ${(below / 100).toFixed(1)} ms; without it: ${(floor / 100).toFixed(1)} ms`,
  );
  // Drawn whole it takes six times the aim.
  expect(opening).toBeLessThan(4 * 200);
  expect(below).toBeLessThan(1.5 * floor);
});
