import type { Page } from 'playwright-core';
import { expect } from 'vitest';

/** Warm-up rounds are for the engine, which compiles what runs often. */
const WARM_UP = 300;
const ROUNDS = 1500;

/** Prints what one step takes beside its aim. */
export function measure(name: string, aimMs: number, step: () => void): void {
  const times: number[] = [];
  for (let round = 0; round < WARM_UP + ROUNDS; round += 1) {
    const start = performance.now();
    step();
    if (round >= WARM_UP) times.push(performance.now() - start);
  }
  judge(name, aimMs, times);
}

const quantile = (times: number[], share: number): number =>
  times.toSorted((a, b) => a - b)[Math.floor(times.length * share)] ?? Number.NaN;

export const median = (times: number[]): number => quantile(times, 0.5);

export const spreadOf = (times: number[], digits = 1): string =>
  `median ${median(times).toFixed(digits)} ms, 95 of 100 within ${quantile(times, 0.95).toFixed(digits)} ms`;

/** A slow or busy machine explains so many times the aim, and no more. */
const SLOWEST_MACHINE = 4;

/** Fails only where the fault isn't the machine's. */
export function judge(name: string, aimMs: number, times: number[]): void {
  console.log(`${name}: ${spreadOf(times, 3)} (aim: ${+aimMs.toFixed(1)} ms)`);
  expect(median(times), name).toBeLessThan(SLOWEST_MACHINE * aimMs);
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

/** The page's own processor time meanwhile, in milliseconds: other programs on the machine don't count. */
export async function cpuOf(page: Page, act: () => Promise<unknown>): Promise<number> {
  const tools = await page.context().newCDPSession(page);
  await tools.send('Performance.enable', { timeDomain: 'threadTicks' });
  const spent = async () => {
    const { metrics } = await tools.send('Performance.getMetrics');
    return 1000 * metrics.find(metric => metric.name === 'TaskDuration')!.value;
  };
  const before = await spent();
  await act();
  const cpu = (await spent()) - before;
  await tools.detach();
  return cpu;
}

/** The same for one frame, with all that happens between two. */
export const cpuPerFrame = async (page: Page, frames: number): Promise<number> =>
  (await cpuOf(page, () => page.evaluate(timeFrames, frames))) / frames;

interface TraceEvent {
  name: string;
  tid: number;
  /** In microseconds: when it began, and how long it took by the clock and by the thread's own time. */
  ts: number;
  dur?: number;
  tdur?: number;
  args?: { data?: { message?: string } };
}

/** The page's tasks meanwhile, in milliseconds, each with what it gave to `console.timeStamp`. */
export async function tasksOf(page: Page, act: () => Promise<unknown>) {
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
  const named = (name: string) => events.filter(event => event.name === name && event.tid === pageThread);
  const stamps = named('TimeStamp');
  return named('RunTask')
    .sort((a, b) => a.ts - b.ts)
    .map(({ ts, dur = 0, tdur = 0 }) => ({
      cpu: tdur / 1000,
      clock: dur / 1000,
      stamp: stamps.find(stamp => stamp.ts >= ts && stamp.ts < ts + dur)?.args?.data?.message,
    }));
}

/** The same for the longest task of the page meanwhile. By the clock it also waits for a busy machine. */
export async function judgeBlocking(name: string, aimMs: number, page: Page, act: () => Promise<unknown>) {
  const tasks = await tasksOf(page, act);
  const longest = (by: 'cpu' | 'clock') =>
    Math.round(tasks.reduce((most, task) => Math.max(most, task[by]), 0));
  console.log(
    `${name}: longest task ${longest('cpu')} ms, ${longest('clock')} by the clock (aim: ${aimMs} ms)`,
  );
  expect(longest('cpu'), name).toBeGreaterThan(0);
  expect(longest('cpu'), name).toBeLessThan(SLOWEST_MACHINE * aimMs);
}
