/** The packaged client in an empty home, from its archive to its first update. */
import { spawn } from 'node:child_process';
import { readdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';
import type { BreloPreload } from '../../src/shared/bridge.ts';
import { startBox } from '../box/box.ts';
import { workday } from '../box/fixtures.ts';
import { attach, createHome } from '../support/desktop.ts';
import { promptField } from '../support/paired.ts';
import { execute, makeReleases } from '../support/release.ts';

/**
 * Declared for its type alone, so no code comes of it. The name exists in the client's page and
 * may be used just inside a function given to `page.evaluate`; in the test's own process it would
 * throw a ReferenceError.
 */
declare const __breloPreload: BreloPreload;

// Skipped on other platforms, as the steps lean on `pgrep`, a `.desktop` entry and `.local/bin`.
// The long timeout leaves room for the waits of 60 and 120 seconds near the end.
test.runIf(process.platform === 'linux')(
  'install, pair by a link, update, and be paired still',
  { timeout: 400_000 },
  async () => {
    const home = createHome();
    const { folder, env } = home;
    const box = await startBox({ fixture: workday });
    box.upkeep.changelog.entries = [{ version: '1.5.0' }];
    const releases = await makeReleases(folder, ['1.5.0', '1.6.0']);
    let page: Page | undefined;
    // Registered before anything is installed, so a failure halfway still cleans up; `page` may
    // then be undefined. The home goes last, when no process works in it. `pgrep` fails if nothing
    // matches, and the catch turns that into the null that ends the poll.
    onTestFinished(async () => {
      await page?.close().catch(() => {});
      await Promise.all([box.stop(), releases.stop()]);
      // The client is no child of ours any more: it has ended when nothing names its folder.
      await expect.poll(() => execute('pgrep', ['-f', folder]).catch(() => null)).toBeNull();
      home.remove();
    });
    releases.publish('1.5.0');

    const unpacked = await releases.unpack('1.5.0');
    expect((await execute(join(unpacked, 'install'), { env })).stdout).toContain(
      'Brelo UI 1.5.0 is installed',
    );
    // From here on the installed copy has to stand by itself: a launcher or icon that pointed into
    // the unpacked archive would fail the checks below.
    rmSync(unpacked, { recursive: true });
    const version = async () =>
      (await execute(join(folder, '.local/bin/brelo-ui'), ['--version'], { env })).stdout;
    expect(await version()).toBe('1.5.0\n');

    // As the desktop does it with a link.
    const entry = readFileSync(join(folder, 'share/applications/brelo.desktop'), 'utf8');
    expect(entry).toContain('\nMimeType=x-scheme-handler/brelo;\n');
    expect(readFileSync(/^Icon=(.+)/m.exec(entry)![1]!, 'utf8')).toContain('<svg');
    // Takes the program from the entry's `Exec` line and puts the link where `%u` stands. The
    // server's address is encoded because it is a value inside another address. Nothing waits for
    // the process: its effect is looked for in the page.
    const openLink = (code: string) => {
      const link = `brelo://pair?box=${box.pairing.boxId}&code=${code}&server=${encodeURIComponent(box.url)}`;
      spawn(/^Exec=(.+) %u/m.exec(entry)![1]!, [link], { env, stdio: 'ignore' });
    };
    openLink(box.pairingCode);
    page = await attach(home);
    const code = page.getByLabel('Pairing code');
    await expect.poll(() => code.inputValue()).toBe(box.pairingCode);
    await code.press('Enter');
    await page.getByRole('button', { name: 'Next' }).click();
    await page.getByRole('button', { name: 'Start using Brelo' }).click();
    await page.getByRole('treeitem').first().waitFor();

    // The client is running and paired now. `code` still belongs to the same page, so the second
    // link has to arrive in the open window.
    openLink('123456');
    await expect.poll(() => code.inputValue()).toBe('123456');
    releases.publish('1.6.0');
    await page.getByRole('button', { name: 'Keep the current server' }).click();
    await page.getByText('Brelo Desktop has an update available').waitFor();
    // Put in front, so the list runs from the newest version to the oldest.
    box.upkeep.changelog.entries.unshift({
      version: '1.6.0',
      markdown: '- A quicker start',
      components: ['desktop'],
    });
    // Without `exact` the name would match any button that has "update" in it. The first click
    // opens the dialog, the second confirms in it.
    await page.getByRole('button', { name: 'Update', exact: true }).click();
    await page.getByRole('dialog').getByRole('button', { name: 'Update', exact: true }).click();
    // The window doesn't close in the middle of a sentence.
    await promptField(page).pressSequentially('Half a sentence');
    const restart = page.getByRole('button', { name: 'Restart to update' });
    await restart.waitFor({ timeout: 60_000 });
    // Listened for before the click, as a close that came before the listener would be missed.
    const closing = page.waitForEvent('close', { timeout: 120_000 });
    await restart.click();
    await closing;

    // The old page is gone for good. Nothing here starts the client again, so attaching also shows
    // that it came back by itself.
    page = await attach(home);
    await page.getByRole('dialog').getByText('1.6.0').first().waitFor();
    await page.keyboard.press('Escape');
    await page.getByRole('treeitem').first().waitFor();
    await expect.poll(() => promptField(page).inputValue()).toBe('Half a sentence');
    expect(await page.evaluate(() => __breloPreload.clientVersion())).toEqual({ version: '1.6.0' });
    expect(await version()).toBe('1.6.0\n');
    // The new version lies beside the old one and doesn't replace it.
    expect(readdirSync(join(folder, 'share/brelo/versions'))).toEqual(['1.5.0', '1.6.0']);
  },
);
