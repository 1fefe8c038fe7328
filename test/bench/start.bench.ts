/** The client's start beside that of an empty window of the same browser. */
import { readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { Browser } from '../../src/desktop/chromium/browser.ts';
import { findBrowser } from '../../src/desktop/chromium/find-browser.mjs';
import { workday } from '../box/fixtures.ts';
import { attach, type createHome, dist, startClient } from '../support/desktop.ts';
import { startPaired } from '../support/paired.ts';

const ROUNDS = 7;
/** The client has drawn itself by then, and looking earlier would slow it down. */
const DRAWN_MS = 2500;

/** When the page first showed something, in milliseconds since 1970. */
const firstPaint = (): number => {
  // A page that has painted nothing gives NaN, which the test looks for once the rounds are over.
  const [paint] = performance.getEntriesByName('first-contentful-paint');
  return performance.timeOrigin + (paint?.startTime ?? Number.NaN);
};

/** When it first showed the text of a message. */
const firstMessagePaint = () =>
  new Promise<number>(resolve => {
    // The observer is made long after the paint, so it needs `buffered` to be told of earlier
    // entries. Only its first callback settles the promise, and if no entry there belongs to a
    // message, the result is NaN.
    new PerformanceObserver(list => {
      const paints = list.getEntries() as (PerformanceEntry & { element: Element | null })[];
      const paint = paints.find(({ element }) => element?.closest('[data-message-id]'));
      resolve(performance.timeOrigin + (paint?.startTime ?? Number.NaN));
    }).observe({ type: 'largest-contentful-paint', buffered: true });
  });

/**
 * Gives two times in milliseconds since the launch, first the sidebar's and then the
 * conversation's. The paints are read as times since 1970, so they can be set against `Date.now()`
 * of this process.
 */
async function startOfClient(home: ReturnType<typeof createHome>): Promise<number[]> {
  const start = Date.now();
  const client = startClient(home, 'host/main.js');
  await sleep(DRAWN_MS);
  const page = await attach(home);
  const painted = [await page.evaluate(firstPaint), await page.evaluate(firstMessagePaint)];
  await page.close();
  // The next round may only start when this client is gone, or the two would share the machine and
  // the home.
  await client.ended;
  return painted.map(at => at - start);
}

async function startOfEmptyWindow({ folder, env }: ReturnType<typeof createHome>): Promise<number> {
  const profile = join(folder, 'empty');
  const program = findBrowser() ?? '';
  const start = Date.now();
  const browser = new Browser({ program, profile, windowClass: 'empty', env }, () => {});
  const { session } = await browser.open('data:text/html,empty', { width: 1400, height: 900 });
  await sleep(DRAWN_MS / 2);
  // The function travels as source text, so `firstPaint` may use nothing from this module.
  const { result } = await session.send('Runtime.evaluate', { expression: `(${firstPaint})()` });
  await browser.close();
  return result.value - start;
}

test('a paired start, to the sidebar and to a readable conversation', async () => {
  const { home, page, close, stop } = await startPaired(workday);
  // The measured starts click nothing, so the message they look for has to come from the
  // conversation opened here.
  await page.getByRole('treeitem', { name: 'Investigate 500s' }).click();
  await page.getByText('Each request takes').waitFor();
  await sleep(DRAWN_MS);
  await close();
  // It adds 60 ms to Node's own start, and no user has it.
  delete home.env.NODE_EXTRA_CA_CERTS;
  const rounds: number[][] = [];
  // With `<=` this makes eight rounds, of which seven count.
  for (let round = 0; round <= ROUNDS; round += 1) {
    rounds.push([await startOfEmptyWindow(home), ...(await startOfClient(home))]);
  }
  await stop();
  // The first round makes the empty window's profile and doesn't count.
  const [empty, sidebar, conversation] = [0, 1, 2].map(
    which =>
      rounds
        .slice(1)
        .map(times => times[which]!)
        .sort((a, b) => a - b)[Math.floor(ROUNDS / 2)]!,
  ) as [number, number, number];
  // This looks at the first round too, although its times are not counted.
  expect(rounds.flat(), 'a start without its paint').not.toContainEqual(Number.NaN);
  const against = (ms: number) => `${ms.toFixed(0)} ms, ${(ms / empty).toFixed(2)} times`;
  console.log(`an empty window: ${empty.toFixed(0)} ms`);
  console.log(`start to the sidebar: ${against(sidebar)} (aim: 1.5)`);
  console.log(`start to a readable conversation: ${against(conversation)} (aim: 2.0)`);
});

test('the first script', () => {
  const scripts = readFileSync(join(dist, 'page/index.html'), 'utf8').match(/assets\/[^"]+\.js/g) ?? [];
  // Adds up the sizes on disk of the scripts that the page's HTML names, in units of 1000 bytes.
  const kB = scripts.reduce((sum, path) => sum + statSync(join(dist, 'page', path)).size, 0) / 1000;
  console.log(`first script: ${kB.toFixed(0)} kB in ${scripts.length} files (aim: 507)`);
  // An empty list would add up to 0 kB and pass the limit below.
  expect(scripts).not.toEqual([]);
  expect(kB).toBeLessThanOrEqual(507);
});
