/** Whatever happens to the line or the box, the window says so, comes back by itself, and is right again. */
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { sessionOwners } from '../../src/renderer/rules/place.ts';
import { isBlockingKind } from '../../src/renderer/rules/rail.ts';
import { waitingFor } from '../box/core.ts';
import { workday } from '../box/fixtures.ts';
import { reply } from '../box/line.ts';
import { bash } from '../box/script.ts';
import { readStore } from '../support/page-store.ts';
import { promptField, startPaired } from '../support/paired.ts';

let client: Awaited<ReturnType<typeof startPaired>>;
let page: Page;
/**
 * Numbers the new names, so that each call of workOn() really changes something.
 */
let changes = 0;

beforeAll(async () => {
  client = await startPaired(workday);
  ({ page } = client);
  // The reload lets the page start under the installed clock. Its timers then obey fastForward(),
  // and a night passes in a moment.
  await page.clock.install();
  await page.reload();
  await isRight();
});

afterAll(() => client?.stop());

const text = (words: string | RegExp) => page.getByText(words).filter({ visible: true }).first();

/** What the sidebar tells of a session. That a run has ended is news only where nobody looks. */
const line = (session: string, works: boolean, waitsFor: unknown, hasAge: boolean) =>
  [session, works && 'works', isBlockingKind(waitsFor) && waitsFor, hasAge && 'has an age'].join(' ');

/**
 * What the window believes, in the same shape that real() gives for the box, so the two can be
 * compared whole.
 */
const held = async () => {
  const { projects, liveRunning, status, runEpoch, jobs, accounts } = await readStore(page);
  const sessions = [...sessionOwners(projects)].map(([id, { project, window }]) => {
    // A window whose status has not come yet gives a line without details, which then differs from
    // the box's instead of throwing.
    const { attentionKind, lastMessageAt } = status[project]?.[window] ?? {};
    return line(id, liveRunning[id] === true, attentionKind, Boolean(lastMessageAt));
  });
  return { projects, sessions, accounts, jobs: Object.keys(jobs).sort(), epoch: runEpoch.epoch };
};
/**
 * What is true, read straight from the box. It gives each session an age, so the window must have
 * learnt of a last message for each of them.
 */
const real = () => {
  const { core, state } = client.box;
  const projects = core.projects();
  const sessions = [...sessionOwners(projects).keys()].map(id => {
    const session = core.session(id);
    return line(id, session.running, waitingFor(session), true);
  });
  // Sorted on both sides, because the order in which jobs were learnt of says nothing.
  const jobs = [...state.jobs.values()].map(({ childSessionID }) => childSessionID).sort();
  return { projects, sessions, accounts: state.providers, jobs, epoch: core.epoch };
};
/**
 * Tries again for up to 40 seconds and reads both sides anew each time, as the box may still be
 * moving. It passes as soon as they agree once.
 */
const isRight = () => vi.waitFor(async () => expect(await held()).toEqual(real()), 40_000);

/** The box works on while nobody listens: a name changes, one agent stops, another begins and waits. */
function workOn() {
  const { agents, core, state } = client.box;
  changes += 1;
  // The first and the third project; the second is left alone.
  const [infra, , marketing] = state.projects;
  infra!.windows[1]!.name = `Rotate keys, ${changes}`;
  core.projectsChanged();
  // A session with a parent is a background job and is passed over. If none is running, nothing is
  // stopped.
  const stopping = [...state.sessions.values()].find(({ running, parentId }) => running && !parentId);
  if (stopping) agents.stop(stopping);
  // Takes the first idle session of the third project. There has to be one left at each call, as
  // the next line relies on it.
  const [next] = marketing!.windows.flatMap(({ opencodeSessionId }) => {
    const session = state.sessions.get(opencodeSessionId ?? '');
    return session && !session.running ? [session] : [];
  });
  agents.ask(next!, 'Go on', [bash('npm run publish', '', { needs: { permission: 'bash' } })]);
}

test('a line that is down for a minute, or for a night', async () => {
  const { box } = client;
  // After one minute the window is still trying. After eleven it has given up and says so.
  for (const [minutes, words] of [
    [1, /^Reconnecting…/],
    [11, 'Connection lost — stopped retrying. Click Retry now to try again.'],
  ] as const) {
    await box.goOffline();
    await text(/^Reconnecting…/).waitFor();
    // Happens while the line is down, so the window can't have heard of it and has to ask on its
    // return.
    workOn();
    await page.clock.fastForward(minutes * 60_000);
    await text(words).waitFor();
    await box.comeBack();
    // In the second round nobody clicks "Retry now": the window finds the box again although it
    // had stopped trying.
    await text(words).waitFor({ state: 'detached' });
    await isRight();
  }
});

test('a box that is away at the start', async () => {
  const { box } = client;
  await box.goOffline();
  // After the reload the window has no connection to fall back on, and must catch up once the box
  // is there.
  await page.reload();
  await text(/^Reconnecting…/).waitFor();
  workOn();
  await box.comeBack();
  await isRight();
});

test('a box that falls silent', async () => {
  // The sockets fall silent without a word of it to the window, which has to notice by the passing
  // of time.
  client.box.silenceSockets();
  workOn();
  // A little over a minute on the page's clock, after which the window must have stopped relying
  // on the silent connection.
  await page.clock.fastForward(61_000);
  await isRight();
});

test('a box that starts anew', async () => {
  client.box.restart();
  workOn();
  // The epoch is part of the comparison, so the window has to hold the one that the box has after
  // its new start.
  await isRight();
});

test('a gateway that answers in the box’s place, with a status that has no words', async () => {
  const { box } = client;
  // A status without words is shown by its number, unless the window has a sentence of its own for
  // it, as it has for 520.
  for (const [status, words] of [
    [420, /HTTP 420/],
    [520, /it didn't reach your box/],
  ] as const) {
    const refuse = box.intercept('opencode:prompt', async () => reply(status, null));
    await promptField(page).fill(`Answered with ${status}`);
    await promptField(page).press('Enter');
    await text(words).waitFor();
    // Ends this answer before the next round sets its own.
    refuse();
    // What was refused must still stand in the field, so that it can be sent again.
    expect(await promptField(page).inputValue()).toBe(`Answered with ${status}`);
  }
});

test('a box that has forgotten this device', async () => {
  const { box } = client;
  box.revokeTokens();
  workOn();
  await text('Your box no longer accepts this device.').waitFor();
  await page.getByRole('button', { name: 'Pair again' }).click();
  // The address is known, so the code is all there is to type.
  await page.getByLabel('Pairing code').and(page.locator(':focus')).waitFor();
  // Typed without a click, which works only because the field for the code already has the focus.
  await page.keyboard.type(box.pairing.newCode());
  await page.keyboard.press('Enter');
  await page.getByRole('button', { name: 'Next' }).click();
  await page.getByRole('button', { name: 'Start using Brelo' }).click();
  // The changes made while the device was shut out must have arrived too.
  await isRight();
});

test('a box in the middle of an upgrade', async () => {
  const { box } = client;
  // Set before the reload, so the window starts while the upgrade is half done.
  box.upkeep.reach('copy', 0.5);
  await page.reload();
  const gate = page.getByRole('dialog', { name: 'Upgrading your box' });
  await gate.waitFor();
  workOn();
  box.restart();
  box.upkeep.complete();
  await gate.waitFor({ state: 'detached' });
  await isRight();
  // Beyond the lists, the conversation itself has to be readable again.
  await text('Now the staging database.').waitFor();
});

test('a box from before this client', async () => {
  const { box } = client;
  box.behaveOld();
  // No count is given and the failure is never taken back, so it lasts. A test added after this
  // one would meet the same old box.
  box.fail('delegate:list', 'unknown rpc channel delegate:list');
  box.restart();
  workOn();
  await text(/is not supported by this app/).waitFor();
  // Saying that something is not supported must not keep the rest from being right.
  await isRight();
});
