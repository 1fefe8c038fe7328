/** A plan runs out, and the ways on: another seat, the reset, another provider, an endpoint of one's own. */
import type { Locator, Page } from 'playwright-core';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { SIGN_IN_LINK } from '../box/answers/sign-ins.ts';
import type { Asked } from '../box/controls.ts';
import { tightPlans } from '../box/seats.ts';
import { expectAccessible } from '../support/axe.ts';
import { startPaired } from '../support/paired.ts';

/**
 * The helpers below read this at call time, default arguments included, so they can be declared
 * before a window has been started.
 */
let window: Awaited<ReturnType<typeof startPaired>>;

// Started anew before each test, since the tests use up limits, replace endpoints and stop
// sessions, and the next one must not find that.
beforeEach(async () => {
  window = await startPaired(tightPlans);
  await window.page.setViewportSize({ width: 1600, height: 900 });
  await window.page.getByRole('treeitem', { name: 'Deploy billing service' }).first().click();
});

afterEach(() => window?.stop());

/**
 * Playwright matches names by substring unless told otherwise, so without `exact` a search for
 * "Connect" would also find "Disconnect". Two visible matches make a click throw, which is what
 * `within` is there to prevent.
 */
const button = (name: string, within: Page | Locator = window.page) =>
  within.getByRole('button', { name, exact: true }).filter({ visible: true });
const region = (name: string) => window.page.getByRole('region', { name, exact: true });
/**
 * This is an assertion although it returns nothing: `waitFor` throws when the text does not become
 * visible in time. `first()` allows the text to stand in several places. A string matches as a
 * substring, whatever its case.
 */
const see = (text: string | RegExp, within: Page | Locator = window.page) =>
  within.getByText(text).first().waitFor();

/**
 * `fill` replaces what the field held and leaves it focused, so a wrong value needs no clearing
 * before the right one, and Enter lands in that field. The exact label keeps "API key" apart from
 * "API key (optional)".
 */
async function paste(label: string, text: string) {
  await window.page.getByLabel(label, { exact: true }).fill(text);
  await window.page.keyboard.press('Enter');
}

async function openAccounts() {
  await button('plan usage').click();
  await button('Manage seats').click();
  await region('Priya').waitFor();
}

test('a seat runs full: the user moves to another, and lets what was stopped go on at the reset', async () => {
  const { page, box } = window;
  // The limit is used up after the window has asked for its alerts, so the notice has to come from
  // a change under an open window.
  await box.waitForCall('usage:alerts');
  box.limits.use(100);
  await button('Keep going at reset').click();
  // One conversation is ticked, and the button further down counts it: "Resume 1 at reset".
  await page.getByRole('checkbox', { name: 'Resume Refactor auth middleware' }).check();
  await see('≈ 84k tokens re-read');
  await expectAccessible(page);
  await button('Resume 1 at reset').click();
  await box.waitForCall('usage-stopped:stamp-last-looked');
  // `count()` does not wait, hence the wait for a call just before it. One means that the notice
  // is not shown a second time.
  expect(await page.getByText('Mira has reached its 5-hour limit').count()).toBe(1);

  await button('plan usage').click();
  const table = page.getByRole('dialog', { name: 'Plan usage' });
  await table.getByRole('row', { name: 'Work · Mira' }).locator('[aria-describedby]').first().hover();
  await see(/^Resets /, page.getByRole('tooltip'));
  // This Escape is for the tooltip. The table has to outlive it, as the next steps press a button
  // inside it.
  await page.keyboard.press('Escape');
  await expectAccessible(page);
  await button('Use this seat', table.getByRole('row', { name: 'Priya' })).press('Enter');
  // Priya's seat gives the dial no reason to show, but the table is the user's to close.
  await see('Work · Priya', table);
  await page.keyboard.press('Escape');
  // Once the table is closed, the dial has nothing to show for Priya's seat, and its button leaves
  // the page.
  await button('plan usage').waitFor({ state: 'detached' });
  // Moving to another seat must not end a turn that is running, so no channel with "abort" in its
  // name may have been called.
  expect(box.calls.filter(({ channel }) => channel.includes('abort'))).toEqual([]);

  box.limits.reset();
  // The notice has to be gone first: the list of stopped conversations is read once, without
  // waiting.
  await page.getByText('Mira has reached').waitFor({ state: 'detached' });
  expect(box.state.usageStopped).toEqual([]);
});

test('an expired seat is signed back in, and a login of another organisation becomes an account', async () => {
  const { page, box } = window;
  await openAccounts();
  // Each sign-in that begins shows this link, so waiting for it tells that the field for the code
  // belongs to the new attempt.
  const link = page.locator(`a[href="${SIGN_IN_LINK}"]`);

  await button('Sign back in', region('Personal')).click();
  await link.waitFor();
  // A refused code ends the sign-in and leaves the seat as it was. Another code can be given after
  // "Try again" has begun a new one.
  await paste('Code from the page', 'wrong');
  await see('Home was not changed — start the sign-in again.');
  await button('Try again', page.getByRole('dialog', { name: 'Sign Home back in' })).click();
  await link.waitFor();
  await expectAccessible(page);
  await paste('Code from the page', 'a-code');
  await see('Signed back in as home@example.com', region('Claude'));

  await button('Add seat to Work').click();
  await link.waitFor();
  // The failure is set for one call. Unlike a wrong code, a lost connection leaves the sign-in
  // open, so the same code can be pasted again without starting over.
  box.fail('pty:write', 'network', 1);
  await paste('Code from the page', 'other');
  await see("Couldn't reach the server. Try again.");
  await paste('Code from the page', 'other');
  // The login belongs to another organisation than the account Work, so it is not added there as a
  // seat. The user is asked before it becomes an account.
  await button('Create new account').click();
  await see('Added the account “Northwind” — noor@example.com is signed in.');

  await button('Add Claude account').click();
  await button('I understand').click();
  await link.waitFor();
  await button('Cancel').click();
  // Four sign-ins were begun, and each has to end its terminal: the wrong code, the retry, the
  // added seat and the cancelled account. 1 + 1 + 1 + 1 = 4, and none is left pending.
  await expect.poll(() => box.calls.filter(({ channel }) => channel === 'pty:kill').length).toBe(4);
  expect(box.signIns.pending.size).toBe(0);
});

test('a provider is connected by its key, and an endpoint is probed, saved and priced, while agents work', async () => {
  const { page, box } = window;
  // A function, so that each expectation counts the calls made up to that moment.
  const restarts = () => box.calls.filter(({ channel }) => channel === 'opencode:restart').length;
  await openAccounts();
  await button('Connect', region('Kimi')).click();
  await paste('API key', 'sk-wrong');
  await see("That key didn't work. Try again.");
  await paste('API key', 'sk-secret-1');
  // The key has been accepted, but agents are at work, so the restart waits for consent. The count
  // stays at 0 until "Restart now" is pressed.
  await see(/will end every agent turn/, region('Kimi'));
  await expectAccessible(page);
  expect(restarts()).toBe(0);
  await button('Restart now').click();
  await button('Disconnect', region('Kimi')).waitFor();

  await page.getByLabel('Name', { exact: true }).fill('Lab Server');
  // The spaces around the address are deliberate: the box is expected to hold it without them at
  // the end.
  await page.getByLabel('Base URL').fill(' https://new.example.com/v1 ');
  // The endpoint's refusal repeats the key that was sent. The page has to show dots in its place,
  // so a message from outside can't put the key on the screen.
  const refusal = { ok: false, error: 'unauthorized', detail: 'no such key: sk-secret-2' } as const;
  // `answer` returns a function that takes the prepared answer back. Until it is called, every
  // probe is refused.
  const refusing = box.answer('opencode:discover-models', () => refusal);
  await paste('API key (optional)', 'sk-secret-2');
  await see('The endpoint rejected the key: no such key: ••••');
  refusing();
  await button('Probe endpoint').click();
  await button('None').waitFor();
  // An Enter that is held from the probe saves nothing: here it would ask about the clash.
  await page.getByRole('heading', { name: 'Add endpoint' }).click();
  await page.keyboard.down('Enter');
  await page.getByRole('button', { name: /^Save \d+ models/ }).focus();
  // A second `down` without an `up` between is sent by Playwright as a repeat, so the button gets
  // a key that is still held and not a fresh press.
  await page.keyboard.down('Enter');
  await page.keyboard.up('Enter');
  await button('None').click();
  expect(await button('Replace').count()).toBe(0);
  // With nothing ticked, the filter leaves three models, "All 3" ticks just those, and the button
  // for saving counts the same 3.
  await page.getByLabel('Filter models').fill('coder');
  await button('All 3').click();
  await button('Save 3 models').click();
  await see('Replace that endpoint and its key?');
  // While the question stands, the old endpoint is untouched: it still has no key.
  expect(box.state.access.endpoints[0]?.apiKey).toBeUndefined();
  await expectAccessible(page);
  await button('Replace').click();
  await see(/will end every agent turn/);
  // The 1 is the restart for Kimi. Saving the endpoint needs one of its own, which again waits for
  // consent, and "Later" leaves the count where it is.
  expect(restarts()).toBe(1);
  await button('Later').click();
  await see('An opencode restart is needed');
  expect(restarts()).toBe(1);
  await button('Probe endpoint').waitFor();
  // `toMatchObject` also compares the length of an array, so this proves that the new endpoint has
  // taken the place of the old one and does not stand beside it.
  expect(box.state.access.endpoints).toMatchObject([
    { baseURL: 'https://new.example.com/v1', apiKey: 'sk-secret-2' },
  ]);
  // The common beginning covers both keys, sk-secret-1 and sk-secret-2.
  expect(await page.content()).not.toContain('sk-secret');

  await page.getByRole('button', { name: /No prices.*3 models/ }).click();
  await button('Set prices').first().click();
  await page.getByLabel('Input', { exact: true }).fill('0.4');
  // Enter comes while "Cache read" is still empty, so the prices are refused. The two rates
  // already typed stay, and filling in the third is enough to save.
  await paste('Output', '1.6');
  await see('Enter a number of dollars');
  await paste('Cache read', '0.04');
  await see('lab-coder-32b · Prices saved.');

  box.answer('opencode:set-providers', () => ({ ok: false, error: 'The file is read-only.' }));
  const model = region('Lab Server').getByRole('checkbox', { name: 'lab-coder-7b' });
  await model.click();
  await see('The file is read-only.');
  // The box has refused the change, so the tick that was taken away has to come back: a checkbox
  // shows what the box holds, not what was clicked.
  expect(await model.isChecked()).toBe(true);
});

test('answers get lost, and the accounts card still says what the box holds', async () => {
  const { page, box } = window;
  const { access } = box.state;
  await openAccounts();
  // The box does its work first, and then its reply is exchanged for null. Its state has changed,
  // but the window isn't told. With `action` given, requests for other actions on the same channel
  // keep their replies.
  const lose = (channel: Asked, action?: string) =>
    box.intercept(channel, async ({ args: [request] }, answer) => {
      const reply = await answer();
      return action && (request as { action?: string }).action !== action ? reply : null;
    });
  // The texts are compared and not their number, so a failure prints the complaint itself.
  const expectNoComplaint = async () => expect(await page.getByRole('alert').allTextContents()).toEqual([]);

  lose('accounts:set-active');
  await button('Use this seat', region('Priya')).click();
  await see('All conversations now use Priya');
  await see('in use', region('Priya'));

  lose('models:set-price');
  await page.getByRole('button', { name: /No prices/ }).click();
  await button('Set prices').first().click();
  for (const rate of ['Input', 'Output', 'Cache read'])
    await page.getByLabel(rate, { exact: true }).fill('0.4');
  await page.keyboard.press('Enter');
  await page.getByLabel('Input', { exact: true }).waitFor({ state: 'detached' });
  // Closing the window asks about nothing.
  const closes = () => page.evaluate(() => dispatchEvent(new Event('beforeunload', { cancelable: true })));
  await expect.poll(closes).toBe(true);

  // Two windows: what the other one has ticked stays ticked, and what it has removed isn't made anew.
  lose('opencode:set-providers');
  const lab = region('Lab server');
  // Written straight into the box's state and not announced, so the page still shows the older
  // list when the next tick is changed.
  access.endpoints[0]!.enabledModels.push('mystery-9b');
  access.endpoints[0]!.apiKey = 'sk-secret-1';
  const model = lab.getByRole('checkbox', { name: 'lab-coder-32b' });
  await model.click();
  await lab.getByRole('checkbox', { name: 'mystery-9b' }).waitFor();
  await expect.poll(() => model.count()).toBe(0);
  // The box must lose the one model unticked here, and keep the key that the page was not told of.
  // Sending back the page's older copy of the endpoint would fail this.
  expect(access.endpoints[0]!.enabledModels).not.toContain('lab-coder-32b');
  expect(access.endpoints[0]!.apiKey).toBe('sk-secret-1');
  await button('Refresh', lab).click();
  await see('2 of 6 selected', lab);
  await expectNoComplaint();
  // What stands under a subscription's id is the provider's own, and not for removal.
  access.endpoints.push({ ...access.endpoints[0]!, id: 'openai', name: 'Own entry' });
  access.endpoints.push({ ...access.endpoints[0]!, id: 'old', name: 'Old gateway' });
  // The first button asks, the second confirms. Their exact names keep them apart, as "Remove" is
  // part of both.
  await button('Remove Lab server', lab).click();
  await button('Remove', lab).click();
  await lab.waitFor({ state: 'detached' });
  await expectNoComplaint();

  // A row that gets no answer says so, and holds up no other.
  const old = region('Old gateway');
  await old.waitFor();
  expect(await region('Own entry').count()).toBe(0);
  // From here until `removal.end()` the removal gets no answer. All the steps between show that
  // other rows go on working meanwhile.
  const removal = box.hold('opencode:set-providers');
  await button('Remove Old gateway', old).click();
  await button('Remove', old).click();
  await see('Waiting for your box', old);
  // Also to whoever has looked elsewhere: a second removal would restart the engine for nothing.
  for (const name of ['Files', 'Accounts']) await page.getByRole('tab', { name }).click();
  await see('Waiting for your box', old);

  // A row is as the box tells it, unless it was disconnected since.
  const claude = region('Claude');
  // The event makes the page ask for its rows again, which is how a changed answer gets on the
  // screen.
  const readAnew = () => box.push({ kind: 'accounts.updated', payload: {} });
  const more = { text: 'Room for another', tone: 'ok', control: 'connect' };
  const offering = box.answer('accounts:row-states', () => ({ rows: { anthropic: more } }));
  readAnew();
  await see('Room for another', claude);
  await button('Connect', claude).waitFor();
  offering();
  readAnew();
  lose('opencode:provider-auth', 'disconnect');
  await button('Disconnect', claude).click();
  // Disconnecting takes two clicks, and the words for the rows are held back before the second.
  // The row has to offer "Connect" without them, though the reply to the disconnection is lost as
  // well.
  const words = box.hold('accounts:row-states');
  await button('Disconnect', claude).click();
  await button('Connect', claude).waitFor();
  words.end();
  await see('Not connected', claude);
  removal.end();
  await old.waitFor({ state: 'detached' });
  await expectNoComplaint();

  // The restart goes on when its card is closed. It ends nobody's turn.
  for (const session of box.state.sessions.values()) box.agents.stop(session);
  await button('Connect', region('Kimi')).click();
  const restart = box.hold('opencode:restart');
  await paste('API key', 'sk-secret-1');
  // The card may be closed once the restart has been asked for. Closing it sooner would test a
  // restart that had not begun.
  await restart.arrived();
  await button('Close', region('Kimi')).click();
  restart.end();
  await button('Disconnect', region('Kimi')).waitFor();

  // This name leads to the id "openai", which belongs to a subscription. The name also has to
  // survive a visit to another tab, as a draft that was not saved.
  await page.getByLabel('Name', { exact: true }).fill('OpenAI');
  await see('A subscription has this id.');
  await page.getByRole('tab', { name: 'Files' }).click();
  await page.getByRole('tab', { name: 'Accounts' }).click();
  expect(await page.getByLabel('Name', { exact: true }).inputValue()).toBe('OpenAI');
});
