import type { Page } from 'playwright-core';
import { expect } from 'vitest';

/** Warm-up rounds are for the engine, which compiles what runs often. */
const WARM_UP = 300;
const ROUNDS = 1500;

/** Prints what one step takes, and fails when it takes longer than it may. */
export function measure(name: string, limitMs: number, step: () => void): void {
  const times: number[] = [];
  for (let round = 0; round < WARM_UP + ROUNDS; round += 1) {
    const start = performance.now();
    step();
    if (round >= WARM_UP) times.push(performance.now() - start);
  }
  judge(name, limitMs, times);
}

export function judge(name: string, limitMs: number, times: number[]): void {
  times.sort((a, b) => a - b);
  const at = (share: number): number => times[Math.floor(times.length * share)] ?? Number.NaN;
  const figures = `median ${at(0.5).toFixed(3)} ms, 95 of 100 within ${at(0.95).toFixed(3)} ms`;
  console.log(`${name}: ${figures} (may take ${limitMs} ms)`);
  expect(at(0.5), name).toBeLessThan(limitMs);
}

/** Runs in the page: what each frame takes, from its beginning until it is painted. */
export const timeFrames = (count: number) =>
  new Promise<number[]>(resolve => {
    const times: number[] = [];
    const painted = new MessageChannel();
    let began = 0;
    const next = () =>
      requestAnimationFrame(start => {
        began = start;
        painted.port2.postMessage(null);
      });
    painted.port1.onmessage = () => {
      times.push(performance.now() - began);
      if (times.length < count) next();
      else resolve(times);
    };
    next();
  });

interface TraceEvent {
  name: string;
  tid: number;
  /** In microseconds, by the clock and by the thread's own time. */
  dur?: number;
  tdur?: number;
}

/** Fails when one task of the page works too long meanwhile. By the clock it also waits for a busy machine. */
export async function judgeBlocking(name: string, limitMs: number, page: Page, act: () => Promise<unknown>) {
  const session = await page.context().newCDPSession(page);
  const batches: unknown[] = [];
  session.on('Tracing.dataCollected', ({ value }) => batches.push(value));
  await session.send('Tracing.start', {
    categories: 'devtools.timeline,disabled-by-default-devtools.timeline',
  });
  await act();
  const complete = new Promise(resolve => session.once('Tracing.tracingComplete', resolve));
  await session.send('Tracing.end');
  await complete;

  const events = batches.flat() as TraceEvent[];
  const pageThread = events.find(event => event.name === 'Layout')?.tid;
  const tasks = events.filter(event => event.name === 'RunTask' && event.tid === pageThread);
  const longest = (by: 'dur' | 'tdur') =>
    Math.round(tasks.reduce((most, task) => Math.max(most, task[by] ?? 0), 0) / 1000);
  console.log(
    `${name}: longest task ${longest('tdur')} ms, ${longest('dur')} by the clock (may take ${limitMs} ms)`,
  );
  expect(longest('tdur'), name).toBeGreaterThan(0);
  expect(longest('tdur'), name).toBeLessThan(limitMs);
}
