/** The transcript in a real page: while a reply grows, while it is scrolled, and when the user comes back to it. */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type Browser, chromium, type Page } from 'playwright-core';
import { build, type PreviewServer, preview } from 'vite';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { findBrowser } from '../../src/desktop/chromium/find-browser.mjs';
import type { TranscriptState } from '../../src/renderer/stream/transcript.ts';
import { judge, timeFrames } from './measure.ts';

const FRAME = 1000 / 60;
const LINE = 'The ledger keeps every booking once, and what the invoices say is derived from it. ';
const PROSE = `**Where they differ,** the ledger is right. ${LINE.repeat(4)}\n\n`.repeat(40);

declare const transcript: TranscriptState;

const outDir = mkdtempSync(join(tmpdir(), 'brelo-transcript-'));
let server: PreviewServer;
let browser: Browser;

beforeAll(async () => {
  const configFile = join(import.meta.dirname, '..', 'pages', 'transcript', 'vite.config.ts');
  const config = { configFile, build: { outDir, emptyOutDir: true } };
  await build({ ...config, logLevel: 'error' });
  server = await preview({ ...config, preview: { port: 0 } });
  browser = await chromium.launch({
    executablePath: findBrowser() ?? '',
    args: process.getuid?.() === 0 ? ['--no-sandbox'] : [],
  });
}, 60_000);

afterAll(async () => {
  await browser.close();
  await server.close();
  rmSync(outDir, { recursive: true });
});

async function open(fixture: string, session = ''): Promise<Page> {
  const page = await browser.newPage({ viewport: { width: 1400, height: 900 } });
  await page.goto(`${server.resolvedUrls?.local[0]}?fixture=${fixture}&session=${session}`);
  await page.locator('[data-message-id]').first().waitFor();
  return page;
}

/** Asks for a reply of this text, in 200 pieces a second. */
async function ask(page: Page, fixture: string, text: string) {
  const steps = JSON.stringify([{ say: text, perSecond: 200 }]);
  await page.evaluate(
    ([name, body]) => fetch(`/box?fixture=${name}`, { method: 'POST', body }),
    [fixture, steps],
  );
  await page.getByRole('textbox').fill('Tell me more.');
  await page.keyboard.press('Enter');
  await page.getByText('Where they differ,').first().waitFor();
}

test('a long reply is drawn with every frame, and its end stays in sight', async () => {
  const page = await open('workday', 'landing');
  await ask(page, 'workday', PROSE);
  judge('frame while a long reply streams', FRAME, await page.evaluate(timeFrames, 600));
  const scroller = page.locator('[data-virtuoso-scroller]');
  const fromTail = () =>
    scroller.evaluate(element => element.scrollHeight - element.scrollTop - element.clientHeight);
  expect(await fromTail()).toBeLessThanOrEqual(1);
});

test('a reader stays where they are while a reply grows above them', async () => {
  const page = await open('long');
  await page.mouse.move(800, 400);
  await page.mouse.wheel(0, -1500);
  await page.waitForTimeout(300);
  const moved = await page.evaluate(async line => {
    const rows = [...document.querySelectorAll<HTMLElement>('[data-message-id]')];
    const place = (row: Element) => row.getBoundingClientRect();
    const read = rows.find(row => place(row).top > 200)!;
    const above = rows.findLast(row => row.querySelector('p, li') && place(row).bottom < 0)!;
    const { id: messageID } = transcript.messages!.find(
      ({ info }) => info.id === above.dataset.messageId,
    )!.info;
    const message = transcript.messages!.find(({ info }) => info.id === messageID)!;
    const partID = message.parts.find(({ type }) => type === 'text')!.id;
    const before = { top: place(read).top, height: above.offsetHeight };
    let farthest = 0;
    for (let piece = 0; piece < 60; piece += 1) {
      transcript.applyStreamFlush({ messageID, partID, field: 'text', text: line });
      await new Promise(requestAnimationFrame);
      await new Promise(resolve => setTimeout(resolve));
      farthest = Math.max(farthest, Math.abs(place(read).top - before.top));
    }
    return { by: farthest, while: above.offsetHeight - before.height };
  }, LINE);
  console.log(`a reply grew by ${moved.while} px above the reader, whose row moved by ${moved.by} px`);
  expect(moved.while).toBeGreaterThan(500);
  expect(moved.by).toBeLessThanOrEqual(1);
});

test('10,000 messages scroll, and a reply streams below them', async () => {
  const page = await open('long');
  await page.mouse.move(800, 400);
  await page.locator('[data-virtuoso-scroller]').focus();
  await page.keyboard.press('Home');
  await page.getByText('Load earlier messages').click();
  await page.getByText('Loading…').waitFor({ state: 'detached' });
  const frames = page.evaluate(timeFrames, 300);
  let measuring = true;
  void frames.finally(() => {
    measuring = false;
  });
  while (measuring) await page.mouse.wheel(0, -60);
  judge('frame while scrolling, 10,000 messages', FRAME, await frames);

  await page.getByTitle('Jump to latest').click();
  await ask(page, 'long', PROSE);
  judge('frame while a reply streams below 10,000 messages', FRAME, await page.evaluate(timeFrames, 300));
});

test('a session that was open before is there with the next frame', async () => {
  const page = await open('workday', 'deploy');
  const names = ['Investigate 500s in /api/v1/orders', 'Deploy billing service'];
  await page.getByRole('button', { name: names[0] }).click();
  await page.getByText('Go on.').waitFor();
  const times = await page.evaluate(async titles => {
    const buttons = titles.map(
      title => [...document.querySelectorAll('button')].find(({ textContent }) => textContent === title)!,
    );
    const painted = new MessageChannel();
    const spent: number[] = [];
    for (let round = 1; round < 60; round += 1) {
      const start = await new Promise<number>(requestAnimationFrame);
      buttons[round % 2]!.click();
      await new Promise(resolve => {
        painted.port1.onmessage = resolve;
        painted.port2.postMessage(null);
      });
      spent.push(performance.now() - start);
      const rows = [...document.querySelectorAll('[data-message-id]')].filter(row => row.checkVisibility());
      if (rows.length < 3) throw new Error('The session came without its rows.');
    }
    return spent;
  }, names);
  judge('switch to a visited session, painted', FRAME, times);
});
