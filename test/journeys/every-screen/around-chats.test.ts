/** Every screen around the chats: the panes beside one, and the ways to others. */
import { openTerminal } from '../../support/terminal.ts';
import { open, page, press, shown, visitEach } from '../../support/visit-screens.ts';

// Each row names a screen and then gives the steps that lead to it; all rows but the terminal's
// end with shown on words from that screen. The two longer ways, to a file and to the artifacts,
// are functions declared below the table, which works because function declarations are hoisted.
visitEach([
  ["a chat's secrets", () => open('Rotate database keys'), () => press(/^secrets$/), () => shown('SMTP_')],
  [
    'a pull request and its review',
    () => open('Rotate database keys'),
    () => press(/^Pull request #482/),
    () => press('Review changes'),
    () => shown('Does the mailer follow'),
  ],
  ['the artifacts', () => open('Deploy billing service'), openArtifacts, () => shown('migration-notes.md')],
  ['the inbox', () => press('Search sessions'), () => press(/^Inbox/), () => shown('Open review')],
  [
    'repositories to clone',
    () => press('New workspace'),
    () => press('Clone from'),
    () => shown('storefront'),
  ],
  ['a file beside the chat', findFile, () => page.keyboard.press('Enter'), () => shown('Invoices live in')],
  ['a terminal', () => open('Rotate database keys'), () => openTerminal(page)],
  ['the session palette', () => press('Search sessions'), () => shown('navigate')],
  ['a new session', () => press('New session'), () => shown('worktree')],
  ['a new workspace', () => press('New workspace'), () => shown(/Found \d+ repositor/)],
]);

/**
 * Stops short of opening the file: the Enter that picks it is the next step in the table's row.
 */
async function findFile() {
  await open('Rotate database keys');
  await press('Show file explorer');
  await page.getByLabel('Filter files').press('Control+P');
  await page.getByPlaceholder('Go to file…').fill('billing.md');
  // Enter picks from what is listed, so it must not come before the option is there.
  await page.getByRole('option', { name: 'billing.md' }).first().waitFor();
}

/**
 * Expects a chat to be open already. The tab is matched by its beginning, so a count after the
 * word does no harm.
 */
async function openArtifacts() {
  await press('Show artifacts');
  await page.getByRole('tab', { name: /^Files/ }).click();
}
