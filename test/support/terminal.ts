import type { Page } from 'playwright-core';

export const terminalOf = (page: Page) => page.locator('.xterm').filter({ visible: true });

/** Shows the chat in front as its terminal, and waits until that takes keys. */
export async function openTerminal(page: Page): Promise<void> {
  // It takes no click while it has only just come under the pointer.
  await page.mouse.move(0, 0);
  await page.getByRole('button', { name: 'Session actions' }).click({ delay: 20 });
  await page.getByRole('menuitem', { name: 'Terminal' }).click();
  await terminalOf(page).locator('textarea:focus').waitFor({ state: 'attached' });
}
