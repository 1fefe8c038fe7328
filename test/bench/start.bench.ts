/** The client's start beside that of an empty window of the same browser. */
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { Browser } from '../../src/desktop/chromium/browser.ts';
import { findBrowser } from '../../src/desktop/chromium/find-browser.mjs';
import { attach, createHome, startClient } from '../support/desktop.ts';

const ROUNDS = 7;
/** The client has drawn itself by then, and looking earlier would slow it down. */
const DRAWN_MS = 2500;

/** When the page first showed something, in milliseconds since 1970. */
const firstPaint = (): number => {
  const [paint] = performance.getEntriesByName('first-contentful-paint');
  return performance.timeOrigin + (paint?.startTime ?? Number.NaN);
};

async function startOfClient(home: ReturnType<typeof createHome>): Promise<number> {
  const start = Date.now();
  const client = startClient(home, 'host/main.js');
  await sleep(DRAWN_MS);
  const page = await attach(home);
  const painted = await page.evaluate(firstPaint);
  await page.close();
  await client.ended;
  return painted - start;
}

async function startOfEmptyWindow({ folder, env }: ReturnType<typeof createHome>): Promise<number> {
  const profile = join(folder, 'empty');
  const program = findBrowser() ?? '';
  const start = Date.now();
  const browser = new Browser({ program, profile, windowClass: 'empty', env }, () => {});
  const { session } = await browser.open('data:text/html,empty', { width: 1400, height: 900 });
  await sleep(DRAWN_MS / 2);
  const { result } = await session.send('Runtime.evaluate', { expression: `(${firstPaint})()` });
  await browser.close();
  return result.value - start;
}

test('the first drawn frame', async () => {
  const home = createHome();
  const times: [number, number][] = [];
  // The first round makes both profiles and doesn't count.
  for (let round = 0; round <= ROUNDS; round += 1) {
    times.push([await startOfClient(home), await startOfEmptyWindow(home)]);
  }
  home.remove();
  const median = (which: 0 | 1) =>
    times
      .slice(1)
      .map(pair => pair[which])
      .sort((a, b) => a - b)[Math.floor(ROUNDS / 2)]!;
  const [client, empty] = [median(0), median(1)];
  expect(client + empty).toBeGreaterThan(0);
  const ratio = (client / empty).toFixed(2);
  console.log(
    `start: ${client.toFixed(0)} ms, an empty window ${empty.toFixed(0)} ms: ${ratio} times (aim: under 1.8)`,
  );
});
