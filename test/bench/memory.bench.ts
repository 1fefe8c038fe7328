/** A day's work in one chat. Playwright would keep what it hears of, which looks like a leak. */
import { expect, onTestFinished, test, vi } from 'vitest';
import { startBox } from '../box/box.ts';
import { longTranscript } from '../box/fixtures.ts';
import { bash, read } from '../box/script.ts';
import { megabytes, startUnwatched } from './unwatched.ts';

/** Of what the page held after 1,000 turns. */
const MAY_GROW = 1.15;
/** After so many turns the box waits for the page. */
const BURST = 10;

/** Runs in the page. */
async function untilShown(text: string) {
  while (!document.body.textContent.includes(text)) await new Promise(resolve => setTimeout(resolve, 50));
}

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
    await vi.waitUntil(() => !session!.running, { interval: 5, timeout: 10_000 });
    if (turn % BURST === 0) await client.evaluate(`(${untilShown})('agree in chapters/${turn}.md')`);
    if (turn % 1000 !== 0) continue;

    await client.send('HeapProfiler.collectGarbage');
    const { usedSize, embedderHeapUsedSize } = await client.send('Runtime.getHeapUsage');
    const { nodes } = await client.send('Memory.getDOMCounters');
    const heap = (usedSize + embedderHeapUsedSize) / 2 ** 20;
    heaps.push(heap);
    const host = megabytes(client.pid).toFixed(0);
    console.log(
      `after ${turn} turns: the page holds ${heap.toFixed(1)} MB and ${nodes} nodes, the host ${host} MB`,
    );
  }
  expect(heaps[2]).toBeLessThan(MAY_GROW * heaps[0]!);
});
