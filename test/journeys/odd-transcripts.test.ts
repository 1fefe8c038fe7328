/** What only a real layout shows: transcripts that are replaced under their reader, and words without an end. */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { addProject } from '../box/fixtures.ts';
import { read, type Step } from '../box/script.ts';
import type { ChatSession } from '../box/state.ts';
import { promptField, startPaired } from '../support/paired.ts';

let client: Awaited<ReturnType<typeof startPaired>>;
let session: ChatSession;

beforeAll(async () => {
  client = await startPaired(agents => {
    [session] = addProject(agents, 'infra', 'main', ['Billing']) as [ChatSession];
  });
});

afterAll(() => client?.stop());

const closed = () =>
  client.page.getByRole('region', { name: 'Transcript' }).getByRole('button', { expanded: false });

type Turn = [prompt: string, steps: Step[]];

/** Other messages in place of all that there were, told in one frame. */
function replaceMessages(turns: Turn[]) {
  const { core, agents } = client.box;
  const { deliver } = core;
  core.deliver = () => {};
  core.past = Date.now();
  session.messages.length = 0;
  for (const [prompt, steps] of turns) agents.ask(session, prompt, steps);
  core.past = null;
  core.deliver = deliver;
  core.stream(session.id, 'transcriptStale');
}

test('todos that the agent wrote in a shape of its own leave the transcript standing', async () => {
  const todos = [
    { title: 'No content' },
    null,
    'Bare words',
    { content: 'Count the rows', status: 'pending' },
  ];
  replaceMessages([['Plan it', [{ call: 'todowrite', input: { todos } }, { say: 'It is planned.' }]]]);
  const { page } = client;
  await page.getByRole('region', { name: 'Todo' }).or(page.getByRole('alert')).first().waitFor();
  expect(await page.getByRole('alert').allTextContents()).toEqual([]);
  await page.getByText('It is planned.').waitFor();
  await page.getByText('Count the rows').waitFor();
});

test('a transcript that has grown at its head and is then replaced shows its new rows', async () => {
  const { box, page } = client;
  const turn = (answer: string): Turn => [
    'And now?',
    [read('a.ts'), { call: 'list', output: 'a\n'.repeat(40) }, { say: answer }],
  ];
  replaceMessages(
    Array.from({ length: 25 }, (_, at) => turn(`${'Words.\n\n'.repeat(12)}Answer ${at + 1} stands.`)),
  );
  const earlier = session.messages.splice(0, session.messages.length - 3);
  await page.getByText('Answer 25 stands.').waitFor();
  session.messages.unshift(...earlier);
  box.core.stream(session.id, 'transcriptStale');
  await page.getByText('Answer 24 stands.').waitFor();
  // The runs, then the calls in them.
  for (let depth = 0; depth < 2; depth++)
    await closed().evaluateAll((all: HTMLElement[]) => all.map(each => each.click()));

  replaceMessages([turn('All is new.')]);
  const top = () =>
    page.getByText('All is new.').evaluateAll(([row]) => row?.getBoundingClientRect().top ?? -1);
  await expect.poll(top).toBeGreaterThan(0);
  expect(await top()).toBeLessThan(await page.evaluate(() => innerHeight));
});

test('a long conversation shows its end after every turn', async () => {
  const { box, page } = client;
  const said = Array.from({ length: 120 }, (): Step[] => [{ say: 'Words.\n\n'.repeat(12) }, read('a.ts')]);
  replaceMessages([['Begin', [...said.flat(), { say: 'It has begun.' }]]]);
  await page.getByText('It has begun.').waitFor();
  // The newest hundred messages show. These take the place of rows and make but one themselves.
  const quiet = Array.from({ length: 12 }, (): Step[] => [{ think: 'Hm.' }, read('b.ts')]);
  const jump = page.getByRole('button', { name: 'Jump to latest' });
  for (let turn = 1; turn <= 6; turn++) {
    box.agents.ask(session, 'Go on', [...quiet.flat(), { say: `Turn ${turn} is over.` }]);
    const end = page.getByText(`Turn ${turn} is over.`);
    // Whoever has opened something stays with it.
    // On a busy machine the button may show for a moment, and go by itself.
    const reachEnd = async () => {
      if (await jump.isVisible()) await jump.click({ timeout: 1000 }).catch(() => {});
      return end.isVisible();
    };
    await expect.poll(reachEnd).toBe(true);
    await closed().evaluateAll((all: HTMLElement[]) => all.at(-1)?.click());
    // Until the list has measured what was opened, and would have lost its rows.
    await page.waitForTimeout(500);
    expect(await page.locator('[data-message-id]').count(), `rows after turn ${turn}`).toBeGreaterThan(0);
  }
});

test('a search leads to a message that is older than what was loaded', async () => {
  const { page } = client;
  const old = Array.from(
    { length: 140 },
    (_, at): Turn => [`Question ${at + 1}.`, [{ say: 'Yes.\n\n'.repeat(9) }]],
  );
  replaceMessages(old);
  await page.getByText('Question 140.').waitFor();
  await promptField(page).focus();
  await page.keyboard.press('Control+F');
  await page.getByPlaceholder('Search in conversations…').fill('Question 3.');
  await page.getByRole('dialog').getByText('Question 3.').waitFor();
  await page.keyboard.press('Enter');
  const found = page.locator('[data-message-id]').getByText('Question 3.');
  await found.waitFor();
  const top = async () => (await found.boundingBox())?.y ?? -1;
  await expect.poll(top).toBeGreaterThan(0);
  await page.waitForTimeout(500);
  expect(await top()).toBeGreaterThan(0);
  expect(await top()).toBeLessThan(await page.evaluate(() => innerHeight));
});

test('40,000 letters in one piece are laid out as quickly as any text', async () => {
  const { box, page } = client;
  const word = 'A'.repeat(40_000);
  const browser = await page.context().newCDPSession(page);
  await browser.send('Performance.enable', { timeDomain: 'threadTicks' });

  replaceMessages([[word, [{ say: `${word}\n\nThat was all.` }]]]);
  // Before the todo comes, which is tall enough to push every row out of the list.
  await page.getByText('That was all.').waitFor({ state: 'attached' });
  box.push({ kind: 'agentFile', payload: { remotePath: '/home/dev/a', name: word, size: 1 } });
  box.core.stream(session.id, 'todos', { active: [{ content: word, status: 'pending' }] });
  box.core.stream(session.id, 'sessionError', { message: word });
  await page.getByText('AI sent you a file').waitFor();
  await page.getByRole('region', { name: 'Todo' }).getByText('AAAA').waitFor();
  await page.getByText('⚠ AAAA').waitFor();
  await promptField(page).fill(word);

  // The processor's own time, so that a busy machine doesn't count. Each of them alone took 4 s and more.
  const { metrics } = await browser.send('Performance.getMetrics');
  expect(metrics.find(({ name }) => name === 'LayoutDuration')?.value).toBeLessThan(2);
});
