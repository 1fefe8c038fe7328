/** What a box or its agents say can neither start a program here nor choose where files land. */
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { BreloPreload } from '../../src/shared/bridge.ts';
import type { Fixture } from '../box/box.ts';
import { addProject } from '../box/fixtures.ts';
import { startPaired } from '../support/paired.ts';

/**
 * Exists in the page, so it can be used only inside `page.evaluate`.
 */
declare const __breloPreload: BreloPreload;

const SECRET = '/home/dev/report.txt';

/** One session, whose agent has already said what the user may click on. */
const talking =
  (words: string): Fixture =>
  agents => {
    // Eight bytes long, as the size pushed with the file below says.
    agents.core.state.files.set(SECRET, 'a report');
    const [session] = addProject(agents, 'dev', 'main', ['Tempting']);
    agents.ask(session!, 'What now?', [{ say: words }]);
  };

const ADDRESSES = [
  'file:///etc/passwd',
  'smb://evil/share',
  'vscode://file/etc',
  'javascript:alert(1)',
  '//evil',
];
/**
 * The one address that may be opened. Its query contains shell syntax and has to arrive character
 * for character.
 */
const GOOD = 'https://example.com/?q=$(touch%20pwned)';

let client: Awaited<ReturnType<typeof startPaired>>;

beforeAll(async () => {
  // Numbers the links from 0, so `link 5` is the good one and is clicked last. Once it has been
  // opened, the five clicks before it have already been made.
  const links = [...ADDRESSES, GOOD].map((address, n) => `[link ${n}](${address})`);
  client = await startPaired(talking(links.join('\n\n')));
});

afterAll(() => client?.stop());

test('addresses', async () => {
  const { home, page } = client;
  for (const [n] of [...ADDRESSES, GOOD].entries()) await page.getByText(`link ${n}`).click();
  await expect.poll(home.opened).toEqual([GOOD]);
  // Past the page's own test, as a page gone wrong would do it.
  const refusals = await page.evaluate(
    addresses =>
      Promise.all(
        addresses.map(address =>
          __breloPreload.openExternal(address).then(
            () => address,
            () => 'refused',
          ),
        ),
      ),
    ADDRESSES,
  );
  expect(refusals).toEqual(ADDRESSES.map(() => 'refused'));
  expect(home.opened()).toEqual([GOOD]);
});

test('names', async () => {
  const { box, home, page } = client;
  // The folder that counts is the one in the user's home. The box asks for another one through its
  // configuration, and that folder must not even be created.
  const downloads = join(home.folder, 'Downloads');
  const elsewhere = join(home.folder, 'elsewhere');
  box.state.config.downloadsDir = elsewhere;
  box.core.configChanged();
  box.push({ kind: 'agentFile', payload: { remotePath: SECRET, name: '../../.bashrc', size: 8 } });
  await page.getByRole('button', { name: 'Save' }).click();
  await page.getByText('saved to').waitFor();
  const paths = await page.evaluate(
    remotePath =>
      Promise.all(
        ['../../.bashrc', '/etc/cron.d/job', '..'].map(name =>
          __breloPreload.downloadFileToDownloads(remotePath, name),
        ),
      ),
    SECRET,
  );
  // Only the last part of a name is kept: `/etc/cron.d/job` becomes `job`. For `..` nothing usable
  // remains, so the file is called `file`.
  expect(paths).toEqual(['.bashrc', 'job', 'file'].map(name => join(downloads, name)));
  // `report.txt` comes from the Save button, since the three direct calls returned other names. It
  // is named after the remote path, not after the name the box sent along.
  expect(readdirSync(downloads).sort()).toEqual(['.bashrc', 'file', 'job', 'report.txt']);
  expect(readFileSync(join(downloads, 'report.txt'), 'utf8')).toBe('a report');
  expect(existsSync(elsewhere)).toBe(false);
});
