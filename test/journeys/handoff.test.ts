/** A conversation goes on in a fresh session and loses nothing on the way; its window is named after it. */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { addProject } from '../box/fixtures.ts';
import type { ChatSession } from '../box/state.ts';
import { expectAccessible } from '../support/axe.ts';
import { promptField, startPaired } from '../support/paired.ts';

/**
 * Shared by all tests of the file, which therefore each work in a session of their own.
 */
let client: Awaited<ReturnType<typeof startPaired>>;
let sessions: ChatSession[];

beforeAll(async () => {
  client = await startPaired(agents => {
    // Gives "command committed", "command sync" and so on. The table test finds its session by
    // this title, so the words must match its rows.
    const ways = ['command', 'pill', 'agent'].flatMap(way => [`${way} committed`, `${way} sync`]);
    sessions = addProject(agents, 'infra', 'main', [...ways, 'Edited', 'Unnamed']);
    // Turns asked while `past` is set belong to a minute ago. The last session, "Unnamed", gets no
    // turn here, because the naming test needs its first one.
    agents.core.past = Date.now() - 60_000;
    for (const session of sessions.slice(0, -1)) {
      agents.ask(session, 'Begin', [{ say: 'Long ago.' }, { say: 'That is all.' }]);
    }
    agents.core.past = null;
  });
});

afterAll(() => client?.stop());

const shown = (text: string | RegExp) => client.page.getByText(text).filter({ visible: true }).first();
/**
 * Takes the last button of that name in document order, whereas `shown` takes the first visible
 * text.
 */
const press = (name: string | RegExp) => client.page.getByRole('button', { name }).last().click();
const written = () => promptField(client.page).inputValue();

async function open(name: string) {
  await client.page.getByRole('treeitem', { name }).first().click();
  // Waits for the title of the chat itself, so that the next step can't act on the one that was
  // open before.
  await client.page.getByTitle(`infra / ${name}`).filter({ visible: true }).waitFor();
}

async function send(text: string) {
  await promptField(client.page).fill(text);
  await client.page.keyboard.press('Enter');
}

/**
 * Each way ends once its handoff stands in the chat, which is where the shared test goes on with
 * "Clear & start". The agent's way runs a turn of its own, so it also waits until the field asks
 * for the next task.
 */
const WAYS = {
  async command() {
    await send('/handoff ship the parser');
    await shown('Goal. ship the parser').waitFor();
  },
  async pill() {
    await client.page.getByTitle('Context usage').filter({ visible: true }).click();
    await press('Hand off');
    await shown('from Hand off button').waitFor();
  },
  async agent() {
    client.box.script([{ handoff: 'Go on' }, { say: 'Over to you.' }]);
    await send('Is there room?');
    await shown('from agent').waitFor();
    await client.page.getByPlaceholder('next task…').filter({ visible: true }).waitFor();
  },
};

test.each([
  ['command', 'committed'],
  ['command', 'sync'],
  ['pill', 'committed'],
  ['pill', 'sync'],
  ['agent', 'committed'],
  ['agent', 'sync'],
] as const)('handed off by %s, with "%s" told first', async (way, first) => {
  const { box, page } = client;
  const name = `${way} ${first}`;
  const selection = { providerID: 'openai', modelID: 'gpt-5.4' };
  // The choice of model is stored under the id of the old session. The successor has another id,
  // so it has to be carried over, which is checked further down.
  box.state.modelPrefs.sessions[sessions.find(({ title }) => title === name)!.id] = selection;
  box.push({ kind: 'model-prefs.updated', payload: {} });
  await open(name);
  await WAYS[way]();
  await promptField(page).fill('Half a');
  // The name differs from row to row, so that the chip found below can't be one left by an earlier
  // row in the same client.
  const file = { name: `${way}-${first}.txt`, mimeType: 'text/plain', buffer: Buffer.from('x') };
  // The wait for the file chooser has to be in place before the click that opens it.
  const [chooser] = await Promise.all([page.waitForEvent('filechooser'), press(/attach/i)]);
  await chooser.setFiles(file);
  const chip = page.getByTitle(`/${file.name}`).filter({ visible: true });
  await chip.waitFor();

  // Holds the client's request for fresh lists, and the gate named after the session holds the box
  // between its two announcements. With "committed" first, the test goes on when the lists have
  // been asked for; with "sync" first, when the successor's opening words are already visible.
  const lists = box.hold('sync:snapshot');
  box.handoffs.first = first;
  box.handoffs.between = () => box.agents.gate(name);
  await press('Clear & start');
  if (first === 'committed') await lists.arrived();
  else await shown('I have read the handoff').waitFor();
  await promptField(page).click();
  // A click may put the caret anywhere in "Half a". End makes sure that the result reads "Half a
  // thought", typed while the handoff is still under way.
  await page.keyboard.press('End');
  await page.keyboard.type(' thought');
  box.release(name);
  await shown('I have read the handoff').waitFor();
  lists.end();
  const successor = box.state.handoffs.at(-1)!.successorId!;
  await expect.poll(() => box.state.modelPrefs.sessions[successor]).toMatchObject(selection);

  await press('Session actions');
  await page.getByRole('menuitem', { name }).click();
  await shown(`Viewing a previous session — ${name} (read-only)`).waitFor();
  await shown('Long ago.').waitFor();
  // The old session is only for reading, so no prompt field may be there. The button that leads
  // back has another label when the agent itself handed off.
  expect(await promptField(page).count()).toBe(0);
  await press(way === 'agent' ? 'Open session' : 'Back to current');
  // Both the text and the attached file must have outlived the change of session and the visit to
  // the old one.
  expect([await written(), await chip.count()]).toEqual(['Half a thought', 1]);
});

test('a handoff that failed is written again, and edited in a new session before it is sent', async () => {
  const { box, page } = client;
  // The box still has the order and the gate of the last table row. Without this reset, the
  // handoff here would wait for a release that nobody gives.
  box.handoffs.first = 'sync';
  box.handoffs.between = async () => {};
  await open('Edited');
  await send('/handoff fail');
  await shown("The model didn't answer in time.").waitFor();
  await expectAccessible(page);
  await press('Retry');
  await press('Edit first');
  // Limited to the article and to the exact name, since `press` would take the last button on the
  // page whose name merely contains these words.
  await page.getByRole('article').getByRole('button', { name: 'New session', exact: true }).click();
  await press('Carried-over context');
  await shown('This session goes on from Edited.').waitFor();
  // The handoff text waits in the field of the new session and hasn't been sent.
  expect(await written()).toMatch(/^\*\*Goal\.\*\* Go on with "Edited"/);
  await expectAccessible(page);
  box.script([{ say: 'Taken up.' }]);
  await send('Go on');
  await shown('Carried-over context').waitFor({ state: 'hidden' });
});

test('a window is named after its first turn, and again after the fifth', async () => {
  const { box, page } = client;
  box.state.config.autoRenameSessions = true;
  box.core.configChanged();
  // Leaves the session without a title, while its window is still found as "Unnamed".
  sessions.at(-1)!.title = '';
  await open('Unnamed');
  // Both the answer and the placeholder are awaited before the next message, so that the five
  // messages count as five separate turns.
  for (const turn of [1, 2, 3, 4, 5]) {
    box.script([{ say: `Done with ${turn}.` }]);
    await send(`mend bug ${turn}`);
    await shown(`Done with ${turn}.`).waitFor();
    await page.getByPlaceholder('next task…').filter({ visible: true }).waitFor();
  }
  await page.getByRole('treeitem', { name: 'Mend bug 5' }).first().waitFor();
  const asked = (channel: string) =>
    box.calls.filter(call => call.channel === channel).map(({ args }) => args[0]);
  const renames = asked('tmux:rename-window') as { windowIndex: number }[];
  // Eight sessions were made, so "Unnamed" has window index 7. Renames of other windows are left
  // out.
  expect(renames.filter(({ windowIndex }) => windowIndex === sessions.length - 1)).toMatchObject([
    { newName: 'Mend bug 1' },
    { newName: 'Mend bug 5' },
  ]);
  // Counted over all calls to the box since it started: the window was renamed twice, but a title
  // was generated only once.
  expect(asked('opencode:generate-title')).toHaveLength(1);
});
