/** The settings in the real window: every page, the way of a change to the box and the host, and the way out. */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { BreloPreload } from '../../src/shared/bridge.ts';
import { workday } from '../box/fixtures.ts';
import { expectAccessible } from '../support/axe.ts';
import { filesWith } from '../support/if-there.ts';
import { pairByHand, promptField, startPaired } from '../support/paired.ts';

/**
 * For the types alone. The functions given to `evaluate` run in the page, where this object
 * exists, and not in the test.
 */
declare const __breloPreload: BreloPreload;

let window: Awaited<ReturnType<typeof startPaired>>;

// One window serves the whole file, so a test finds what the ones before it have changed, and
// their order matters.
beforeAll(async () => {
  window = await startPaired(workday);
});

afterAll(() => window?.stop());

const settings = () => window.page.getByRole('dialog', { name: 'Settings' });
const button = (name: string) => window.page.getByRole('button', { name, exact: true });
/**
 * The host's own copy of the settings. `box.state.config` is the other one, and several tests
 * compare the two.
 */
const hostConfig = () => window.page.evaluate(() => __breloPreload.configGet());

async function open(section: string) {
  // What comes under a pointer that has just pressed takes no click yet.
  await window.page.mouse.move(0, 0);
  await window.page.keyboard.press('Control+,');
  await settings().getByRole('tab', { name: section }).click();
}

test('the keyboard alone walks every page, and comes back to where it was', async () => {
  const { page } = window;
  await promptField(page).click();
  await page.keyboard.press('Control+,');
  // The focus starts on the title, and one Tab from there reaches the list of pages.
  await page.locator('#settings-title:focus').waitFor();
  await page.keyboard.press('Tab');
  // Four pages are also checked for their content. The text is awaited first, so that the check
  // sees the page filled and not still loading.
  const seen = {
    General: 'Restore windows',
    Box: 'Remove server',
    Knowledge: 'Load more',
    Extensions: 'acme/infra',
  };
  const awaited = new Map(Object.entries(seen));
  const walked: string[] = [];
  // The arrow key moves the focus and opens the page in one step. The loop ends after "Voice", and
  // the 11 names counted afterwards show that no page was skipped or visited twice on the way.
  do {
    const name = await page.locator('[role="tab"]:focus').innerText();
    walked.push(name);
    if (awaited.has(name)) {
      await settings().getByText(awaited.get(name)!, { exact: true }).waitFor();
      await expectAccessible(page);
    }
    await page.keyboard.press('ArrowDown');
  } while (walked.at(-1) !== 'Voice');
  expect(walked).toHaveLength(11);

  await page.keyboard.press('Escape');
  await settings().waitFor({ state: 'detached' });
  expect(await promptField(page).evaluate(field => field === document.activeElement)).toBe(true);
  // Escape was meant for the settings. It must not reach the conversation beneath and stop its
  // agent.
  expect(window.box.calls.filter(({ channel }) => channel === 'opencode:abort')).toEqual([]);
});

test("a refused update of the box is told in its row, as the window's bar lies beneath", async () => {
  const { box, page } = window;
  box.upkeep.offered = '9.0.0';
  await open('General');
  await button('Check for updates').click();
  await settings().getByRole('button', { name: 'Update', exact: true }).click();
  // The offer is withdrawn between the button and the confirmation, so the box has nothing to
  // install and refuses.
  box.upkeep.offered = null;
  await button('Update & restart').click();
  await settings().getByText('This box is up to date.').waitFor();
  await page.keyboard.press('Escape');
  await settings().waitFor({ state: 'detached' });
});

test('files land in the folder that was typed here, not in half of one, and never in one from the box', async () => {
  const { page, box, home } = window;
  // The box announces a folder of its own. The field stays empty, since a box must not decide
  // where files land on this machine.
  box.state.config = { ...box.state.config, downloadsDir: '/etc/chosen-by-the-box' };
  box.core.configChanged();
  await open('Files');
  const field = page.getByLabel('Downloads directory');
  expect(await field.inputValue()).toBe('');

  const folder = join(home.folder, 'from-agents');
  // Cutting four characters leaves "from-ag" of "from-agents". Opening the palette and choosing a
  // conversation must not store this half, and Escape drops it.
  await field.fill(folder.slice(0, -4));
  await page.keyboard.press('Control+1');
  await page.keyboard.press('Control+k');
  const palette = page.getByRole('dialog', { name: 'Command palette' });
  await palette.getByRole('button', { name: 'Price table' }).click();
  await palette.waitFor({ state: 'detached' });
  expect(await field.evaluate(input => input === document.activeElement)).toBe(true);
  await page.keyboard.press('Escape');
  expect([await field.inputValue(), box.state.config.downloadsDir]).toEqual(['', '/etc/chosen-by-the-box']);
  await field.fill(folder);
  await page.keyboard.press('Enter');
  // Enter is what stores the folder, and the box is told as well. The download that follows goes
  // through the host and has to land there.
  await expect.poll(() => box.state.config.downloadsDir).toBe(folder);
  box.state.files.set('/home/dev/report.txt', 'done');
  const saved = await page.evaluate(() =>
    __breloPreload.downloadFileToDownloads('/home/dev/report.txt', 'report.txt'),
  );
  expect(saved).toBe(join(folder, 'report.txt'));

  await page.keyboard.press('Escape');
  await settings().waitFor({ state: 'detached' });
  await page.getByRole('treeitem', { name: 'Price table' }).click();
  const exportInvoices = async () => {
    await promptField(page).fill('Export the invoices');
    await promptField(page).press('Enter');
  };
  await exportInvoices();
  await page.getByText('AI sent you a file').waitFor();
  // Automatic saving is still off, so the file is offered but not written. The notice is awaited
  // first, as the check on the disk doesn't wait.
  expect(existsSync(join(folder, 'invoices.csv'))).toBe(false);
  await open('Files');
  await settings().getByText('Auto-save files the AI sends', { exact: true }).click();
  await page.keyboard.press('Escape');
  await settings().waitFor({ state: 'detached' });
  await exportInvoices();
  await page.getByText(`saved to ${folder}`).waitFor();
  expect(readFileSync(join(folder, 'invoices.csv'), 'utf8')).toContain('12.50');
  // A file that can't be fetched isn't called saved, whatever the box says.
  const lineDown = box.fail('GET /api/download', 'gone');
  await exportInvoices();
  await page.getByText('AI sent you a file').waitFor();
  lineDown();

  await open('Files');
  // This is no absolute path. It is refused when the field loses the focus, and the field goes
  // back to the last folder that was accepted.
  await field.fill('somewhere');
  await field.blur();
  await page.getByText("Couldn't set downloads directory.").waitFor();
  await expect.poll(() => field.inputValue()).toBe(folder);

  const runsPlugins = () => page.evaluate(() => __breloPreload.pluginsGetEnabled());
  await settings().getByRole('tab', { name: 'Extensions' }).click();
  await page.getByLabel('Run plugins on this machine').check();
  await expect.poll(runsPlugins).toBe(true);
  await settings().getByRole('tab', { name: 'General' }).click();
  await button('Reset all settings…').click();
  await button('Reset').click();
  // The reset empties the folder on both sides, but leaves the consent to run plugins on this
  // machine as it was.
  await expect
    .poll(async () => [(await hostConfig()).downloadsDir, box.state.config.downloadsDir, await runsPlugins()])
    .toEqual(['', '', true]);
});

test.each([
  ['answers', null],
  ['has a problem', 'The box had a problem. Clear locally and try again later.'],
])(
  'removing a server that %s leaves no token and ends in onboarding, where pairing works again',
  async (_, warning) => {
    const { page, box, home } = window;
    // Read before the removal, because the host's copy is empty afterwards and the searches below
    // need the value.
    const { boxToken = '' } = await hostConfig();
    if (warning) box.fail('DELETE /auth/revoke', 'broken', 1);
    await open('Box');
    await button('Remove server').click();
    await button('Remove').click();
    if (warning) {
      await page.getByRole('alert').filter({ hasText: warning }).waitFor();
      await button('Continue').click();
    }
    await page.getByText('Connect your server').waitFor();

    // A box that answers forgets the token. One that fails still holds it, so true is expected
    // there, while this side has to forget it in both cases.
    expect(box.pairing.tokens.has(boxToken)).toBe(warning !== null);
    expect((await hostConfig()).boxToken).toBe('');
    const stored = await page.evaluate(() => JSON.stringify({ ...localStorage }));
    for (const trace of [box.url, 'ses_', 'infra', 'marketing']) expect(stored).not.toContain(trace);
    // The address counts in the cache folder alone, but the token may not be in any file of the
    // home folder.
    const cached = filesWith(home.folder, box.url).filter(path => path.includes('Cache_Data'));
    expect([...filesWith(home.folder, boxToken), ...cached]).toEqual([]);

    // Pairing again is part of the test, and it also gives the next case a server to remove.
    await pairByHand(page, box.url, box.pairing.newCode());
  },
);
