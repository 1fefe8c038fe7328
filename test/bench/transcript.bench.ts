/** The transcript in the real window: while a reply grows, while it is scrolled, and when the user comes back to it. */
import type { Page } from 'playwright-core';
import { afterEach, expect, onTestFinished, test } from 'vitest';
import type { Fixture } from '../box/box.ts';
import { longTranscript, workday } from '../box/fixtures.ts';
import { startPaired } from '../support/paired.ts';
import { cpuPerFrame, judge, median, spreadOf, tasksOf, timeFrames } from './measure.ts';
import { ask, LINE, loadEarlier, type Paired, rows, scroller, show } from './reading.ts';

const FRAME = 1000 / 60;
/** Of what the browser needs to let two panels change places. */
const MAY_SWITCH = 1.6;

let client: Paired;

/**
 * Sets the shared `client`, which is stopped after each test. A test that starts another client
 * has to stop that one itself.
 */
async function open(fixture: Fixture, session: string): Promise<Page> {
  client = await startPaired(fixture, 1);
  await show(client.page, session);
  return client.page;
}

afterEach(() => client.stop());

test('a long reply is drawn with every frame, and its end stays in sight', async () => {
  const page = await open(workday, 'Landing page copy');
  await ask(client);
  judge('frame while a long reply streams', FRAME, await page.evaluate(timeFrames, 600));
  // How many pixels lie below the visible part: 5000 high, scrolled by 4200 and 800 in sight leave
  // 0.
  const fromTail = () =>
    scroller(page).evaluate(element => element.scrollHeight - element.scrollTop - element.clientHeight);
  expect(await fromTail()).toBeLessThanOrEqual(1);
});

test('a reader stays where they are while a reply grows above them', async () => {
  const page = await open(longTranscript(10_000), 'A long story');
  await rows(page).last().hover();
  // Leaves the end of the transcript, so that growth above must not shift what is being read.
  await page.mouse.wheel(0, -1500);
  await page.getByRole('button', { name: 'Jump to latest' }).waitFor();
  // By then the wheel has come to rest.
  await page.evaluate(timeFrames, 60);
  const above = await page.evaluate(() => {
    const drawn = [...document.querySelectorAll<HTMLElement>('[data-message-id]')];
    // Picks the last row that lies wholly above the window and has a paragraph or list item. Its
    // id is returned, since the code below needs it both in the page and in the box.
    const gone = drawn.findLast(row => row.querySelector('p, li') && row.getBoundingClientRect().bottom < 0);
    return gone?.dataset.messageId;
  });
  // Not awaited here, because the row only grows through the pieces sent further down while this
  // watches.
  const watched = page.evaluate(async id => {
    const drawn = [...document.querySelectorAll<HTMLElement>('[data-message-id]')];
    const growing = drawn.find(row => row.dataset.messageId === id)!;
    const read = drawn.find(row => row.getBoundingClientRect().top > 200)!;
    const before = { top: read.getBoundingClientRect().top, height: growing.offsetHeight };
    let farthest = 0;
    while (growing.isConnected && growing.offsetHeight - before.height < 500) {
      await new Promise(requestAnimationFrame);
      // The timeout runs after the frame's own callbacks, so a scroll correction made in them is
      // already counted.
      await new Promise(resolve => setTimeout(resolve));
      farthest = Math.max(farthest, Math.abs(read.getBoundingClientRect().top - before.top));
    }
    // If the growing row was taken out of the document, nothing was proved, and infinity fails the
    // check.
    return growing.isConnected ? farthest : Number.POSITIVE_INFINITY;
  }, above);
  // A real box leaves old messages alone.
  const { core, state } = client.box;
  const [session] = state.sessions.values();
  const { parts } = session!.messages.find(({ info }) => info.id === above)!;
  const { id: partID, messageID } = parts.find(({ type }) => type === 'text')!;
  let moved: number | undefined;
  void watched.then(by => {
    moved = by;
  });
  // Sends about a piece per frame until the watcher in the page reports, which is what sets
  // `moved`.
  while (moved === undefined) {
    core.stream(session!.id, 'flush', { messageID, partID, field: 'text', text: LINE });
    await page.waitForTimeout(FRAME);
  }
  console.log(`a reply grew by 500 px above the reader, whose row moved by ${moved} px`);
  expect(moved).toBeLessThanOrEqual(1);
});

test('10,000 messages scroll', async () => {
  const page = await open(longTranscript(10_000), 'A long story');
  await rows(page).last().hover();
  await loadEarlier(page);
  const frames = page.evaluate(timeFrames, 300);
  let measuring = true;
  void frames.finally(() => {
    measuring = false;
  });
  // Awaiting each turn of the wheel keeps them from piling up, and gives `finally` its chance to
  // end the loop.
  while (measuring) await page.mouse.wheel(0, -60);
  judge('frame while scrolling, 10,000 messages', FRAME, await frames);
});

test('a reply streams below 10,000 messages as it does below 20, in the same seconds', async () => {
  const page = await open(longTranscript(10_000), 'A long story');
  await loadEarlier(page);
  await page.getByRole('button', { name: 'Jump to latest' }).click();
  // The second client stays open beside the first and is measured at the same time, so whatever
  // else slows the machine touches both.
  const short = await startPaired(longTranscript(20), 1);
  onTestFinished(short.stop);
  await show(short.page, 'A long story');
  const both = [client, short];
  await Promise.all(both.map(each => ask(each)));
  const [cpu = 0, floor = 0] = await Promise.all(both.map(each => cpuPerFrame(each.page, 600)));
  console.log(
    `streaming frame below 10,000 messages, CPU: ${cpu.toFixed(1)} ms (aim: 8.3); below 20: ${floor.toFixed(1)} ms`,
  );
  // The limit is relative: with 6 ms per frame below 20 messages, the long transcript must stay
  // below 9 ms.
  expect(cpu).toBeLessThan(1.5 * floor);
});

/**
 * Runs in the page. Goes back and forth between two sessions by their rows, and in between lets only their panels
 * change places, which is what the browser needs whatever we do.
 */
async function switchBetween([titles, rounds]: readonly [string[], number]) {
  const items = [...document.querySelectorAll<HTMLElement>('[role=treeitem]')];
  const chosen = titles.map(title => items.find(({ textContent }) => textContent.includes(title))!);
  const drawn = () => [...document.querySelectorAll('[data-message-id]')];
  const inFrame = async (stamp: string, act: () => void) => {
    // Remembers a row in sight before the act. Afterwards it must be inside a hidden panel, or the
    // change came too late to belong to the stamped frame.
    const left = drawn().find(row => row.checkVisibility())!;
    await new Promise(requestAnimationFrame);
    // The stamp marks the frame's task, by which the test later tells switches from floors.
    console.timeStamp(stamp);
    act();
    // React draws for a click before this goes on.
    await Promise.resolve();
    if (!left.closest('[hidden]')) throw new Error('The panels change places in a later frame.');
    // Nobody switches before they have seen where they are.
    await new Promise(resolve => setTimeout(resolve, 350));
    if (drawn().filter(row => row.checkVisibility()).length < 3) throw new Error('There are no rows.');
  };
  const panels: HTMLElement[] = [];
  for (let round = 0; round < rounds; round += 1) {
    await inFrame('switch', () => chosen[round % 2]!.click());
    // After the click, the hidden rows belong to the session just left. Round 0 so finds the panel
    // of the second title and round 1 that of the first, and `??=` keeps both for the rounds
    // after.
    panels[round % 2] ??= drawn()
      .find(row => !row.checkVisibility())!
      .closest('[hidden]')!;
    if (round % 2 === 0) continue;
    // Flips both panels once for each of the two, so they end as the last click left them. Of 40
    // rounds, the 20 odd ones make two floors each, which gives 40 floors beside 40 switches.
    for (const _ of panels) {
      await inFrame('floor', () => {
        for (const panel of panels) panel.hidden = !panel.hidden;
      });
    }
  }
}

test('a session that was open before is there with the next frame', async () => {
  const names = ['Deploy billing service', 'Investigate 500s in /api/v1/orders'];
  const page = await open(workday, names[0]!);
  // Both sessions must have been shown before the measuring, or the first switches would count the
  // building of a panel.
  await show(page, names[1]!);
  const tasks = await tasksOf(page, () => page.evaluate(switchBetween, [names, 40] as const));
  const cpuFor = (stamp: string) => tasks.filter(task => task.stamp === stamp).map(({ cpu }) => cpu);
  console.log(`two panels change places, and nothing else, page's CPU: ${spreadOf(cpuFor('floor'))}`);
  const inTurn = tasks.filter(task => task.stamp);
  // Adds up all tasks from a switch to the next stamp: 9, 1 and 2 ms before a floor make 12. A
  // switch with no stamp after it has no known end and is left out.
  const withRest = inTurn.flatMap((task, at) => {
    const until = inTurn[at + 1];
    if (task.stamp !== 'switch' || !until) return [];
    return tasks.slice(tasks.indexOf(task), tasks.indexOf(until)).reduce((sum, { cpu }) => sum + cpu, 0);
  });
  console.log(`a switch and the 350 ms after it, page's CPU: ${spreadOf(withRest)}`);
  const [cpu, floor] = [median(cpuFor('switch')), median(cpuFor('floor'))];
  console.log(
    `the frame of a switch to a visited session, page's CPU: median ${cpu.toFixed(1)} ms (aim: 14), ${(cpu / floor).toFixed(2)} times the floor (may take ${MAY_SWITCH})`,
  );
  expect(cpu).toBeLessThan(MAY_SWITCH * floor);
});
