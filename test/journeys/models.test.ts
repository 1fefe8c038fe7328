/** The settings' page of models: switching them, saying what one is, and what they have cost. */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { hoursOfWork } from '../box/answers/spend.ts';
import { workday } from '../box/fixtures.ts';
import { expectAccessible } from '../support/axe.ts';
import { startPaired } from '../support/paired.ts';

/**
 * One paired client and one box serve every test here, so what a test changes is still there for
 * the next. The first test moves the default to GPT-5.4 and ends with that model named Workhorse.
 * Its interceptions are lifted by the functions it calls, but its settings stay, and a new test
 * must find rows in whatever state the earlier ones left them.
 */
let window: Awaited<ReturnType<typeof startPaired>>;

beforeAll(async () => {
  window = await startPaired(workday);
  await window.page.keyboard.press('Control+,');
});

// When startPaired throws, window is still undefined. The "?." keeps the teardown from adding a
// second error to the real one.
afterAll(() => window?.stop());

/**
 * Playwright applies exact to strings only. A string must be the whole name of the button, while a
 * regular expression may match a part of it.
 */
const button = (name: string | RegExp) => window.page.getByRole('button', { name, exact: true });
const shown = (text: string) => window.page.getByText(text).first().waitFor();

/**
 * Going by way of Files makes sure that Models is really entered again. Tests that change
 * box.state directly do so before this call, or the page could still be showing the former state.
 */
async function openAnew() {
  for (const name of ['Files', 'Models']) await window.page.getByRole('tab', { name }).click();
}

test('a model is switched off, made the default and renamed; a refused or lost write shows what the box holds', async () => {
  const { page, box } = window;
  await openAnew();
  const main = (name: string) => page.getByLabel(`Main availability for ${name}`);
  await main('Claude Opus 4.7').click();
  await shown('Choose another default first.');
  expect(await main('Claude Opus 4.7').isChecked()).toBe(true);

  // Only the default is protected from being switched off. With the default moved to GPT-5.4, the
  // switch refused above can go through.
  await page.getByLabel('Make GPT-5.4 the default').click();
  await shown('GPT-5.4 is the default now.');
  // A lost answer isn't a failure, and a failure is told.
  const mend = box.intercept('models:set-main', (_, answer) => answer().then(() => null));
  await main('Claude Opus 4.7').click();
  await expect.poll(() => main('Claude Opus 4.7').isChecked()).toBe(false);
  // The error is counted only after the row has stopped being busy. Counted earlier, zero could
  // just mean that the answer hadn't been handled yet.
  await page.locator('tr[aria-busy=true]').waitFor({ state: 'detached' });
  expect(await page.getByText("Couldn't save").count()).toBe(0);
  mend();
  // This time answer() isn't called, so the write never takes place. Above it ran and only its
  // reply was lost. The same null must therefore end in an error here, with the switch back at
  // off.
  const reconnect = box.intercept('models:set-main', async () => null);
  await main('Claude Opus 4.7').click();
  await shown("Couldn't save — No answer from your box");
  expect(await main('Claude Opus 4.7').isChecked()).toBe(false);
  reconnect();
  box.answer('models:set-sub', () => null as never);
  await page.getByLabel('Sub availability for GPT-5.4').click();
  await shown("Couldn't save — Unexpected response from the box.");

  // The Enter that has opened the dialog doesn't save it too.
  await button('Edit GPT-5.4').focus();
  await page.keyboard.down('Enter');
  await page.locator('input:focus').waitFor();
  // A second down without an up between them is what Playwright sends as a repeating key. It comes
  // after the input has focus, so it lands in the dialog. Had it saved, the dialog would be gone
  // and the fill below would find no input.
  await page.keyboard.down('Enter');
  await page.keyboard.up('Enter');
  await page.locator('input:focus').fill('Everyday');
  await page.getByLabel('Context size (tokens)').fill('lots');
  await page.keyboard.press('Enter');
  await shown('Enter a whole number of tokens.');
  await page.getByLabel('Context size (tokens)').fill('');
  await page.keyboard.press('Enter');
  await page.getByRole('dialog', { name: 'Edit GPT-5.4' }).waitFor({ state: 'detached' });

  // A save that hangs can be left. Its refusal is told on the card, and its success closes no other dialog.
  const saves = box.hold('models:set-override');
  const leaveSave = async (context: string) => {
    await button('Edit Everyday').click();
    await page.getByLabel('Context size (tokens)').fill(context);
    await page.keyboard.press('Enter');
    // The write has to be at the box before "Cancel" is pressed. Otherwise this might test an edit
    // that was never sent.
    await saves.arrived();
    await button('Cancel').click();
    await page.getByLabel('Context size (tokens)').waitFor({ state: 'detached' });
  };
  await leaveSave('lots');
  // release lets the waiting reply go but keeps the hold for the next leaveSave, and end finishes
  // it. By now the dialog is gone, so the refusal has to appear outside it.
  saves.release();
  await shown('Enter a whole number of tokens.');
  await leaveSave('');
  await button('Edit Claude Opus 4.7').click();
  saves.end();
  // Once no row is busy, the success of the abandoned save has been handled. Only then does it
  // mean something that no dialog is closing and that the one for Claude Opus 4.7 still has its
  // "Cancel".
  await page.locator('tr[aria-busy=true]').waitFor({ state: 'detached' });
  expect(await page.locator('[data-closing]').count()).toBe(0);
  await button('Cancel').click();

  // Of an edit that was given up only the words are left, and what another device has changed since stays.
  const size = page.getByLabel('Context size (tokens)');
  await button('Edit Everyday').click();
  await size.fill('5');
  await page.getByRole('textbox', { name: 'Description', exact: true }).fill('Quick');
  await page.keyboard.press('Escape');
  await size.waitFor({ state: 'detached' });
  box.state.models.find(({ name }) => name === 'Everyday')!.name = 'Workhorse';
  box.push({ kind: 'models.updated', payload: {} });
  // The button has this name only after the page has taken in the pushed change, so the click also
  // waits for that.
  await button('Edit Workhorse').click();
  await shown('You wrote these words earlier');
  await button('Save').click();
  await size.waitFor({ state: 'detached' });
  // The three fields come from different places: the name is the one the box was given meanwhile,
  // the description is from the edit that was given up, and the context is 400000 because the
  // typed 5 was dropped. findLast passes over the earlier saves of this test.
  expect(box.calls.findLast(({ channel }) => channel === 'models:set-override')?.args).toMatchObject([
    { fields: { name: 'Workhorse', description: 'Quick', context: '400000' } },
  ]);

  await button(/Opus 4.7\s*auto/).click();
  const found = box.hold('summary-model:search');
  await page.getByLabel('Search summary models').fill('sonnet');
  // ArrowUp goes to the last option. While the search is held that is "None", and after
  // found.end() it is Sonnet. The option must be visible before the second round, or "None" would
  // be chosen again.
  const chooseLast = async () => {
    for (const key of ['ArrowUp', 'Enter']) await page.keyboard.press(key);
  };
  // So far there is only "None".
  await chooseLast();
  found.end();
  await page.getByRole('option', { name: /Sonnet/ }).waitFor();
  await chooseLast();
  await shown('Summary model set to Claude Sonnet 4.6.');
  await expectAccessible(page);
});

test('an unknown model is identified by keyboard, and keeps its form when the price is refused or the page is left', async () => {
  const { page, box } = window;
  box.state.access.endpoints[0]!.enabledModels.push('mystery-9b');
  await openAnew();
  await page.getByLabel('Search the catalogue').fill('coder-32');
  // The first Enter takes the entry found. Two Tabs and the second Enter then lead to the custom
  // price, so the order of the form's controls is part of this test.
  for (const key of ['ArrowDown', 'Enter', 'Tab', 'Tab', 'Enter']) await page.keyboard.press(key);
  await page.getByLabel('Custom input cost').fill('-1');
  await button('Save').click();
  await shown("A price can't be negative.");
  await page.getByLabel('Custom input cost').fill('0.6');
  // The corrected price hasn't been saved when the page is left. "Save" is pressed straight after
  // the return, so the 0.6 expected below can only come from the kept form.
  await openAnew();
  await button('Save').click();
  await shown('Auto can now use');
  expect([...box.state.modelCards.declared.values()]).toMatchObject([
    { form: { catalogId: 'lab/lab-coder-32b', price: 'custom', costIn: '0.6' } },
  ]);
});

// An hour costs a dollar for four turns, and sends 0.1 to 0.5 million tokens in turn, with 90,000 trimmed.
test.each([
  [0, 'No turns yet.', null],
  [1, 'anthropic/claude-opus-4-7 4 $0.25 52 $1.00', '95k 190k'],
  [720, 'anthropic/claude-opus-4-7 1,920 $0.25 52 $480.00', '140.4M 280.8M'],
])('the spend of %s hours', async (hours, topModel, axis) => {
  const { page, box } = window;
  box.state.work = hoursOfWork(hours, box.core.now());
  await openAnew();
  await button('30d').click();
  const firstRow = page.getByRole('table').filter({ hasText: 'tok/s' }).getByRole('row').nth(1);
  // Row 0 is the header. One hour gives 4 turns for $1.00, which is $0.25 a turn. Of 720 hours
  // this model has 480: 1,920 turns and $480.00.
  await expect.poll(async () => (await firstRow.innerText()).replace(/\s+/g, ' ')).toBe(topModel);
  if (!axis) return shown('Nothing was sent in this window.');
  const labels = page.getByRole('img', { name: 'Token consumption' }).locator('g text');
  // The axis ends at the sum of sent and trimmed tokens, with half of it in the middle. One hour
  // is 100,000 + 90,000 = 190k. For 720 hours the average sent is 0.3 million, so 216M + 64.8M =
  // 280.8M, and half is 140.4M.
  await expect.poll(async () => (await labels.allTextContents()).join(' ')).toBe(`0 ${axis}`);
});

test('a write that is refused after the user has left is told all the same', async () => {
  const { page, box } = window;
  await openAnew();
  // A promise runs its executor at once, so refuse is already the real resolver when the answer
  // below is set up. The write then hangs until refuse() is called.
  let refuse = () => {};
  const left = new Promise<void>(resolve => {
    refuse = resolve;
  });
  const mend = box.answer('models:set-main', () => left.then(() => ({ ok: false, message: 'Read-only.' })));
  await page.getByLabel('Main availability for Claude Opus 4.7').click();
  // Another row doesn't wait for it.
  const other = page
    .getByRole('radio', { name: /^Make .* the default$/, checked: false, disabled: false })
    .last();
  // The label is read before the click. The locator asks for an unchecked radio and is resolved
  // anew at each use, so afterwards it would point to another row.
  const otherName = await other.getAttribute('aria-label');
  await other.click();
  await expect.poll(() => page.getByLabel(otherName!, { exact: true }).isChecked()).toBe(true);
  await page.getByRole('tab', { name: 'Files' }).click();
  refuse();
  await shown('Read-only.');
  mend();
});
