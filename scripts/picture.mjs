// Takes the README's picture: the real window, showing the demo.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { ensureBrowser, ensureBuilt, ensurePackages, root } from './prepare.mjs';

ensurePackages();
ensureBrowser();
ensureBuilt();
const { chromium } = await import('playwright-core');

const home = mkdtempSync(join(tmpdir(), 'brelo-picture-'));
/**
 * An empty home of its own keeps the user's settings and profile out of the picture. With port 0
 * the browser picks a free port and writes it to the file that is awaited below.
 */
const env = {
  ...process.env,
  HOME: home,
  XDG_CONFIG_HOME: home,
  XDG_DATA_HOME: home,
  XDG_RUNTIME_DIR: home,
  BRELO_HEADLESS: '1',
  BRELO_BROWSER_FLAGS: '--remote-debugging-port=0',
};
const client = spawn(process.execPath, [join(root, 'dist/host/main.js'), '--demo'], { env });
try {
  const note = join(home, 'brelo-dev/browser/DevToolsActivePort');
  // Also ends when the client exits before the file is there, so a failed start isn't polled
  // forever; reading the file then throws.
  while (!existsSync(note) && client.exitCode === null) await sleep(100);
  await sleep(2000);
  const [port] = readFileSync(note, 'utf8').split('\n');
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
  const [page] = browser.contexts()[0].pages();
  await page.setViewportSize({ width: 1400, height: 800 });
  await page.emulateMedia({ colorScheme: 'dark' });
  await page.getByText('resolveInHome').first().waitFor();
  // Keeps the pointer in the corner, so that nothing in the picture shows as hovered.
  await page.mouse.move(0, 0);
  await sleep(1000);
  await page.screenshot({ path: join(root, 'docs/window.png') });
} finally {
  client.kill();
  // The folder is deleted only after the client has ended, since until then it could still write
  // there.
  await once(client, 'exit');
  rmSync(home, { recursive: true, force: true, maxRetries: 20 });
}
