/** The CTO's settings and drill-downs in the real window: each edit, refused first and then taken. */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { workday } from '../box/fixtures.ts';
import { expectAccessible } from '../support/axe.ts';
import { startPaired } from '../support/paired.ts';

/**
 * One window for the whole file. The tests run in order and each starts on the settings page with
 * the values its predecessor left, so one that drills down has to go back at its end.
 */
let client: Awaited<ReturnType<typeof startPaired>>;

const shown = (text: string) => client.page.getByText(text).filter({ visible: true }).first().waitFor();
/**
 * Takes the first match, visible or not; where a later one is meant, the tests ask the page for
 * last() themselves.
 */
const button = (name: string | RegExp) => client.page.getByRole('button', { name, exact: true }).first();
const press = (name: string | RegExp) => button(name).click();

beforeAll(async () => {
  client = await startPaired(workday);
  await press('Open the CTO overview');
  await press('Dashboard');
  await press('Open CTO settings & health');
});

// If the start failed there is no client, and the optional call keeps this hook from adding an
// error of its own.
afterAll(() => client?.stop());

test('a refused setting goes back, and an emptied autonomy bar is never saved', async () => {
  const { page, box } = client;
  const enabled = page.getByRole('switch', { name: 'Adaptive CTO enabled' });
  box.fail('config:update', 'disk full', 1);
  await enabled.click();
  await shown("Couldn't update: disk full");
  await expect.poll(() => enabled.isChecked()).toBe(false);

  const tau = page.getByLabel('Autonomy threshold tau');
  box.fail('config:update', 'disk full', 1);
  await tau.fill('0.95');
  await tau.press('Enter');
  // The refused 0.95 is answered with the value that the box still holds.
  await shown('Not saved: the bar is still at 0.7.');
  // Rounded to two places before it is saved: 0.736 becomes 0.74, in the box and in the field.
  await tau.fill('0.736');
  await tau.press('Enter');
  await expect.poll(() => box.state.config.ctoAutonomyThreshold).toBe(0.74);
  await expect.poll(() => tau.inputValue()).toBe('0.74');
  // The wheel scrolls the page, and doesn't lower the bar on its way.
  const top = async () => (await tau.boundingBox())!.y;
  await tau.hover();
  const before = await top();
  // The wheel call doesn't wait for the scrolling. Only when the field has moved up does its
  // unchanged value prove anything.
  await page.mouse.wheel(0, 20);
  await expect.poll(top).toBeLessThan(before);
  expect(await tau.inputValue()).toBe('0.74');
  // Another device sets it, too.
  box.state.config = { ...box.state.config, ctoAutonomyThreshold: 0.9 };
  box.core.configChanged();
  await expect.poll(() => tau.inputValue()).toBe('0.9');
  // The click on High takes the focus away, which would commit the field. Empty text converts to 0
  // in JavaScript, and 0 lies within the allowed range, so emptiness has to be caught as such. The
  // box keeps 0.9 while the other two changes go through.
  await tau.fill('');
  await page.getByText('High', { exact: true }).click();
  await shown('Autonomy bar must be between 0 and 1.');
  await page.getByRole('switch', { name: 'Overnight work enabled' }).click();
  await shown('P90 of the binding window held back');
  await expect
    .poll(() => box.state.config)
    .toMatchObject({ ctoTier: 'high', ctoOvernight: true, ctoAutonomyThreshold: 0.9 });
  await expectAccessible(page);
});

test('a save whose answer is lost or never comes shows as the box holds it, and of two quick ones the later', async () => {
  const { page, box } = client;
  // The state is part of the lookup, so waiting for push(true) is itself a check that the switch
  // is on.
  const push = (checked: boolean) => page.getByRole('switch', { name: 'Push digest to phone', checked });
  const never = new Promise<never>(() => {});
  await page.clock.install();
  // The box carries the change out and only its answer is dropped, so the page has to find out
  // what holds.
  const lose = box.intercept('config:update', (_, answer) => answer().then(() => null));
  await push(false).click();
  await expect.poll(() => box.state.config.ctoDigestPush).toBe(true);
  await press('Background work settings');
  await press('Normal');
  await shown('Background work on plans set to Normal.');
  lose();
  await press('Off');
  await shown('Background work on plans set to Off.');
  await page.keyboard.press('Escape');
  // The panel must be gone before the sentence is counted.
  await page.locator('#background-work').waitFor({ state: 'detached' });
  expect(await page.getByText('Background work is off for your plans.').count()).toBe(2);

  // This handler doesn't pass the call on, so the box changes nothing and ctoDigestPush stays
  // true.
  const withhold = box.intercept('config:update', () => never);
  await push(true).click();
  // The switch moves before any answer, and goes back to on when the wait is over.
  await push(false).waitFor();
  // The earlier call of this test set the same field to true, so the condition looks for the one
  // that sets it to false.
  await box.waitForCall('config:update', patch => 'ctoDigestPush' in patch && !patch.ctoDigestPush);
  expect(await page.getByText("Couldn't update: no answer").count()).toBe(0);
  // No error may show before this jump, and one must after it.
  await page.clock.fastForward(16_000);
  await shown("Couldn't update: no answer from your box");
  await push(true).waitFor();
  withhold();

  // Here the change is made at once and the reply waits, so the second choice is clicked while the
  // first is unanswered. The late reply for Balanced must not pull the choice back.
  const answers = box.hold('config:update', 'replies');
  box.state.config.ctoDoctrineRestartPending = true;
  await page.getByText('Balanced', { exact: true }).click();
  await answers.arrived();
  await page.getByText('Hands-on', { exact: true }).click();
  answers.end();
  await shown('Saved. It applies when the box is idle');
  await expect.poll(() => box.state.config.ctoStyle).toBe('handson');
  // Asks only that the checked radio is in the page, not that it can be seen.
  await page.getByRole('radio', { name: /^Hands-on/, checked: true }).waitFor({ state: 'attached' });
});

test('a Tab through the autonomy bar leaves what another device has set', async () => {
  const { page, box } = client;
  // Set without configChanged, so the page hasn't heard and its field still has 0.9. If leaving
  // the field saved what it shows, the box would fall from 0.95 to 0.9.
  box.state.config.ctoAutonomyThreshold = 0.95;
  await page.getByLabel('Autonomy threshold tau').focus();
  await page.keyboard.press('Tab');
  // Changes of one setting go out in their order, and this one is the last.
  await page.getByRole('switch', { name: 'Push digest to phone' }).click();
  // The previous test left this switch on, so the click turns it off.
  await expect.poll(() => box.state.config.ctoDigestPush).toBe(false);
  expect(box.state.config.ctoAutonomyThreshold).toBe(0.95);
});

test('house rules outlast their refusal and spare those of another device, and only a pause that the box took shows', async () => {
  const { page, box } = client;
  const rules = page.getByLabel('CTO house rules');
  box.fail('config:update', 'read-only disk', 1);
  await rules.fill('Name the environment.');
  // Leaving the page is what tries to save the rules; the refusal is then shown on the overview.
  await press('Back to the CTO overview');
  await shown("Couldn't update: read-only disk");
  await press('Open CTO settings & health');
  await shown('Not saved.');
  // Focus and blur without a keystroke are enough to try the unsaved text again.
  await rules.focus();
  await rules.blur();
  await expect.poll(() => box.state.config.ctoHouseRules).toBe('Name the environment.');

  // Another device changes them, too.
  await rules.fill('Name the environment and the branch.');
  box.state.config = { ...box.state.config, ctoHouseRules: 'Be brief.' };
  box.core.configChanged();
  await shown('The rules have changed since you began');
  // Leaving the field during the conflict must not save: the box still has the other device's text
  // at the end.
  await rules.blur();
  await press('Discard mine');
  await expect.poll(() => rules.inputValue()).toBe('Be brief.');
  expect(box.state.config.ctoHouseRules).toBe('Be brief.');

  box.fail('POST /api/cto/pause', 'a job holds the lock', 1);
  await press('Pause now');
  await shown("Couldn't pause the CTO: a job holds the lock");
  expect(await button('Resume').count()).toBe(0);
  // The failure was for one call, so this second press goes through. Resuming afterwards leaves
  // the CTO running for the tests that follow.
  await press('Pause now');
  await press('Resume');
  await button('Pause now').waitFor();
});

test('a correction outlasts its refusal, and a late archive page stays out of another project', async () => {
  const { page, box } = client;
  await press(/^Blackboard/);
  await press('Wrong?');
  // Typed without a click, so the editor must have taken the focus when it opened.
  await page.keyboard.type('Each line is rounded.');
  box.fail('POST /api/cto/facts/correct', 'the board is locked', 1);
  await press('Supersede');
  await shown('the board is locked');
  await expectAccessible(page);
  // The next one is written while the first is on its way.
  const sending = box.hold('POST /api/cto/facts/correct');
  // Pressed again without retyping, so it is the kept text that goes out.
  await press('Supersede');
  await sending.arrived();
  await page.getByRole('button', { name: 'Wrong?' }).last().click();
  await page.keyboard.type('They run on Mondays.');
  sending.end();
  await shown('Each line is rounded.');
  // The first correction's success must not close or empty the editor opened since.
  expect(await page.getByLabel('The correct statement').inputValue()).toBe('They run on Mondays.');
  await press('Cancel');
  box.fail('POST /api/cto/facts/pin', 'the clock is stuck', 1);
  await press('Pin');
  await shown('the clock is stuck');
  expect(await page.getByText('Pinned —').count()).toBe(0);
  await press('Pin');
  await shown('Pinned — the access clock was reset');

  await press('Archive');
  await shown('(25 total)');
  const late = box.hold('GET /api/cto/facts/archive');
  await press('Load more');
  await late.arrived();
  await press('lumerant');
  // Both requests are waiting now, the next page of all and the first of lumerant. They are
  // released together, and the former must not end up in the project's list.
  await late.arrived(2);
  late.end();
  await shown('The archive is empty.');
  expect(await page.getByText('The backfill has reached batch').count()).toBe(0);
  await press('Back to CTO settings');
});

test('the profile changes only when the box goes along', async () => {
  const { page, box } = client;
  await press(/^Profile & rhythm/);
  box.fail('POST /api/cto/profile/suppress', 'the profile is locked', 1);
  await press('Delete');
  await shown('the profile is locked');
  await shown('Usually away from 23:30');
  // An Enter that is held opens the editor, and doesn't go on to state the value in it.
  await button('State').focus();
  await page.keyboard.down('Enter');
  // The second down is an auto-repeat that reaches the editor just opened.
  await page.keyboard.down('Enter');
  await page.keyboard.up('Enter');
  await expectAccessible(page);
  await page.getByLabel('Stated value of postgres').fill('1.4');
  box.fail('POST /api/cto/profile/edit', 'the skill is locked', 1);
  await page.keyboard.press('Enter');
  await shown('the skill is locked');
  await page.keyboard.press('Enter');
  // The value is capped: 1.4 was entered and 1.00 is stated. The second Enter needed no new typing
  // after the refusal.
  await shown('stated: 1.00');
  await press('Delete');
  await shown('Sensitive inference deleted for 90 days');
  await press('Journal (1)');
  box.fail('POST /api/cto/journal/delete', 'the journal is locked', 1);
  await press('Delete this journal entry');
  await shown("Couldn't delete the entry");
  await press('Delete this journal entry');
  await shown('No journal entries yet.');
  await press('Back to CTO settings');
});

test('the ledger pages and filters, and the tools name their secrets', async () => {
  const { page, box } = client;
  const mend = box.fail('GET /api/cto/ledger', 'the ledger is locked');
  await press(/^Activity ledger/);
  // The apostrophe is the curly one here and the straight one in the other messages; the lookup
  // tells them apart.
  await shown('Couldn’t load the ledger');
  // This failure has no count, so it must be lifted before Retry.
  mend();
  await press('Retry');
  await press('Load more');
  await expect.poll(() => page.getByText('by User').count()).toBe(40);
  await press('Job');
  await press('job.failed');
  await expectAccessible(page);
  // Changing the first filter keeps the second, so the two combine to "user / job.failed", which
  // matches nothing.
  await press('User');
  await shown('No activity recorded yet for "user / job.failed".');
  await press('Back to CTO settings');
  await press(/^Tool integrations/);
  await shown('e.g. TRACKER_TOKEN');
  await expectAccessible(page);
});
