/** Sessions that are only read: one that came before the window's own, and a background job's. */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { PROPOSE_PLAN } from '../box/agents/unscripted.ts';
import { addProject } from '../box/fixtures.ts';
import type { ChatSession } from '../box/state.ts';
import { promptField, startPaired } from '../support/paired.ts';

/**
 * Both tests share this client. The first uses up "Billing", the second works with "Prices", so
 * they don't disturb each other.
 */
let client: Awaited<ReturnType<typeof startPaired>>;
let old: ChatSession;
let parent: ChatSession;

beforeAll(async () => {
  client = await startPaired(agents => {
    // The sessions come back in the order of their names, so old is "Billing" and parent is
    // "Prices".
    [old, parent] = addProject(agents, 'infra', 'main', ['Billing', 'Prices']) as [ChatSession, ChatSession];
    // Their prompt caches have gone cold since.
    agents.core.past = Date.now() - 9 * 3_600_000;
    for (const session of [old, parent]) agents.ask(session, 'Begin', [{ say: 'Long ago.' }]);
    // Ends the shifted time. What is asked from here on counts as happening now, not nine hours
    // ago.
    agents.core.past = null;
  });
});
afterAll(() => client?.stop());

const shown = (text: string | RegExp) => client.page.getByText(text).filter({ visible: true }).first();
const button = (name: string) =>
  client.page.getByRole('button', { name, exact: true }).filter({ visible: true });
const row = (name: string) => client.page.getByRole('treeitem', { name }).first();
/**
 * The title depends on whether the cache has gone cold, so either beginning will do.
 */
const figures = () => client.page.getByTitle(/^(Context usage|Cache cold)/).filter({ visible: true });

/** What could change the session, by its name. */
async function offers(): Promise<string[]> {
  const { page } = client;
  // Some offers stand only in the dialog of the figures. It is opened, read once its contents are
  // there, and closed again so that it covers nothing afterwards.
  await figures().click();
  await shown('Cache read').waitFor();
  const inFigures = await page.getByRole('dialog').getByRole('button').allTextContents();
  await page.keyboard.press('Escape');
  const field = (await promptField(page).count()) > 0 ? ['the field'] : [];
  const others = await Promise.all(
    ['Session actions', 'Build here'].map(async name => ((await button(name).count()) > 0 ? [name] : [])),
  );
  // The order is fixed: the field, the dialog's buttons, then the others. A session that is only
  // read gives an empty list.
  return [...field, ...inFigures, ...others.flat()];
}

test('a previous session offers only the way back', async () => {
  const { box, page } = client;
  await row('Billing').click();
  await shown('Long ago.').waitFor();
  // The full list comes first. It proves that offers() finds these things, so the empty lists
  // below mean something.
  expect(await offers()).toEqual(['the field', 'Hand off', 'Clear session', 'Session actions']);
  await figures().click();
  await button('Hand off').click();
  // This puts a new session in the place of "Billing", which from then on is a previous one.
  await button('Clear & start').click();
  await shown('I have read the handoff').waitFor();
  await button('Session actions').click();
  await page.getByRole('menuitem', { name: 'Billing' }).click();
  // The handoff's notes quote it.
  await shown(/^Long ago\.$/).waitFor();
  expect(await offers()).toEqual([]);
  // Another window may have it go on.
  box.agents.ask(old, 'Plan the move', PROPOSE_PLAN);
  await shown('Asking…').waitFor();
  // Even a session that is waiting for an answer offers nothing here while it is looked at as a
  // previous one.
  expect(await offers()).toEqual([]);
  await button('Back to current').click();
  await promptField(page).waitFor();
});

test('a background job is watched until it ends', async () => {
  const { box, page } = client;
  // One request with its steps. The hold keeps the job running until "audit" is released below.
  const plan: [string, { hold: string }[]][] = [['Look', [{ hold: 'audit' }]]];
  box.agents.startJob(parent, { job: 'Audit', plan, result: 'All is well.' });
  await row('Audit').click();
  await button('Stop').waitFor();
  // count() does not wait, so it comes after the Stop button, which shows that the job's view is
  // there.
  expect(await promptField(page).count()).toBe(0);
  await button('Go to parent').click();
  await page.getByTitle('infra / Prices').filter({ visible: true }).waitFor();
  await row('Audit').click();
  box.release('audit');
  // The same view gets its field once the job has ended, without another click.
  await promptField(page).waitFor();
});
