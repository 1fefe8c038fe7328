/** The client beside a box that goes through a major upgrade. */
import { expect, test } from 'vitest';
import { workday } from '../box/fixtures.ts';
import { startPaired } from '../support/paired.ts';

test('the gate covers the window until the box is through', async () => {
  const { box, home, page, stop } = await startPaired(workday);
  try {
    const session = page.getByRole('treeitem', { name: 'Price table' });
    const gate = page.getByRole('dialog');
    box.upkeep.reach('copy', 0.5);
    await gate.getByRole('heading', { name: 'Upgrading your box' }).waitFor();
    // Nothing behind it can be clicked.
    await expect(session.click({ timeout: 500 })).rejects.toThrow('intercepts pointer events');

    box.upkeep.fail();
    await gate.getByRole('button', { name: 'Copy details' }).click();
    await gate.getByText('Copied to the clipboard').waitFor();
    await gate.getByRole('button', { name: 'Retry' }).click();
    await gate.waitFor({ state: 'detached' });
    await session.click();

    box.upkeep.reach('verify');
    box.upkeep.fail();
    await gate.getByRole('button', { name: 'Roll back' }).click();
    await page
      .getByRole('dialog', { name: 'Roll the box back?' })
      .getByRole('button', { name: 'Roll back' })
      .click();
    await gate.getByRole('button', { name: 'Download previous version' }).click();
    await gate.getByText('Opened the download page in your browser.').waitFor();
    expect(home.opened()).toEqual(['https://brelo.dev/download']);
  } finally {
    await stop();
  }
});
