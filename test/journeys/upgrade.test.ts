/** The client beside a box that goes through a major upgrade. */
import { expect, test } from 'vitest';
import type { BreloPreload } from '../../src/shared/bridge.ts';
import { startBox } from '../box/box.ts';
import { small } from '../box/fixtures.ts';
import { attach, createHome, startClient } from '../support/desktop.ts';

declare const __breloPreload: BreloPreload;

test('the gate covers the window until the box is through', async () => {
  const box = await startBox({ fixture: small });
  const home = createHome();
  const client = startClient(home, 'host/main.js');
  try {
    const page = await attach(home);
    await page.waitForFunction(() => '__breloPreload' in globalThis);
    const claim = { serverUrl: box.url, code: box.pairingCode };
    expect(await page.evaluate(input => __breloPreload.authClaim(input), claim)).toMatchObject({ ok: true });
    await page.reload();
    const sidebar = page.getByText('Workspace', { exact: true });
    await sidebar.waitFor();

    const gate = page.getByRole('dialog');
    box.upkeep.reach('copy', 0.5);
    await gate.getByRole('heading', { name: 'Upgrading your box' }).waitFor();
    // Nothing behind it can be clicked.
    await expect(sidebar.click({ timeout: 500 })).rejects.toThrow('intercepts pointer events');

    box.upkeep.fail();
    await gate.getByRole('button', { name: 'Copy details' }).click();
    await gate.getByText('Copied to the clipboard').waitFor();
    await gate.getByRole('button', { name: 'Retry' }).click();
    await gate.waitFor({ state: 'detached' });
    await sidebar.click();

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
    client.kill();
    await client.ended;
    await box.stop();
    home.remove();
  }
});
