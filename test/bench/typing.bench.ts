/** Typing while a reply streams: nothing may come between a key and its letter. */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { chromium } from 'playwright-core';
import { build, preview } from 'vite';
import { test } from 'vitest';
import { findBrowser } from '../../src/desktop/chromium/find-browser.mjs';
import { startBox } from '../box/box.ts';
import { flood, workday } from '../box/fixtures.ts';
import { composerPage } from '../pages/composer/page.ts';
import { judge } from './measure.ts';

const FRAME = 1000 / 60;
const TEXT = 'Then add the new endpoint to the docs, and tell support about it. '.repeat(4);

/** Begins to time each key, from its press until the frame with its letter is painted. Runs in the page. */
function timeKeys() {
  const times: number[] = [];
  const pressed: number[] = [];
  const painted = new MessageChannel();
  painted.port1.onmessage = () => {
    times.push(...pressed.splice(0).map(press => performance.now() - press));
  };
  addEventListener('keydown', ({ timeStamp }) => {
    pressed.push(timeStamp);
    requestAnimationFrame(() => painted.port2.postMessage(null));
  });
  Object.assign(globalThis, { times });
}

declare const times: number[];

test('a letter is drawn with the next frame while a reply streams', async () => {
  const box = await startBox({ fixture: workday, pace: 1, crossOrigin: true });
  const outDir = mkdtempSync(join(tmpdir(), 'brelo-typing-'));
  const config = { ...composerPage(box), configFile: false as const, build: { outDir, emptyOutDir: true } };
  await build({ ...config, logLevel: 'warn' });
  const server = await preview({ ...config, preview: { port: 0 } });
  const browser = await chromium.launch({
    executablePath: findBrowser() ?? '',
    args: process.getuid?.() === 0 ? ['--no-sandbox'] : [],
  });
  try {
    const page = await browser.newPage();
    await page.goto(`${server.resolvedUrls?.local[0]}?project=marketing`);
    box.script(flood(60));
    await page.getByRole('textbox').fill('Report, please');
    await page.keyboard.press('Enter');
    await page.getByText('All is well. All is well.').waitFor();

    await page.evaluate(timeKeys);
    for (const [name, start] of Object.entries({ 'plain text': '', 'a command': '/help ' })) {
      await page.getByRole('textbox').fill(start);
      await page.evaluate(() => times.splice(0));
      await page.keyboard.type(TEXT, { delay: 15 });
      judge(`key press to drawn letter, ${name}, reply streaming`, FRAME, await page.evaluate(() => times));
    }
  } finally {
    await browser.close();
    await server.close();
    await box.stop();
    rmSync(outDir, { recursive: true });
  }
});
