/** The transcript in the real window: while a reply grows, while it is scrolled, and when the user comes back to it. */
import type { Page } from 'playwright-core';
import { afterEach, expect, test } from 'vitest';
import type { Fixture } from '../box/box.ts';
import { longTranscript, workday } from '../box/fixtures.ts';
import { promptField, startPaired } from '../support/paired.ts';
import { judge, timeFrames } from './measure.ts';

const FRAME = 1000 / 60;
const LINE = 'The ledger keeps every booking once, and what the invoices say is derived from it. ';
const PROSE = `**Where they differ,** the ledger is right. ${LINE.repeat(4)}\n\n`.repeat(40);

let client: Awaited<ReturnType<typeof startPaired>>;

async function open(fixture: Fixture, session: string): Promise<Page> {
  client = await startPaired(fixture, 1);
  await show(session);
  return client.page;
}

afterEach(() => client.stop());

const rows = (page: Page) => page.locator('[data-message-id]').filter({ visible: true });

async function show(session: string) {
  await client.page.getByRole('treeitem', { name: session }).first().click();
  await client.page.getByTitle(`/ ${session}`).filter({ visible: true }).waitFor();
  await rows(client.page).first().waitFor();
}

/** Asks for a long reply, in 200 pieces a second. */
async function ask({ page, box }: typeof client) {
  box.script([{ say: PROSE, perSecond: 200 }]);
  await promptField(page).fill('Tell me more.');
  await page.keyboard.press('Enter');
  await page.getByText('Where they differ,').first().waitFor();
}

test('a long reply is drawn with every frame, and its end stays in sight', async () => {
  const page = await open(workday, 'Landing page copy');
  await ask(client);
  judge('frame while a long reply streams', FRAME, await page.evaluate(timeFrames, 600));
  const scroller = page.locator('[data-virtuoso-scroller]').filter({ visible: true });
  const fromTail = () =>
    scroller.evaluate(element => element.scrollHeight - element.scrollTop - element.clientHeight);
  expect(await fromTail()).toBeLessThanOrEqual(1);
});

test('a reader stays where they are while a reply grows above them', async () => {
  const page = await open(longTranscript(10_000), 'A long story');
  await rows(page).last().hover();
  await page.mouse.wheel(0, -1500);
  await page.waitForTimeout(300);
  const above = await page.evaluate(() => {
    const drawn = [...document.querySelectorAll<HTMLElement>('[data-message-id]')];
    const gone = drawn.findLast(row => row.querySelector('p, li') && row.getBoundingClientRect().bottom < 0);
    return gone?.dataset.messageId;
  });
  const watched = page.evaluate(async id => {
    const drawn = [...document.querySelectorAll<HTMLElement>('[data-message-id]')];
    const growing = drawn.find(row => row.dataset.messageId === id)!;
    const read = drawn.find(row => row.getBoundingClientRect().top > 200)!;
    const before = { top: read.getBoundingClientRect().top, height: growing.offsetHeight };
    let farthest = 0;
    while (growing.offsetHeight - before.height < 500) {
      await new Promise(requestAnimationFrame);
      await new Promise(resolve => setTimeout(resolve));
      farthest = Math.max(farthest, Math.abs(read.getBoundingClientRect().top - before.top));
    }
    return farthest;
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
  while (moved === undefined) {
    core.stream(session!.id, 'flush', { messageID, partID, field: 'text', text: LINE });
    await page.waitForTimeout(FRAME);
  }
  console.log(`a reply grew by 500 px above the reader, whose row moved by ${moved} px`);
  expect(moved).toBeLessThanOrEqual(1);
});

test('10,000 messages scroll, and a reply streams below them', async () => {
  const page = await open(longTranscript(10_000), 'A long story');
  await rows(page).last().hover();
  await page.locator('[data-virtuoso-scroller]').filter({ visible: true }).focus();
  await page.keyboard.press('Home');
  await page.getByText('Load earlier messages').click();
  await page.getByText('Loading…').waitFor({ state: 'detached' });
  const frames = page.evaluate(timeFrames, 300);
  let measuring = true;
  void frames.finally(() => {
    measuring = false;
  });
  while (measuring) await page.mouse.wheel(0, -60);
  judge('frame while scrolling, 10,000 messages', FRAME, await frames);

  await page.getByRole('button', { name: 'Jump to latest' }).click();
  await ask(client);
  judge('frame while a reply streams below 10,000 messages', FRAME, await page.evaluate(timeFrames, 300));
});

test('a session that was open before is there with the next frame', async () => {
  const names = ['Investigate 500s in /api/v1/orders', 'Deploy billing service'];
  const page = await open(workday, names[1]!);
  await show(names[0]!);
  const times = await page.evaluate(async titles => {
    const items = [...document.querySelectorAll<HTMLElement>('[role=treeitem]')];
    const chosen = titles.map(title => items.find(({ textContent }) => textContent.includes(title))!);
    const painted = new MessageChannel();
    const spent: number[] = [];
    for (let round = 1; round < 60; round += 1) {
      // Nobody switches before they have seen where they are.
      await new Promise(resolve => setTimeout(resolve, 100));
      const start = await new Promise<number>(requestAnimationFrame);
      const isPainted = new Promise(resolve => {
        painted.port1.onmessage = resolve;
      });
      // Arrives when this frame is through, ahead of whatever the page puts off until then.
      painted.port2.postMessage(null);
      chosen[round % 2]!.click();
      await isPainted;
      spent.push(performance.now() - start);
      const shown = [...document.querySelectorAll('[data-message-id]')].filter(row => row.checkVisibility());
      if (shown.length < 3) throw new Error('The session came without its rows.');
    }
    return spent;
  }, names);
  judge('switch to a visited session, painted', FRAME, times);
});
