/** The budget for background work in the real window: what it shows is what the box stored. */
import { expect, onTestFinished, test } from 'vitest';
import { strainBudget } from '../box/cto-details-fixture.ts';
import { workday } from '../box/fixtures.ts';
import { expectAccessible } from '../support/axe.ts';
import { startPaired } from '../support/paired.ts';

test('the link leads to the card, where each change is confirmed, corrected or refused', async () => {
  const { page, box, stop } = await startPaired(workday);
  // Registered right after the start, so the client is stopped even when an expectation below
  // fails.
  onTestFinished(stop);
  const shown = (text: string) => page.getByText(text).waitFor();
  const press = (name: string) => page.getByRole('button', { name, exact: true }).click();
  await page.keyboard.press('Control+,');
  await page.getByRole('tab', { name: 'Knowledge' }).click();
  await shown('Knowledge work today: 1 call · 900 tokens');
  await press('Background work settings');
  await page.locator('#background-work h3:focus').waitFor();

  await press('Normal');
  await shown('Background work on plans set to Normal.');
  // Off is still being saved when Normal is pressed. The later press has to win, both in the
  // message and in what the box stores.
  const saving = box.hold('config:update');
  await press('Off');
  await saving.arrived();
  await press('Normal');
  saving.end();
  await shown('Background work on plans set to Normal.');
  expect(box.state.config.backgroundWork?.level).toBe('normal');
  await page.getByText('Keep running when my plan is busy').click();
  await shown('Background work will keep running when your plan is busy.');

  const cap = page.getByLabel('API keys: daily cap');
  await cap.fill('250');
  await cap.press('Enter');
  await shown("The cap can't be more than $100.");
  // From here the box allows $6 at most, so the 7.5 entered below is shown as 6.00.
  box.state.ctoDetails.capLimitUsd = 6;
  strainBudget(box.core);
  await cap.fill('7.5');
  // The failure lasts until mend() is called. Dropping the sockets makes the client connect and
  // read the budget again, which brings the error up.
  const mend = box.fail('background:status', 'the meter is stuck');
  box.dropSockets();
  await shown("Couldn't read the background work budget: the meter is stuck");
  mend();
  await press('Try again');
  await cap.press('Enter');
  await shown('The box kept $6.00 instead of $7.50.');
  await shown('Work usage unavailable — limited by the $6 daily cap until it returns');
  await expect.poll(() => cap.inputValue()).toBe('6.00');
  await expectAccessible(page);

  box.fail('config:update', 'disk full');
  await press('Off');
  await shown("Couldn't save: disk full");
  await page.getByRole('button', { name: 'Normal', pressed: true }).waitFor();
  // The level is unchanged because saving Off failed. The cap is stored as the 7.5 that was asked
  // for, although the field shows the 6.00 that applies.
  expect(box.state.config.backgroundWork).toEqual({ level: 'normal', runWhenBusy: true, dailyCapUsd: 7.5 });
});
