/** What stays of a day's work. Playwright would keep what it hears of, which looks like a leak. */
import { expect, onTestFinished, test, vi } from 'vitest';
import { startBox } from '../box/box.ts';
import { longTranscript, workday } from '../box/fixtures.ts';
import { bash, read } from '../box/script.ts';
import { megabytes, startUnwatched } from './unwatched.ts';

/** Of what the page held after the first part. */
const MAY_GROW = 1.15;
/** After so many turns the box waits for the page. */
const BURST = 10;

/** Runs in the page. */
async function untilShown(text: string) {
  // Has no time limit of its own; it looks again every 50 ms until the text is there.
  while (!document.body.textContent.includes(text)) await new Promise(resolve => setTimeout(resolve, 50));
}

/** Runs in the page. */
async function lookAtSettings(times: number) {
  const pause = (ms: number) => new Promise(resolve => setTimeout(resolve, ms));
  const dialog = () => document.querySelector('[aria-modal="true"]');
  for (let at = 0; at < times; at++) {
    // Looked up anew in each round, since the button may have been drawn again.
    const opener = [...document.querySelectorAll('button')].find(each => /^Settings/.test(each.textContent))!;
    opener.focus();
    opener.click();
    while (!dialog()?.querySelector('[role="tab"]')) await pause(20);
    await pause(200);
    // Sent to the dialog itself, and bubbling, so that a listener on any element around it hears
    // the key as well.
    dialog()!.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }));
    // The next round would otherwise take the closing dialog for the one it opens.
    while (dialog()) await pause(20);
  }
}

test('a dialog that is closed leaves nothing', async () => {
  const box = await startBox({ fixture: workday });
  const client = await startUnwatched(box);
  onTestFinished(async () => void (await Promise.all([client.stop(), box.stop()])));
  const nodesAfter = async (times: number) => {
    // The function travels as its source text, so it can use nothing from this module but what is
    // passed as an argument.
    await client.evaluate(`(${lookAtSettings})(${times})`);
    // What nothing refers to any more is cleared first, so the nodes counted are those that
    // something still holds.
    await client.send('HeapProfiler.collectGarbage');
    return (await client.send('Memory.getDOMCounters')).nodes;
  };
  // The two run one after the other in the same page, so the second count follows 23 looks in all.
  // The first three let the dialog create what it keeps for good. From 1,000 nodes, fewer than
  // 1,150 may remain.
  const [few, many] = [await nodesAfter(3), await nodesAfter(20)];
  console.log(`the page has ${few} nodes after 3 looks at the settings, and ${many} after 20 more`);
  expect(many).toBeLessThan(MAY_GROW * few);
});

test.runIf(process.platform === 'linux')('memory over 3,000 turns', { timeout: 900_000 }, async () => {
  const box = await startBox({ fixture: longTranscript(1) });
  const client = await startUnwatched(box);
  onTestFinished(async () => void (await Promise.all([client.stop(), box.stop()])));
  await client.until('document.querySelector("[data-message-id]").id');
  const [session] = box.state.sessions.values();

  const heaps: number[] = [];
  for (let turn = 1; turn <= 3000; turn += 1) {
    box.agents.ask(session!, `What is in chapter ${turn}?`, [
      read(`chapters/${turn}.md`),
      bash(`wc -w chapters/${turn}.md`, '1200\n'),
      { say: `The ledger and the invoices **agree** in \`chapters/${turn}.md\`.\n` },
    ]);
    // The next question is asked only when this turn has ended.
    await vi.waitUntil(() => !session!.running, { interval: 5, timeout: 10_000 });
    // The reply is written with marks for bold and code, but the page's text has none of them, so
    // the plain words are looked for. Waiting in every tenth turn keeps the page from falling far
    // behind the box.
    if (turn % BURST === 0) await client.evaluate(`(${untilShown})('agree in chapters/${turn}.md')`);
    // The rest runs after turns 1,000, 2,000 and 3,000, which gives three heaps.
    if (turn % 1000 !== 0) continue;

    await client.send('HeapProfiler.collectGarbage');
    const { usedSize, embedderHeapUsedSize } = await client.send('Runtime.getHeapUsage');
    const { nodes } = await client.send('Memory.getDOMCounters');
    // Both parts are in bytes; 52,428,800 of them are 50 MB.
    const heap = (usedSize + embedderHeapUsedSize) / 2 ** 20;
    heaps.push(heap);
    const host = megabytes(client.pid).toFixed(0);
    console.log(
      `after ${turn} turns: the page holds ${heap.toFixed(1)} MB and ${nodes} nodes, the host ${host} MB`,
    );
  }
  // Compares turn 3,000 with turn 1,000: after 40 MB, less than 46 MB is allowed. The host's
  // memory is only printed.
  expect(heaps[2]).toBeLessThan(MAY_GROW * heaps[0]!);
});
