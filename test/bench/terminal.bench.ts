/** The terminal in the real window: a key's way out and back, a flood of output, and a full scrollback. */
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { Screen } from '../box/answers/terminals.ts';
import { workday } from '../box/fixtures.ts';
import { startPaired } from '../support/paired.ts';
import { openTerminal } from '../support/terminal.ts';
import { judge, judgeBlocking } from './measure.ts';

const FRAME = 1000 / 60;
const BLOCKED_MS = 100;

let client: Awaited<ReturnType<typeof startPaired>>;
let screen: Screen;

beforeAll(async () => {
  client = await startPaired(workday);
  client.box.terminals.launchers.set('shell', its => {
    screen = its;
    return { write: its.print };
  });
  await client.page.getByRole('treeitem', { name: 'Rotate database keys' }).click();
  await openTerminal(client.page);
  await client.box.waitForCall('pty:resize');
});

afterAll(() => client?.stop());

/** Times each key until its call leaves, and its echo until the widget has drawn it, less the wait for a frame. */
function timeKeys() {
  const times: number[] = [];
  let pressed = 0;
  let outward = 0;
  addEventListener('keydown', ({ timeStamp }) => (pressed = timeStamp), true);
  const { fetch } = window;
  window.fetch = (...args) => {
    outward = performance.now() - pressed;
    return fetch(...args);
  };
  api.onPtyEvent(() => {
    const heard = performance.now();
    // The widget has parsed by then, and asked for its frame.
    setTimeout(() => {
      const parsed = performance.now() - heard;
      requestAnimationFrame(start => times.push(outward + parsed + performance.now() - start));
    });
  });
  Object.assign(globalThis, { times });
}

declare const times: number[];
declare const api: { onPtyEvent(callback: () => void): void };

test('a key’s way to its call and its echo’s way to the screen fit into one frame', async () => {
  const { page } = client;
  await page.evaluate(timeKeys);
  await page.keyboard.type('git commit --amend --no-edit; '.repeat(5), { delay: 60 });
  const spent = await page.evaluate(() => times);
  expect(spent.length).toBeGreaterThan(100);
  judge('key to call, and echo to screen', FRAME, spent);
});

test('neither 10 MB of output nor coming back to them blocks the page', async () => {
  const { page, box } = client;
  await judgeBlocking('10 MB of output', BLOCKED_MS, page, async () => {
    const line = `\x1b[32mok\x1b[0m ${'a line of a long build log, '.repeat(3)}......\r\n`;
    for (let sent = 0; sent < 10_000_000; sent += line.length * 600) screen.print(line.repeat(600));
    // The widget answers this question once it has read all that came before.
    screen.print('\x1b[5n');
    await expect
      .poll(() => box.calls.some(({ args }) => args[1] === '\x1b[0n'), { timeout: 60_000 })
      .toBe(true);
  });

  await page.getByRole('button', { name: 'Chat', exact: true }).click();
  await judgeBlocking('back to a full scrollback', BLOCKED_MS, page, async () => {
    await openTerminal(page);
    await page.waitForTimeout(1000);
  });
});
