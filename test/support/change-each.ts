/**
 * Controls that change something on the box, on a line that loses the request or its answer, never brings one, or brings
 * it late: in the end the screen says what the box holds, and the control still works.
 */
import type { Locator, Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { limitOf } from '../../src/renderer/box/limits.ts';
import { recordOf } from '../../src/shared/records.ts';
import type { Fixture, TestBox } from '../box/box.ts';
import type { Interceptor } from '../box/controls.ts';
import { promptField, startPaired } from './paired.ts';

export interface Control {
  /** The call that brings the change to the box. */
  channel: string;
  /** Changes something, each time something else. Controls of one line are pressed without waiting for each other. */
  press: () => Promise<unknown>;
  /** What the screen says of it, and what it should say for what the box holds. */
  shown: () => Promise<unknown>;
  held: () => unknown;
}

/** Calls that share their channel with a change, but only look. */
const onlyLooks = ([request]: unknown[]) => {
  const { action, dryRun } = recordOf(request);
  return dryRun === true || action === 'status';
};

/** `open` begins in the window without a dialog. */
export type Screen = [name: string, open: () => Promise<unknown>, ...controls: Control[]];

type Line = [name: string, interceptor: Interceptor, arrives: boolean];

/** What was never done may be taken for done where an older one like it is there. Settings have no such. */
const LOST_REQUEST: Line = ['is lost with its request', async () => null, false];
const NO_ANSWER: Line = ['never comes', () => new Promise(() => {}), false];

/** What a gateway answers when it has waited too long for the box, which has taken the request. */
const TIMED_OUT = {
  status: 524,
  headers: { 'content-type': 'text/html' },
  body: '<h1>A timeout occurred</h1>',
};

const LINES: Line[] = [
  ['is lost', async (_, answer) => (await answer()) && TIMED_OUT, true],
  LOST_REQUEST,
  NO_ANSWER,
  [
    'comes late',
    async (_, answer) => {
      const reply = await answer();
      await new Promise(resolve => setTimeout(resolve, 500));
      return reply;
    },
    true,
  ],
];

const LIMITS_MS = [limitOf('config:update')!, limitOf('server:cli-update')!];

/** The window in which everything is changed. */
export let page: Page;
export let box: TestBox;

export const region = (name: string) => page.getByRole('region', { name, exact: true });

export function windowOf(name: string) {
  const windows = box.state.projects.flatMap(({ tmuxSession: project, windows }) =>
    windows.map(window => ({ project, window })),
  );
  return windows.find(({ window }) => window.name === name)!;
}

export const chat = (name: string) => box.core.session(windowOf(name).window.opencodeSessionId!);

export async function openChat(name: string) {
  await page.getByRole('treeitem', { name }).first().click();
  await promptField(page).waitFor();
}

let count = 0;
/** Something that nobody has written before. */
export function next(): string {
  count += 1;
  return `k${count}`;
}

/** Read at once: one that has gone meanwhile would be waited for. */
export const labelsOf = (controls: Locator) =>
  controls.evaluateAll(all => all.map(each => each.getAttribute('aria-label')));

export const button = (name: string | RegExp) =>
  page
    .getByRole('button', { name, exact: true })
    .filter({ visible: true })
    .and(page.locator(':not([data-closing] *)'));
export async function press(name: string | RegExp) {
  // What comes under a pointer that has just pressed takes no click yet.
  await page.mouse.move(0, 0);
  await button(name).first().click();
}

export async function write(label: string, words: string) {
  await page.getByLabel(label, { exact: true }).fill(words);
  await page.keyboard.press('Enter');
}

export async function openSettings(name: string) {
  await page.mouse.move(0, 0);
  await page.keyboard.press('Control+,');
  await page.getByRole('tab', { name }).click();
}

/**
 * Runs in the page, where `passLimits()` then lets the time of all calls run out. Playwright's clock could do it, but
 * it holds up the animations, and with them every dialog that closes.
 */
function holdLimits(limits: number[]) {
  const { setTimeout, clearTimeout } = window;
  const running = new Map<unknown, () => void>();
  window.setTimeout = ((act: () => void, ms?: number) => {
    const end = () => {
      running.delete(timer);
      act();
    };
    const timer = setTimeout(end, ms);
    if (limits.includes(ms!)) running.set(timer, end);
    return timer;
  }) as typeof setTimeout;
  window.clearTimeout = timer => {
    running.delete(timer);
    clearTimeout(timer);
  };
  Object.assign(window, {
    passLimits() {
      for (const [timer, end] of running) {
        clearTimeout(timer as number);
        end();
      }
    },
  });
}

/** What stands otherwise on the screen than at the box, now or in a moment. */
async function compare(controls: Control[]) {
  const look = () =>
    Promise.all(controls.map(async ({ shown, held }) => ({ shown: await shown(), box: held() })));
  const wrong = (pairs: Awaited<ReturnType<typeof look>>) =>
    pairs.filter(({ shown, box }) => JSON.stringify(shown) !== JSON.stringify(box));
  const first = wrong(await look());
  if (first.length > 0) return first;
  await new Promise(resolve => setTimeout(resolve, 300));
  return wrong(await look());
}

/** Nothing may lie over the window for good. */
async function leave() {
  await expect
    .poll(async () => {
      await page.keyboard.press('Escape');
      return page.getByRole('dialog').count();
    })
    .toBe(0);
  // A toast stays for as long as the pointer rests on it, and a press that waits for it would rest there.
  await page
    .getByRole('status')
    .getByRole('button', { name: 'Dismiss', exact: true })
    .evaluateAll((all: HTMLElement[]) => all.map(each => each.click()));
}

/** In a window of their own. */
export function changeEach(fixture: Fixture, screens: Screen[]) {
  let client: Awaited<ReturnType<typeof startPaired>>;

  beforeAll(async () => {
    client = await startPaired(fixture);
    ({ page, box } = client);
    await page.addInitScript(holdLimits, LIMITS_MS);
    await page.reload();
    await page.getByRole('treeitem').first().waitFor();
  });

  afterAll(() => client?.stop());

  test.each(screens)('%s', async (_, open, ...controls) => {
    // A line that failed may have left its dialog.
    await leave();
    const isSetting = controls.every(({ channel }) => channel === 'config:update');
    for (const each of LINES) {
      if (isSetting && each === LOST_REQUEST) continue;
      const [line, interceptor, arrives] = each;
      await open();
      await expect.poll(async () => compare(controls), { message: `before an answer ${line}` }).toEqual([]);
      const before = controls.map(({ held }) => JSON.stringify(held()));
      const channels = [...new Set(controls.map(({ channel }) => channel))];
      const asked = () =>
        box.calls.filter(({ channel, args }) => channels.includes(channel) && !onlyLooks(args)).length;
      const askedBefore = asked();
      const stops = channels.map(channel =>
        box.intercept(channel, (call, answer) =>
          onlyLooks(call.args) ? answer() : interceptor(call, answer),
        ),
      );
      for (const control of controls) await control.press();
      await expect.poll(asked, { message: `an answer ${line}` }).toBeGreaterThan(askedBefore);
      if (arrives) {
        const changed = () => controls.map(({ held }, i) => JSON.stringify(held()) !== before[i]);
        await expect.poll(changed, { message: `an answer ${line}` }).toEqual(controls.map(() => true));
      }
      for (const stop of stops) stop();
      if (each === NO_ANSWER) await page.evaluate('passLimits()');
      // No longer: a page that looks again by itself every 10 to 30 s would hide what the change has left wrong.
      await expect
        .poll(() => compare(controls), { message: `after an answer that ${line}`, timeout: 10_000 })
        .toEqual([]);
      await leave();
    }
  });
}
