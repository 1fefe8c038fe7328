// Takes the kit page's picture in both themes: node test/pages/kit/picture.mjs [folder, default dist/kit]
import { mkdir } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import { chromium } from 'playwright-core';
import { createServer } from 'vite';
import { findBrowser } from '../../../src/desktop/chromium/find-browser.mjs';

const folder = resolve(process.argv[2] ?? 'dist/kit');
await mkdir(folder, { recursive: true });

const server = await createServer({
  configFile: fileURLToPath(new URL('vite.config.ts', import.meta.url)),
  logLevel: 'warn',
  server: { port: 0 },
});
await server.listen();
const browser = await chromium.launch({
  executablePath: findBrowser(),
  args: process.getuid?.() === 0 ? ['--no-sandbox'] : [],
});

try {
  for (const theme of ['dark', 'light']) {
    const page = await browser.newPage({ viewport: { width: 1400, height: 900 }, reducedMotion: 'reduce' });
    page.on('pageerror', error => console.error(error));
    page.on('console', message => message.type() === 'error' && console.error(message.text()));
    await page.goto(`${server.resolvedUrls.local[0]}?theme=${theme}`);
    await page.waitForFunction(isDrawn);
    await forceStates(page);
    for (const frame of page.frames()) await frame.evaluate(() => document.activeElement?.blur());
    const file = join(folder, `kit-${theme}.png`);
    await page.screenshot({ path: file, fullPage: true });
    console.log(file);
    await page.close();
  }
} finally {
  await browser.close();
  await server.close();
}

/** Runs in the page: the small windows are drawn too, and every font is there. */
function isDrawn() {
  const frames = [...document.querySelectorAll('iframe')].map(frame => frame.contentDocument);
  return (
    frames.length > 0 &&
    frames.every(inner => inner?.querySelector('[role="dialog"], [role="menu"]')) &&
    [document, ...frames].every(({ fonts }) => fonts.status === 'loaded')
  );
}

/** Puts the elements below [data-state] into that state, as the browser's own tools can. */
async function forceStates(page) {
  const tools = await page.context().newCDPSession(page);
  await tools.send('DOM.enable');
  await tools.send('CSS.enable');
  const { root } = await tools.send('DOM.getDocument', { depth: -1, pierce: true });
  for (const state of ['hover', 'focus', 'focus-visible']) {
    const selector = `[data-state="${state}"] :is(button, input, [role="button"])`;
    for (const document of documentsIn(root)) {
      const { nodeIds } = await tools.send('DOM.querySelectorAll', { nodeId: document.nodeId, selector });
      for (const nodeId of nodeIds) {
        await tools.send('CSS.forcePseudoState', { nodeId, forcedPseudoClasses: [state] });
      }
    }
  }
}

function* documentsIn(node) {
  if (node.nodeName === '#document') yield node;
  for (const child of [...(node.children ?? []), node.contentDocument ?? []].flat())
    yield* documentsIn(child);
}
