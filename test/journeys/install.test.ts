/*
 * Takes the desktop host through a whole first setup: install over a fake SSH server, pair with a
 * test box, chat, and read the phone's pairing link from the QR image on screen. Server and box
 * are tied together by the pairing file in the server's home, which tells the client where the box
 * is. Rewriting `install.sh` decides how each attempt ends, so it must happen before the button
 * that runs it is pressed. The script also leaves marker files, by which the test knows how far it
 * has come.
 */
import { join } from 'node:path';
import { type IPty, spawn } from '@lydell/node-pty';
import jsQR from 'jsqr';
import { expect, onTestFinished, test } from 'vitest';
import { parsePairPayload } from '../../src/renderer/rules/pairing.ts';
import type { BreloPreload } from '../../src/shared/bridge.ts';
import { startBox } from '../box/box.ts';
import { workday } from '../box/fixtures.ts';
import { expectAccessible } from '../support/axe.ts';
import { attach, createHome, dist } from '../support/desktop.ts';
import { fakeServer } from '../support/fake-ssh.ts';
import { promptField } from '../support/paired.ts';

declare const __breloPreload: BreloPreload;

test('from a bare server to a paired desktop, and on to a phone', async () => {
  const box = await startBox({ fixture: workday });
  const home = createHome();
  const server = fakeServer(home.folder);
  server.write('passphrase', 'open sesame');
  // Makes sudo fail without a password, so that the installer has to ask for one.
  server.program('sudo', 'exit 1');
  server.write('install.sh', 'echo "▸ Fetching manifest"; exit 1');
  const { boxId } = box.pairing;
  server.write(
    '.brelo/pairing.json',
    JSON.stringify({ pairing_code: box.pairingCode, box_id: boxId, serverUrl: box.url }),
  );
  // Must be set before `open`, because the host gets this environment when it is spawned.
  Object.assign(home.env, { BRELO_SSH_BIN: server.ssh });
  let client: IPty;
  let ended: Promise<unknown>;
  // From a terminal, in which ssh would like to ask its questions.
  const open = () => {
    // Each call replaces `client` and `ended`, so the cleanup deals with the host started last.
    // Both are assigned before anything is awaited, which lets the cleanup work even if `attach`
    // fails.
    client = spawn(process.execPath, [join(dist, 'host/main.js')], { env: home.env });
    ended = new Promise(resolve => client.onExit(resolve));
    return attach(home);
  };
  onTestFinished(async () => {
    client.kill('SIGTERM');
    await ended;
    await box.stop();
    home.remove();
  });
  let page = await open();
  const press = (name: string) => page.getByRole('button', { name, exact: true }).click();
  const answer = async (field: string, secret: string) => {
    await page.getByPlaceholder(field).fill(secret);
    await page.keyboard.press('Enter');
  };

  // Switched on now so that the check after pairing can see it switched off.
  await page.evaluate(() => __breloPreload.pluginsSetEnabled(true));
  await page.getByText('2 hosts from ~/.ssh/config').waitFor();
  await expectAccessible(page);
  // The second press lands where "Cancel" has come to stand.
  await page.getByRole('button', { name: 'Install & pair' }).dblclick();
  await press('Trust & continue');
  // A question outlasts the page.
  await page.getByText('Unlock your SSH key').waitFor();
  await page.reload();
  await answer('Passphrase', 'open sesame');
  await page.getByText('Administrator password needed on this server').waitFor();
  await expectAccessible(page);
  await press('Cancel');
  await page.getByText('Cancelled').waitFor();

  // `seen` tells that the script runs and has found the password file; `over` tells that it has
  // ended, two seconds later.
  server.write('install.sh', 'cp ~/.brelo-sudo-pass ~/seen; sleep 2; echo > ~/over');
  await press('Install & pair');
  await answer('Passphrase', 'open sesame');
  await answer('Password for prod', 'hunter2');
  await expect.poll(() => server.has('seen')).toBe(true);
  // SIGKILL leaves the host no time to tidy up, so the password file has to disappear without its
  // help. The wait for `over` keeps the old script from running into the next attempt.
  client!.kill('SIGKILL');
  await expect.poll(() => server.has('.brelo-sudo-pass')).toBe(false);
  await expect.poll(() => server.has('over')).toBe(true);
  server.write('install.sh', 'echo "▸ Fetching manifest"; exit 1');
  page = await open();

  // The first round fails and is diagnosed; the second succeeds and leaves the loop after its
  // answers. Both secrets are asked for again in each round, while the question of trust came only
  // at the very first attempt.
  for (const button of ['Install & pair', 'Try again']) {
    await press(button);
    await answer('Passphrase', 'open sesame');
    await answer('Password for prod', 'hunter2');
    if (button === 'Try again') break;
    await page.getByText('Install failed at “Download release”').waitFor();
    await press('Copy diagnostics');
    // With the `s` flag the dot crosses lines, and `$` without `m` is the end of the whole text.
    // The script's last line must therefore also be the last of the diagnostics.
    await expect
      .poll(() => page.evaluate(() => __breloPreload.readClipboardText()))
      .toMatch(/^## BreloUI installer diagnostics\nalias: prod\n.*▸ Fetching manifest$/s);
    // Puts ten thousand lines in front of the one that matters, and ends with success because
    // `echo` does.
    server.write('install.sh', 'cp ~/.brelo-sudo-pass ~/seen; seq 10000; echo "Tailscale detected"');
  }
  await page.getByText('Connected to prod').waitFor();
  expect(await page.evaluate(() => __breloPreload.pluginsGetEnabled())).toBe(false);
  // Proves that the password reached the script, complete with its line break. Its file must be
  // gone afterwards.
  expect(server.read('seen')).toBe('hunter2\n');
  await expect.poll(() => server.has('.brelo-sudo-pass')).toBe(false);
  await press('Next →');
  await press('Connect');
  await answer('paste your API key', 'sk-test');
  // Agents are at work on this box.
  await press('Restart now');
  await page.getByText('not connected').waitFor({ state: 'detached' });
  await expectAccessible(page);
  await press('Start using Brelo');

  await page.getByRole('treeitem', { name: 'Investigate 500s' }).first().click();
  box.script([{ say: 'The new box answers.' }]);
  await promptField(page).fill('Are you there?');
  await promptField(page).press('Enter');
  await page.getByText('The new box answers.').waitFor();

  await page.keyboard.press('Control+,');
  await page.getByRole('tab', { name: 'Box' }).click();
  const pixels = await page.getByAltText(/^Pairing QR/).evaluate(async (image: HTMLImageElement) => {
    // An image that isn't decoded yet would leave the canvas blank.
    await image.decode();
    const canvas = new OffscreenCanvas(200, 200).getContext('2d')!;
    canvas.drawImage(image, 0, 0, 200, 200);
    // The result has to pass from the page to the test as plain data, so the 200 × 200 × 4 =
    // 160,000 colour values travel as one string and are turned back into bytes below.
    return canvas.getImageData(0, 0, 200, 200).data.join();
  });
  const link = jsQR(Uint8ClampedArray.from(pixels.split(','), Number), 200, 200)?.data;
  expect(parsePairPayload(link)).toEqual({ boxId, code: box.pairing.code, serverUrl: box.url });
});
