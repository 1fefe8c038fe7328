/** Talking to the overseeing agent, and clearing its desk. */
import { expect, onTestFinished, test } from 'vitest';
import { workday } from '../box/fixtures.ts';
import { expectAccessible } from '../support/axe.ts';
import { startPaired } from '../support/paired.ts';

test('sends queue up, stop and survive a rebind; the dashboard carries out what is chosen', async () => {
  const { box, page, stop } = await startPaired(workday);
  onTestFinished(() => stop());
  const desk = box.state.ctoDesk;
  const button = (name: string) =>
    page.getByRole('button', { name, exact: true }).filter({ visible: true }).first();
  const see = (text: string) => page.getByText(text).filter({ visible: true }).first().waitFor();
  const field = page.getByLabel('Message the CTO');
  const write = async (text: string) => {
    await field.fill(text);
    await field.press('Enter');
  };

  await button('Open the CTO overview').click();
  box.script([{ hold: 'busy' }]);
  await write('What needs me?');
  await see('Working — sends queue up');
  await write('And tonight?');
  await see('Queued — after the current turn');
  await expectAccessible(page);
  await field.press('Escape');
  await see('Interrupt requested');

  box.fail('cto:conversation-submit', 'stale generation', 1);
  await write('Third');
  await see('Your text is back in the composer');
  desk.binding = { sessionId: box.core.createSession('/').id, generation: 2 };
  await button('Dashboard').click();
  await button('Back to the conversation').click();
  await expect.poll(() => field.inputValue()).toBe('Third');
  await field.press('Enter');
  await expect
    .poll(() => desk.submissions.map(({ input }) => input.text))
    .toEqual(['What needs me?', 'And tonight?', 'Third']);

  await button('Dashboard').click();
  await button('Edit plan').click();
  await button('Move Update the billing guide earlier').click();
  await see('order pinned');
  await expectAccessible(page);
  box.fail('POST /api/cto/verdict', 'no', 1);
  await button('Run the plan').click();
  await see("Couldn't apply “Run the plan”");
  for (const label of [
    'Run the plan',
    'Start a job',
    'Record the decision',
    'Queue for tonight',
    'Turn it on',
  ]) {
    await button(label).click();
    if (label === 'Turn it on') await button('Apply').click();
    await button(label).waitFor({ state: 'detached' });
  }
  expect(desk.tonight.map(({ id }) => id)).toEqual(['task-0', 'task-2', 'task-1', expect.any(String)]);
  await button('review →').click();
  await button('Accept').click();
  await expect.poll(() => desk.held.length).toBe(2);
  await button('Close').click();
  await button('Open CTO settings & health').click();
  await see('Activity ledger');
});
