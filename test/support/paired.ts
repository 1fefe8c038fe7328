import type { BreloPreload } from '../../src/shared/bridge.ts';
import { type Fixture, startBox } from '../box/box.ts';
import { attach, createHome, startClient } from './desktop.ts';

declare const __breloPreload: BreloPreload;

/** The real client, paired with a box of its own and showing its sidebar. */
export async function startPaired(fixture: Fixture) {
  const box = await startBox({ fixture });
  const home = createHome();
  const client = startClient(home, 'host/main.js');
  const stop = async () => {
    client.kill();
    await client.ended;
    await box.stop();
    home.remove();
  };
  try {
    const page = await attach(home);
    await page.waitForFunction(() => '__breloPreload' in globalThis);
    const claim = { serverUrl: box.url, code: box.pairingCode };
    await page.evaluate(input => __breloPreload.authClaim(input), claim);
    await page.reload();
    await page.getByRole('treeitem').first().waitFor();
    return { box, page, stop };
  } catch (error) {
    await stop();
    throw error;
  }
}
