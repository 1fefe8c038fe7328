/** The terminal in the real window: a key's way out and back, a flood of output, and a full scrollback. */
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import type { Screen } from '../box/answers/terminals.ts';
import { startBox } from '../box/box.ts';
import { workday } from '../box/fixtures.ts';
import { startPaired } from '../support/paired.ts';
import { openTerminal } from '../support/terminal.ts';
import { judge, judgeBlocking, spreadOf } from './measure.ts';
import { LONG_REPLY } from './reading.ts';
import { startUnwatched } from './unwatched.ts';

const FRAME = 1000 / 60;
const BLOCKED_MS = 100;
const STOPS_WITHIN_MS = 1000;
/** Of what the page held after half a minute of output, when its scrollback is full. */
const MAY_GROW = 1.15;

let client: Awaited<ReturnType<typeof startPaired>>;
let screen: Screen;

beforeAll(async () => {
  client = await startPaired(workday);
  // Has to be set before the terminal is opened below. What the page writes to this shell is
  // printed straight back, which gives each key its echo, and `screen` lets a test print on its
  // own.
  client.box.terminals.launchers.set('shell', its => {
    screen = its;
    return { write: its.print };
  });
  await client.page.getByRole('treeitem', { name: 'Rotate database keys' }).click();
  await openTerminal(client.page);
  await client.box.waitForCall('pty:resize');
});

// If the start failed, `client` is still undefined, and the failure should not be hidden by a
// second one.
afterAll(() => client?.stop());

/** Times each key until its call leaves, and its echo until the widget has drawn it, less the wait for a frame. */
function timeKeys() {
  const times: number[] = [];
  let pressed = 0;
  let outward = 0;
  // Listening in the capture phase hears the key before the widget's own handler can act on it or
  // stop it.
  addEventListener('keydown', ({ timeStamp }) => (pressed = timeStamp), true);
  const { fetch } = window;
  // Takes the time from the latest key to the latest call, so the keys must come far enough apart
  // for each echo to arrive before the next press.
  window.fetch = (...args) => {
    outward = performance.now() - pressed;
    return fetch(...args);
  };
  api.onPtyEvent(() => {
    const heard = performance.now();
    // The widget has parsed by then, and asked for its frame.
    setTimeout(() => {
      const parsed = performance.now() - heard;
      // With 3 ms to the call, 4 ms of parsing and 5 ms from the frame's start to this callback,
      // the key counts 12 ms. The widget asked for its frame first, so its drawing is within those
      // 5 ms.
      requestAnimationFrame(start => times.push(outward + parsed + performance.now() - start));
    });
  });
  // A later `evaluate` can reach the array only as a global of the page.
  Object.assign(globalThis, { times });
}

declare const times: number[];
declare const api: { onPtyEvent(callback: () => void): void };

test('a key’s way to its call and its echo’s way to the screen fit into one frame', async () => {
  const { page } = client;
  await page.evaluate(timeKeys);
  await page.keyboard.type('git commit --amend --no-edit; '.repeat(5), { delay: 60 });
  const spent = await page.evaluate(() => times);
  // The text has 150 keys, so this fails when a third of the echoes or more were not timed.
  expect(spent.length).toBeGreaterThan(100);
  judge('key to call, and echo to screen', FRAME, spent);
});

test('neither 10 MB of output nor coming back to them blocks the page', async () => {
  const { page, box } = client;
  await judgeBlocking('10 MB of output', BLOCKED_MS, page, async () => {
    const line = `\x1b[32mok\x1b[0m ${'a line of a long build log, '.repeat(3)}......\r\n`;
    // A line has 104 characters, so each print sends 62,400 of them, and the loop makes 161 prints
    // to pass ten million.
    for (let sent = 0; sent < 10_000_000; sent += line.length * 600) screen.print(line.repeat(600));
    // The widget answers this question once it has read all that came before.
    screen.print('\x1b[5n');
    // The widget's answer leaves the page like typed input, and so shows up among the calls to the
    // box.
    await expect
      .poll(() => box.calls.some(({ args }) => args[1] === '\x1b[0n'), { timeout: 60_000 })
      .toBe(true);
  });

  // The terminal has to be left first, so that opening it again has a full scrollback to bring
  // back.
  await page.getByRole('button', { name: 'Chat', exact: true }).click();
  await judgeBlocking('back to a full scrollback', BLOCKED_MS, page, async () => {
    await openTerminal(page);
    await page.waitForTimeout(1000);
  });
});

/** Runs in the page: how long after each other its frames begin. */
async function frameTimes(seconds: number) {
  const times: number[] = [];
  const end = performance.now() + 1000 * seconds;
  // The first entry runs from the call to the next frame, and each later one from frame to frame.
  // Like `stopProgram`, this is sent as source text and may use nothing from the module.
  for (let last = performance.now(); last < end; ) {
    const next = await new Promise<number>(requestAnimationFrame);
    times.push(next - last);
    last = next;
  }
  return times;
}

/** Runs in the page, with its terminal in front: from Ctrl+C until the prompt stands there. */
async function stopProgram() {
  const press = { key: 'c', code: 'KeyC', keyCode: 67, ctrlKey: true, bubbles: true };
  document.querySelector('.xterm textarea')!.dispatchEvent(new KeyboardEvent('keydown', press));
  const pressed = performance.now();
  // The rows below the prompt are blank, so the last one with any text is where the prompt would
  // stand.
  const lastLine = () =>
    [...document.querySelectorAll('.xterm-rows > div')].findLast(row => row.textContent?.trim())?.textContent;
  // Looks every 10 ms, so the result may be late by about that much.
  while (!lastLine()?.trim().endsWith('$')) await new Promise(resolve => setTimeout(resolve, 10));
  return performance.now() - pressed;
}

// Playwright would be told of all that output, and hold up the page.
test.runIf(process.platform === 'linux')(
  'a minute of output without end costs a streaming chat no frames, and ends at once',
  { timeout: 300_000 },
  async () => {
    const box = await startBox({ fixture: workday, pace: 1 });
    const page = await startUnwatched(box);
    onTestFinished(async () => void (await Promise.all([page.stop(), box.stop()])));
    // While no visible element has the words, `find` gives undefined and `.click()` throws, which
    // makes `until` try again. So this also waits for the element to appear.
    const click = (selector: string, words: string) =>
      page.until(
        `[...document.querySelectorAll('${selector}')].find(each => each.checkVisibility() && (each.ariaLabel ?? each.textContent).includes('${words}')).click()`,
      );
    const heldMb = async () => {
      // Without collecting first, the figure would include garbage and depend on when the browser
      // last cleaned up.
      await page.send('HeapProfiler.collectGarbage');
      const { usedSize, embedderHeapUsedSize } = await page.send('Runtime.getHeapUsage');
      return (usedSize + embedderHeapUsedSize) / 2 ** 20;
    };
    const frames = async (seconds: number) =>
      (await page.evaluate(`(${frameTimes})(${seconds})`)) as number[];

    await click('[role=treeitem]', 'Newsletter for March');
    const letter = [...box.state.sessions.values()].find(({ title }) => title === 'Newsletter for March')!;
    box.agents.ask(letter, 'Tell me more.', Array.from({ length: 4 }, () => LONG_REPLY).flat());
    await page.until('if (!document.body.textContent.includes("Where they differ,")) throw Error()');
    // Taken before the terminal is opened, as the figure to compare with. It is only printed, not
    // judged.
    const floor = await frames(10);

    await click('[role=treeitem]', 'Rotate database keys');
    await click('button', 'Session actions');
    await click('[role=menuitem]', 'Terminal');
    await page.until('if (!document.querySelector(".xterm-rows").textContent.includes("$")) throw Error()');
    await page.evaluate('document.querySelector(".xterm textarea").focus()');
    await page.send('Input.insertText', { text: 'yes' });
    const enter = { key: 'Enter', code: 'Enter', windowsVirtualKeyCode: 13, text: '\r' };
    // Inserted text alone runs nothing, so the shell needs a real Enter to start the endless
    // output.
    await page.send('Input.dispatchKeyEvent', { type: 'keyDown', ...enter });
    await click('[role=treeitem]', 'Newsletter for March');
    const first = await frames(30);
    const before = await heldMb();
    // The memory is read between the two spans of 30 seconds, so the forced collection falls into
    // neither.
    const beside = [...first, ...(await frames(30))];
    const after = await heldMb();
    // Had the reply ended early, the frames would tell of a chat at rest.
    expect(letter.running).toBe(true);
    // `stopProgram` reads the drawn rows, so the terminal must be in front again.
    await click('[role=treeitem]', 'Rotate database keys');
    const stopped = (await page.evaluate(`(${stopProgram})()`)) as number;

    console.log(`from frame to frame of a streaming chat: ${spreadOf(floor)}`);
    console.log(`the page holds ${before.toFixed(0)} MB after 30 s of it, ${after.toFixed(0)} MB after 60 s`);
    console.log(`Ctrl+C to prompt: ${stopped.toFixed(0)} ms (may take ${STOPS_WITHIN_MS} ms)`);
    judge('the same beside `yes`', 1.5 * FRAME, beside);
    // A page that held 200 MB after the first half minute has to stay below 230 MB.
    expect(after).toBeLessThan(MAY_GROW * before);
    expect(stopped).toBeLessThan(STOPS_WITHIN_MS);
  },
);
