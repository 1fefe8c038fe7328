/** What an agent showed earlier must not slow what it says now. */
import { afterEach, beforeAll, expect, test } from 'vitest';
import { showPictures } from '../box/agents/showing.ts';
import { addProject } from '../box/fixtures.ts';
import { read, type Step } from '../box/script.ts';
import { promptField, startPaired } from '../support/paired.ts';
import { cpuPerFrame } from './measure.ts';

/**
 * At 60 frames a second, four seconds of streaming.
 */
const FRAMES = 240;
/** Of the floor. */
const MAY_TAKE = 1.5;
/** It takes little height, so the row above stays drawn. */
const PROSE = 'All is well. '.repeat(200);

let client: Awaited<ReturnType<typeof startPaired>>;

afterEach(() => client.stop());

async function openAfter(steps: Step[]) {
  client = await startPaired(agents => {
    const [session] = addProject(agents, 'infra', 'main', ['Earlier']);
    // What is asked while this is set belongs to yesterday: 86,400,000 ms are 24 hours. It is set
    // back to null below, so that the prompts of the measurement aren't dated back.
    agents.core.past = Date.now() - 86_400_000;
    agents.ask(session!, 'Go', steps);
    agents.core.past = null;
  }, 1);
  await client.page.getByRole('treeitem', { name: 'Earlier' }).first().click();
  return client.page;
}

/**
 * Needs the client that `openAfter` has started. The reply is scripted before the prompt is sent,
 * and the measurement waits for its first words, so the sending isn't part of the cost.
 */
async function streamingCost(name: string): Promise<number> {
  const { page, box } = client;
  box.script([{ say: PROSE, perSecond: 60 }]);
  await promptField(page).fill('Tell me more.');
  await page.keyboard.press('Enter');
  await page.getByText('All is well.').first().waitFor();
  const cost = await cpuPerFrame(page, FRAMES);
  console.log(`frame while a reply streams ${name}: ${cost.toFixed(1)} ms of processor time`);
  return cost;
}

let floor: number;

// The floor is taken on the same machine just before the tests, which makes their limit relative:
// with a floor of 4 ms, a frame must stay below 6 ms.
beforeAll(async () => {
  await openAfter([{ say: 'Hello.' }]);
  floor = await streamingCost('below a few words');
  // The next `openAfter` replaces `client`, and `afterEach` would then stop only the new one.
  await client.stop();
}, 60_000);

test('a reply streams below an open subagent of 1,000 messages', async () => {
  // Each of the 999 rounds gives two steps, some text and a read, so the flat list has 1,998.
  const steps = Array.from({ length: 999 }, (_, at): Step[] => [
    { say: `Chapter ${at} **agrees** with the ledger.` },
    read(`chapters/${at}.md`),
  ]).flat();
  const page = await openAfter([{ subagent: 'Read the book', agent: 'explore', steps }]);
  await page.getByTitle('Show tool calls').click();
  await page.getByRole('button', { name: /explore completed/ }).click();
  await page.getByText('Load earlier messages').click();
  // A message inside a message: this finds the subagent's rows and not those of the session around
  // them.
  const rows = page.locator('[data-message-id] [data-message-id]');
  // Counted from zero, so this is the thousandth row.
  await rows.nth(999).waitFor();
  expect(await streamingCost('below an open subagent of 1,000 messages')).toBeLessThan(MAY_TAKE * floor);
  // Counted again after the measurement: had rows left the page meanwhile, the low cost would
  // prove nothing.
  expect(await rows.count()).toBe(1000);
});

test('a reply streams below a row of 20 pictures', async () => {
  const page = await openAfter(showPictures(20));
  const pictures = page.locator('[data-message-id] img[src^="blob:"]');
  await pictures.nth(19).waitFor();
  expect(await streamingCost('below 20 pictures')).toBeLessThan(MAY_TAKE * floor);
  // The pictures must still all be there too, or the reply would have streamed below fewer.
  expect(await pictures.count()).toBe(20);
});
