/** Routines in the real window, against a box that runs them. The tests go on from where the one before ended. */
import type { Locator } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { amend } from '../../src/renderer/demo/routines/store.ts';
import { withRoutines } from '../box/routines-fixture.ts';
import { expectAccessible } from '../support/axe.ts';
import { promptField, startPaired } from '../support/paired.ts';

/**
 * The client under test, which hides the browser's global of the same name in this file.
 */
let window: Awaited<ReturnType<typeof startPaired>>;

beforeAll(async () => {
  window = await startPaired(withRoutines);
  await window.page.setViewportSize({ width: 1300, height: 900 });
});

// After a failed start there is nothing to stop, and `window` is still undefined.
afterAll(() => window?.stop());

const button = (name: string | RegExp) => window.page.getByRole('button', { name, exact: true }).first();
const field = (name: string) => window.page.getByRole('textbox', { name, exact: true });
const text = (words: string | RegExp) => window.page.getByText(words).filter({ visible: true }).first();
const section = (name: string) => window.page.getByRole('region', { name });
/**
 * The arguments of each call on a channel, since the client was started. A test that comes after
 * others therefore filters the list or compares it with an earlier count.
 */
const callsOf = (channel: string) =>
  window.box.calls.filter(call => call.channel === channel).map(({ args }) => args);
/**
 * Returns all routines of that name, so that a twin would show as a second entry.
 */
const routinesCalled = (name: string) =>
  window.box.state.routines.routines.filter(routine => routine.name === name);

test('the morning: a report is marked read once, a second "Run now" adds no run, and the home follows the box', async () => {
  const { page, box } = window;
  await button('Open Routines').click();
  await section('Running now').getByText('Docs drift check').waitFor();
  await expectAccessible(page);

  await text('Activation on Safari fell').click();
  await page.getByRole('img', { name: '5 unread reports' }).waitFor();
  // "j" goes to the next run and the arrow goes back, so the first report is opened a second time.
  // The check of the calls further down needs that.
  await page.getByRole('listbox', { name: 'Runs' }).press('j');
  await page.getByRole('heading', { name: 'All metrics within normal range' }).waitFor();
  await page.keyboard.press('ArrowUp');
  await page.getByRole('heading', { name: 'Activation on Safari' }).waitFor();
  await expectAccessible(page);

  await button('Run now').click();
  await text('Waiting in line').waitFor();
  // The first press puts a run in line, the second is told that one is waiting. Of the runs after
  // number 23 there must be just one.
  await button('Run now').click();
  await text('Already waiting in line').waitFor();
  expect(
    box.state.routines.runs.filter(({ routineId, seq }) => routineId === 'a1b2c3d4' && seq > 23),
  ).toHaveLength(1);
  // From the outside in: the list of calls, the arguments of the one call, and its argument, a
  // list of run ids. Coming back to the report has added no second call.
  expect(callsOf('routines:mark-read')).toEqual([[['run_dg_23']]]);

  await button('Routines').click();
  // Released when the home is already open, and nothing is clicked afterwards: the sections have
  // to change by what the box reports.
  box.release('routines');
  await section('Running now').waitFor({ state: 'detached' });
  await section('Unread').getByText('Daily analytics digest').waitFor();
});

test('a run that waits is answered from the home, and another from its notification', async () => {
  const { page, box } = window;
  await button('Answer').click();
  await text('Routine instructions').waitFor();
  // Anchored at both ends, so that a longer text with these words in it isn't clicked instead.
  await text(/^Keep them$/).click();
  await button(/^Submit/).click();
  await page.getByRole('heading', { name: '14 old bug reports are settled' }).waitFor();
  await expectAccessible(page);

  // The system's notification stands outside the page: this one is clicked as soon as it shows.
  await page.evaluate(`globalThis.Notification = class {
    static permission = 'granted';
    set onclick(click) { if (this.asks) setTimeout(click); }
    constructor(title, { body }) { this.asks = body.startsWith('Allow'); }
  }`);
  box.push({
    kind: 'desktopNotify',
    payload: { title: 'Dependency updates', body: 'Allow it?', routineRunId: 'run_du_1' },
  });
  // The question belongs to the run named in the notification, so its appearance shows that the
  // click led there.
  await text('Allow npm install stripe@19?').waitFor();
  await button('Answer').click();
  await button(/^Allow once/).click();
  await button('Follow up').waitFor();
});

test("a run whose session can't be loaded keeps its way back", async () => {
  await button('Open Routines').click();
  await button(/^Daily analytics digest/).click();
  // Fails until `mend` is called. By then the error is on show, and "Close run" must still lead to
  // the routine from a transcript that never loaded.
  const mend = window.box.fail('opencode:messages', 'The disk is busy');
  await button('See transcript').click();
  await text("Couldn't load session").waitFor();
  mend();
  await button('Close run').click();
  await text('About this routine').waitFor();
});

test('a routine is made, tried, read, followed up and kept; a save that fails loses no word and makes no twin', async () => {
  const { page, box } = window;
  await button('Open Routines').click();
  await button('New routine').click();
  // No field is clicked first: the dialog has to open with the focus in the name.
  await page.keyboard.type('Checkout watch');
  await field('What should it do each time?').fill('Look at the checkout with $shop-query.');
  await button('Custom').click();
  // Midnight on 31 February: each part is valid, but no such day exists. The second cron, 8:00
  // from Monday to Friday, takes the warning's place and leaves a routine that can be saved.
  await field('Cron').fill('0 0 31 2 *');
  await text('That cron never fires').waitFor();
  expect(await button('Create routine').isDisabled()).toBe(true);
  await field('Cron').fill('0 8 * * 1-5');
  await button(/^Folder/).click();
  // The folder's dialog is the second one, with index 1. Escape has to close it alone, as the form
  // below is still needed with all that was filled in.
  await page.getByRole('dialog').nth(1).waitFor();
  await page.keyboard.press('Escape');
  await page.getByRole('dialog').nth(1).waitFor({ state: 'detached' });
  await expectAccessible(page);

  // Two different failures, one after the other. Here the box refuses and creates nothing, and the
  // form stays. In the next one it creates the routine and its answer is lost, so the page must
  // find that routine and not create another.
  const refusing = box.fail('routines:create', 'The disk is full');
  await button('Create routine').click();
  await text("Couldn't create the routine — The disk is full").waitFor();
  refusing();
  const losing = box.intercept('routines:create', (_, answer) => answer().then(() => null));
  await button('Test run now').click();
  await text('Checkout watch is paused until you resume it').waitFor();
  losing();
  await page.getByRole('heading', { name: 'One change touches the checkout' }).waitFor();
  // An array given to `toMatchObject` has to match in length too, so this also says that there is
  // exactly one. A routine made by a test run starts out paused.
  expect(routinesCalled('Checkout watch')).toMatchObject([{ cron: '0 8 * * 1-5', enabled: false }]);

  box.script([{ say: 'Android is fine.\n' }]);
  await promptField(page).fill('And on Android?');
  await page.keyboard.press('Enter');
  await text('Android is fine.').waitFor();

  // The failure counts for one message. The hold keeps that message under way until the page shows
  // another session, so the error arrives when its run is out of sight. `arrived` comes before the
  // change of session, or the message might not have left yet.
  box.fail('opencode:prompt', 'Your plan is used up.', 1);
  const unseen = box.hold('opencode:prompt');
  await promptField(page).fill('And on iOS?');
  await page.keyboard.press('Enter');
  await unseen.arrived();
  await page.getByRole('treeitem', { name: 'Deploy new billing service' }).click();
  unseen.end();
  const notice = text("A routine's run: Couldn't send the message: Your plan is used up.");
  await notice.waitFor();
  await button('Open Routines').click();
  await section('Your routines').getByText('Checkout watch').click();
  await button('See transcript').click();
  // The words that weren't sent are back in the field of their own run, and looking at that run
  // takes the notice away.
  await expect.poll(() => promptField(page).inputValue()).toBe('And on iOS?');
  await notice.waitFor({ state: 'detached' });
  // Begun before the run moves to the sidebar, to show that the move keeps both the conversation
  // and the unfinished words.
  await promptField(page).fill('Half a thought');
  await button('Keep in sidebar').click();
  await page.getByRole('treeitem', { name: 'Checkout watch', selected: true }).waitFor();
  await button('Keep in sidebar').waitFor({ state: 'detached' });
  await text('Android is fine.').waitFor();
  expect(await promptField(page).inputValue()).toBe('Half a thought');
});

test('an edit right after a save goes on from what was saved, however slowly the page reads it back', async () => {
  const { page, box } = window;
  await button('Open Routines').click();
  await section('Your routines').getByText('Checkout watch').click();
  await button('Edit').click();
  await field('What should it do each time?').fill('Look at the basket too.');
  // Held across the save, so that the page has no fresh copy of the routine when the editor opens
  // again. It has to show the text just saved and not the one it read earlier.
  const reads = box.hold('routines:get');
  await button('Save').click();
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  // A list with null in it is no usable answer; `never` gets it past the type. The picker must
  // come up empty without taking the editor down, and the text is checked with both troubles
  // behind it.
  const odd = box.answer('opencode:models', () => [null] as never);
  await button('Edit').click();
  await button(/^Model/).click();
  await text('No models').waitFor();
  odd();
  expect(await field('What should it do each time?').inputValue()).toBe('Look at the basket too.');
  reads.end();
  // Escape closes the list of models, and "Cancel" then the editor.
  await page.keyboard.press('Escape');
  await button('Cancel').click();
});

test("a chat's schedule becomes a routine, whose memory outlasts a refused save, and goes back into the chat", async () => {
  const { page, box } = window;
  const name = 'Write up what changed in billing this week';
  // Looked up anew at each use, so it still finds the entry after the page has been left and the
  // chat opened again.
  const task = section('Scheduled').getByRole('listitem').filter({ hasText: name });
  await page.getByRole('treeitem', { name: 'Deploy new billing service' }).click();
  await button('schedules').click();
  // Holding the preview keeps the form in its waiting state long enough to look at it: the memory
  // can't be edited until the rewritten text has come.
  const preview = box.hold('routines:convert-preview');
  await task.getByRole('button', { name: 'Make it a routine' }).click();
  await text('Rewriting…').waitFor();
  expect(await field('Starting memory').isEditable()).toBe(false);
  preview.end();
  await field('Instructions').waitFor();
  await expectAccessible(page);
  await page.getByRole('dialog').getByRole('button', { name: 'Make it a routine' }).click();

  await button('Edit memory').click();
  await field('Memory').fill('Billing deploys on Tuesdays.');
  // One refusal. The second "Save" is pressed without filling the field again, so it can succeed
  // with the right words only if the refused save left them there.
  box.fail('routines:memory-set', 'The disk is full', 1);
  await button('Save').click();
  await text("Couldn't save the memory — The disk is full").waitFor();
  await button('Save').click();
  await field('Memory').waitFor({ state: 'detached' });
  await text('Billing deploys on Tuesdays.').waitFor();

  await button('New session each run').click();
  await page.getByRole('option', { name: 'Inside a chat…' }).click();
  // The chat from which the schedule came is already chosen, so moving there takes no further
  // choice.
  await page.getByRole('radio', { name: 'Deploy new billing service', checked: true }).waitFor();
  await expectAccessible(page);
  await button('Move into chat').click();
  await button('Move back to Routines').waitFor();
  await page.getByRole('treeitem', { name: 'Deploy new billing service' }).click();
  // The entry is listed in the chat as before, but no longer offers to become a routine.
  await task.getByRole('button', { name: 'Make it a routine' }).waitFor({ state: 'detached' });
  await task.waitFor();
  await expectAccessible(page);
});

/** Returns how many presses that is: on a busy machine the second may come so late that it is meant. */
async function doubleClick(target: Locator, held: number) {
  const { mouse } = window.page;
  // The pointer is placed once and the presses are made by hand. The second one falls on the same
  // spot, whatever has moved there in the meantime; holding the button gives the page time to
  // change between press and release.
  await target.hover();
  await mouse.down();
  await window.page.waitForTimeout(held);
  const releasedAt = Date.now();
  await mouse.up();
  await mouse.down({ clickCount: 2 });
  // Under 250 ms from the first release to the second press it counts as one intended press,
  // otherwise as two: 40 ms gives 1, 300 ms gives 2. The clock starts before the release is sent,
  // so a slow machine makes the time longer and the check milder.
  const presses = Date.now() - releasedAt < 250 ? 1 : 2;
  await window.page.waitForTimeout(held);
  await mouse.up({ clickCount: 2 });
  return presses;
}

test('a double click takes away one webhook, schedule or unread report, and not the one that slides under the pointer', async () => {
  for (const [opener, card, action, channel] of [
    ['webhooks', 'Webhooks', 'Revoke', 'webhook:delete'],
    ['schedules', 'Scheduled', 'Cancel', 'schedule:delete'],
  ] as const) {
    await button(opener).click();
    const presses = await doubleClick(section(card).getByRole('button', { name: action }).last(), 60);
    // Waits for the first call. The accessibility check after it also leaves time for a second,
    // wrong one to arrive before they are counted.
    await expect.poll(() => callsOf(channel)).not.toEqual([]);
    await expectAccessible(window.page);
    // With one intended press the list is [1, 1] and a single call is allowed. With two it is [1,
    // 2], as the second press may or may not have met another entry.
    expect([1, presses]).toContain(callsOf(channel).length);
  }

  await button('Open Routines').click();
  // Earlier tests have marked reports too, so only what is added from here is counted.
  const marked = callsOf('routines:mark-read').length;
  const presses = await doubleClick(button('Mark read'), 200);
  await expectAccessible(window.page);
  expect([1, presses]).toContain(callsOf('routines:mark-read').length - marked);
});

test("typed words outlast a look elsewhere, and no choices do; a save undoes nobody else's change, and a lost answer makes no second chat", async () => {
  const { page, box } = window;
  const [id, name] = ['c3d4e5f6', 'Crash report sweep'];
  const prompt = field('What should it do each time?');
  const access = (title: string) => page.getByRole('radio', { name: title });
  // Leaves by the keyboard and waits until neither the home nor a routine's page is there, as this
  // is called from both. Without that wait "Open Routines" might be clicked before the page has
  // changed.
  const lookElsewhere = async () => {
    await page.keyboard.press('Control+1');
    await section('Your routines').or(text('About this routine')).waitFor({ state: 'detached' });
    await button('Open Routines').click();
  };
  const openAbout = async () => {
    await section('Your routines').getByText(name).click();
    await text('About this routine').click();
  };

  await button('Open Routines').click();
  await button('New routine').click();
  await field('Name').fill('Watch the queue');
  await access('Make changes').click();
  // Left without "Cancel": the typed name comes back, while the access returns to "Read and
  // report". "Start afresh" and "Cancel" both drop the name as well, which the next lines check
  // one by one.
  await lookElsewhere();
  await button('New routine').click();
  expect(await field('Name').inputValue()).toBe('Watch the queue');
  expect(await access('Read and report').isChecked()).toBe(true);
  await button('Start afresh').click();
  expect(await field('Name').inputValue()).toBe('');
  await field('Name').fill('Watch the queue');
  await button('Cancel').click();
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  await button('New routine').click();
  expect(await field('Name').inputValue()).toBe('');
  await page.keyboard.press('Escape');

  await openAbout();
  await button('Edit memory').click();
  await field('Memory').fill('Ignore the beta.');
  await button('Edit').click();
  await prompt.fill('Look at the crashes of the beta, too.');
  await button('Hourly').click();
  await access('Make changes').click();
  await lookElsewhere();
  await openAbout();
  // Somebody else changes the memory while an edit of it lies unfinished. The message tells of the
  // change, but the field still holds the words typed here.
  box.state.routines.memory.set(id, 'The beta crashes on start.');
  box.push({ kind: 'routines.updated', payload: {} });
  await text('The memory has changed since you began').waitFor();
  await button('Edit memory').click();
  expect(await field('Memory').inputValue()).toBe('Ignore the beta.');
  await button('Edit').click();
  expect(await prompt.inputValue()).toBe('Look at the crashes of the beta, too.');
  // A click in the corner of the page, outside the dialog, closes it.
  await page.mouse.click(5, 5);
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  await button('Edit').click();

  // Searched for at each call, so that it gives the state after the save and not an object picked
  // up before.
  const routine = () => box.state.routines.routines.find(each => each.id === id)!;
  amend(box.state.routines.routines, id, { cron: '15 6 * * *' });
  box.push({ kind: 'routines.updated', payload: {} });
  await text(/first run .* 6:15/).waitFor();
  // Two changes from elsewhere. The page has seen the new cron, but the one to `notify` comes
  // without a push and with the summary held, so the form is saved from an older state. The save
  // must not carry that old value back to the box.
  const late = box.hold('routines:summary');
  amend(box.state.routines.routines, id, { notify: 'always' });
  const losing = box.intercept('routines:update', (_, answer) => answer().then(() => null));
  await page.getByRole('dialog').getByRole('button', { name: 'Save' }).click();
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  losing();
  late.end();
  // The prompt is the one typed here; the cron and `notify` are those set from elsewhere. The
  // access is still "read", as "Hourly" and "Make changes" were choices and were dropped on
  // leaving.
  expect(routine()).toMatchObject({
    prompt: 'Look at the crashes of the beta, too.',
    cron: '15 6 * * *',
    notify: 'always',
    access: 'read',
  });

  await button('New session each run').click();
  await page.getByRole('option', { name: 'Inside a chat…' }).click();
  box.intercept('routines:move-to-chat', (_, answer) => answer().then(() => null));
  await button('Move into chat').click();
  await button('Move back to Routines').waitFor();
  // The chat is found without asking again: for this routine there is a single call, although its
  // answer never came.
  expect(callsOf('routines:move-to-chat').filter(([moved]) => moved === id)).toHaveLength(1);
});

test('where every answer is lost, each control still shows what the box did, and nothing is called a failure', async () => {
  const { page, box } = window;
  const changes = [
    'update',
    'run-now',
    'mark-read',
    'memory-set',
    'move-to-routines',
    'keep-in-sidebar',
  ] as const;
  // The box carries out each of these and the page gets null for an answer. None of it is taken
  // back, as this is the last test of the file.
  for (const name of changes) box.intercept(`routines:${name}`, (_, answer) => answer().then(() => null));
  // Looked for afresh at each count. `count` doesn't wait, so it comes after the changes have
  // shown, and again before a view is left on which a message might stand.
  const failure = page.getByText(/Couldn't|No answer from your box/);

  await button('Open Routines').click();
  const orphan = section('Needs you').getByText('Watch the backfill lost its chat');
  await button('Move back').click();
  await orphan.waitFor({ state: 'detached' });
  await page.getByRole('switch', { name: 'Enable Release notes draft' }).click();
  await page.getByRole('switch', { name: 'Enable Release notes draft', checked: true }).waitFor();
  await button('Mark all read').click();
  await section('Unread').waitFor({ state: 'detached' });
  expect(await failure.count()).toBe(0);

  await section('Your routines').getByText('Release notes draft').click();
  await button('Pause').click();
  await button('Resume').waitFor();
  // Lets go of the runs before a new one is asked for, which is then expected to be queued.
  box.release('routines');
  await button('Run now').click();
  await text('Release notes draft is queued').waitFor();
  await text('About this routine').click();
  await button('Edit memory').click();
  await field('Memory').fill('Leave out the chores.');
  await button('Save').click();
  await field('Memory').waitFor({ state: 'detached' });
  expect(await failure.count()).toBe(0);
  await page.getByRole('option', { name: /One change touches the checkout/ }).click();
  // This takes the run into the sidebar, where its entry has to be selected in spite of the lost
  // answer.
  await button('Follow up').click();
  await page.getByRole('treeitem', { name: 'Release notes draft', selected: true }).waitFor();
  expect(await failure.count()).toBe(0);
});
