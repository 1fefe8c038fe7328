/** Who clicks in the middle of a text goes on in it; Tab and Escape go on from what was clicked. */
import type { Locator } from 'playwright-core';
import { afterEach, expect, test } from 'vitest';
import { bash } from '../box/script.ts';
import { desksOf } from '../support/desks.ts';
import { promptField, type startPaired } from '../support/paired.ts';
import { openChat, startChats } from '../support/three-chats.ts';

/**
 * Set by start() in each test rather than once for the file. The question mark in the hook covers
 * a first start that failed before there was anything to stop.
 */
let client: Awaited<ReturnType<typeof startPaired>>;
afterEach(() => client?.stop());

/**
 * Looked up anew on each call, because each test has a client, and so a page, of its own.
 */
const field = () => promptField(client.page);
/**
 * A string matches any part of a name in either case, so a pattern with ^ is used where the
 * beginning has to fit.
 */
const button = (name: string | RegExp) =>
  client.page.getByRole('button', { name }).filter({ visible: true }).first();
/**
 * The texts of the prompts that reached the box, in the order of their calls. What merely stands
 * in the field is not among them.
 */
const sent = () =>
  client.box.calls
    .filter(({ channel }) => channel === 'opencode:prompt')
    .map(({ args }) => (args[0] as { text: string }).text);

/** Also while it is disabled, as "Fast mode" is. */
const press = (control: Locator) => control.click({ force: true });

async function start() {
  client = await startChats();
  return client;
}

/**
 * The tests type right after this with the bare keyboard, which goes to whatever has the focus.
 * Without the wait for it the first letters could be lost.
 */
async function open(name: string) {
  await openChat(client.page, name);
  await expect.poll(() => field().evaluate(input => input === document.activeElement)).toBe(true);
}

// Four interruptions in a row: a checkbox, a pin in the sidebar, the plan button and an open
// question. The list at the end would show a sentence that was split, cut short or sent too early.
test('a sentence stays in one piece, whatever is clicked in the middle of it, and the keys of a form stay its own', async () => {
  const { box, page } = await start();
  await page.keyboard.press('Control+t');
  await page.getByRole('textbox', { name: 'Prompt' }).click();
  await page.keyboard.type('Half a');
  await page.getByText('worktree', { exact: true }).click();
  // The box stands before the text.
  await page.keyboard.press('Tab');
  // These letters reach the text only if Tab has led from the clicked box back into it.
  await page.keyboard.type(' sentence');
  expect(sent()).toEqual([]);
  await page.keyboard.press('Enter');
  await box.waitForCall('opencode:prompt');

  await open('Billing');
  // Once its rows were walked by keys, the sidebar has a focus of its own.
  await page.keyboard.press('Shift+F6');
  // Puts the focus among the rows, so that the coming click into the field has to win it back from
  // the sidebar.
  await page.keyboard.press('ArrowDown');
  await field().click();
  await page.keyboard.type('Write');
  await page.getByRole('treeitem', { name: 'Key rotation' }).first().hover();
  await button(/^Pin /).click();
  await page.keyboard.type(' on');
  await page.keyboard.press('Enter');
  await expect.poll(sent).toEqual(['Half a sentence', 'Write on']);

  await open('Key rotation');
  await page.keyboard.type('Look at the page');
  await button(/^Plan/).click();
  // Five steps to the left, one for each character of " page". The caret then stands behind "the",
  // and " login" makes it "Look at the login page". A caret thrown to the end by the click on the
  // plan button would give another text.
  for (const _ of ' page') await page.keyboard.press('ArrowLeft');
  await page.keyboard.type(' login');
  await page.keyboard.press('Enter');
  // The click must also have done its own work: the prompt goes out with the plan agent.
  await box.waitForCall('opencode:prompt', ({ agent }) => agent === 'plan');

  await open('Newsletter');
  box.script([
    { ask: [{ header: 'Day', question: 'When?', options: [{ label: 'Friday' }, { label: 'May' }] }] },
  ]);
  await page.keyboard.type('Send it out');
  await page.keyboard.press('Enter');
  const option = page.getByText('May', { exact: true }).filter({ visible: true }).last();
  await option.waitFor();
  await field().click();
  // An unsent text stands in the field while the question is open. Enter after the click on the
  // option has to answer the question and leave this text where it is.
  await page.keyboard.type('Half a thought');
  await option.click();
  await page.keyboard.press('Enter');
  const { args } = await box.waitForCall('opencode:question-reply');
  expect(JSON.stringify(args)).toContain('May');
  // "Half a thought" is missing here on purpose, as that Enter belonged to the question.
  expect(sent()).toEqual(['Half a sentence', 'Write on', 'Look at the login page', 'Send it out']);
});

test('after a click beside an empty field Space allows nothing, and Escape stops no agent', async () => {
  const { box, page } = await start();
  await open('Billing');
  // The command needs a permission, so the agent stops at a card whose "Allow once" a stray Space
  // could press.
  box.script([bash('rm -rf build', '', { needs: { permission: 'bash' } })]);
  await page.keyboard.type('Tidy up');
  await page.keyboard.press('Enter');
  await button('Allow once').waitFor();
  // Until then no key reaches a card that has just come.
  await page.waitForTimeout(600);
  for (const name of [/^Plan/, /^Fast mode/]) {
    await field().click();
    await press(button(name));
    await page.keyboard.press('Tab');
    await page.keyboard.press('Space');
  }

  const { open: openCto, field: ctoField, channel } = desksOf(client)['the CTO']!;
  await openCto();
  // The hold is never released, so the agent is still at work whenever Escape is pressed below.
  box.script([{ say: 'On it.' }, { hold: 'look' }]);
  await ctoField().fill('Look');
  await page.keyboard.press('Enter');
  await box.waitForCall(channel);
  await button('Stop').waitFor();
  for (const name of ['Work inspector', 'Fast mode']) {
    await ctoField().click();
    await press(button(name));
    await page.keyboard.press('Escape');
  }
  await ctoField().fill('Half a');
  await button('Search sessions').click();
  // Who has closed something by a double press stops nothing by it.
  await page.keyboard.press('Escape');
  await page.keyboard.press('Escape');
  // Gathers permission replies as well as stops, so one check covers both halves of the test.
  const undone = () => box.calls.filter(({ channel }) => /permission-reply|abort|interrupt/.test(channel));
  // An empty list would pass at once, so a call that is still on its way gets time to arrive.
  await page.waitForTimeout(300);
  expect(undone()).toEqual([]);
  // With nothing left to close, the same key does stop the agent. This shows that the empty list
  // before was not due to a dead key.
  await page.keyboard.press('Escape');
  await expect.poll(undone).toHaveLength(1);
});

test('what was pressed in vain or has gone leads no word and no Tab into the prompt', async () => {
  const { page } = await start();
  await open('Billing');
  await page.keyboard.type('Half a');
  await button('secrets').click();
  await button('+ Add secret').click();
  await page.keyboard.type('API');
  await press(button('Save'));
  // The pressed button must not keep the keys: "API" and "_KEY" have to meet in the field of the
  // name.
  await page.keyboard.type('_KEY');
  expect(await page.getByRole('textbox', { name: 'Secret name' }).inputValue()).toBe('API_KEY');
  await button('Cancel').click();

  await field().click();
  await page.getByRole('treeitem', { name: 'Key rotation' }).first().hover();
  await button('Pin Key rotation').click();
  // By now the button that was clicked has been replaced, so Tab has to go on from something that
  // is gone.
  await button('Unpin Key rotation').waitFor();
  await page.keyboard.press('Tab');
  await page.keyboard.press('Space');

  await open('Billing');
  await button('Show file explorer').click();
  const filter = page.getByRole('textbox', { name: 'Filter files' });
  await filter.fill('no');
  await button('Up to parent folder').click();
  // Another folder has a filter of its own.
  await expect.poll(() => filter.inputValue()).toBe('');
  // Typed without a click into the filter, which has to get the keys although the button for the
  // parent folder was the last thing clicked.
  await page.keyboard.type('tes');
  await page.keyboard.press('Enter');
  expect(await filter.inputValue()).toBe('tes');
  expect((await field().inputValue()).trim()).toBe('Half a');
  // Neither the Space nor the Enter above has sent the draft.
  expect(sent()).toEqual([]);
});
