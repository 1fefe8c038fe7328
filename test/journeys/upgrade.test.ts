/** The client beside a box that goes through a major upgrade. */
import { expect, test } from 'vitest';
import { workday } from '../box/fixtures.ts';
import { startPaired } from '../support/paired.ts';

test('the gate covers the window until the box is through', async () => {
  const { box, home, page, stop } = await startPaired(workday);
  try {
    const session = page.getByRole('treeitem', { name: 'Price table' });
    const gate = page.getByRole('dialog');
    await session.click();
    await page.keyboard.press('Control+e');
    await page.getByPlaceholder('Filter files').waitFor();
    await page.keyboard.press('Control+p');
    await page.getByRole('dialog', { name: 'Go to file' }).waitFor();
    box.upkeep.reach('copy', 0.5);
    await gate.getByRole('heading', { name: 'Upgrading your box' }).waitFor();
    // `gate` stands for whatever dialog is open, so a count of one also says that Go to file has
    // given way. It may take a moment to go, hence the polling.
    await expect.poll(() => gate.count()).toBe(1);
    // Nothing behind it can be clicked.
    const isCovered = await session.evaluate(row => {
      // The topmost element at the middle of the row is looked up, and `closest` climbs from there
      // to a dialog. A row that lay bare would give null, and so false.
      const { x, y, width, height } = row.getBoundingClientRect();
      return Boolean(document.elementFromPoint(x + width / 2, y + height / 2)?.closest('[role="dialog"]'));
    });
    expect(isCovered).toBe(true);

    box.upkeep.fail();
    await gate.getByRole('button', { name: 'Copy details' }).click();
    await gate.getByText('Copied to the clipboard').waitFor();
    await gate.getByRole('button', { name: 'Retry' }).click();
    await gate.waitFor({ state: 'detached' });
    // This click is a check too: Playwright waits until the row takes the pointer, which it can't
    // while a gate lies over it.
    await session.click();

    box.upkeep.reach('verify');
    // The second failure, now at `verify`, takes the other way out: Roll back asks once more in a
    // dialog of its own before the download is offered.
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

test('a box that was away at the start is asked for its version when it is back', async () => {
  const { box, page, stop } = await startPaired(workday);
  try {
    await box.goOffline();
    // Set while the box is offline and before the reload, so the fresh page can't learn of it
    // until the box is back.
    box.core.version = '0.13.2';
    await page.reload();
    await page.getByRole('button', { name: 'Retry now' }).waitFor();
    await box.comeBack();
    await page.getByRole('heading', { name: 'Your box needs to be upgraded' }).waitFor();
  } finally {
    await stop();
  }
});
