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
  const closed = page.getByRole('region', { name: 'Transcript' }).getByRole('button', { expanded: false });
  // The runs, then the calls in them.
  for (let depth = 0; depth < 2; depth++)
    await closed.evaluateAll((all: HTMLElement[]) => all.map(each => each.click()));

  replaceMessages([turn('All is new.')]);
  const top = () =>
    page.getByText('All is new.').evaluateAll(([row]) => row?.getBoundingClientRect().top ?? -1);
  await expect.poll(top, { timeout: 15_000 }).toBeGreaterThan(0);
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
