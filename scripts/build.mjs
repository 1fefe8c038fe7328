// Builds the page, the host process with the scripts it puts into the page, and the simulated box.
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { build } from 'vite';
import { firstLoadLimit } from './first-load.mjs';
import { root } from './prepare.mjs';

const from = path => join(root, path);

/** A script for the page's own worlds: one file, no imports left. */
const pageScript = (name, entry) => ({
  configFile: false,
  logLevel: 'warn',
  build: {
    outDir: from('dist/host'),
    emptyOutDir: false,
    target: 'chrome130',
    lib: { entry: from(entry), formats: ['iife'], name: '_', fileName: () => name },
  },
});

/** A program for Node: packages stay where npm put them, but for one whose many files delay the start. */
const program = (outDir, entries) => ({
  configFile: false,
  logLevel: 'warn',
  ssr: { noExternal: ['yaml'] },
  build: {
    ssr: true,
    outDir: from(outDir),
    emptyOutDir: false,
    target: 'node20',
    rollupOptions: { input: entries.map(from), output: { entryFileNames: '[name].js' } },
  },
});

await Promise.all(
  [
    { configFile: from('vite.config.ts'), logLevel: 'warn', plugins: [firstLoadLimit()] },
    pageScript('main-world.js', 'src/desktop/chromium/page-scripts/main-world.ts'),
    pageScript('isolated-world.js', 'src/desktop/chromium/page-scripts/isolated-world.ts'),
    program('dist/host', ['src/main/main.ts']),
    program('dist/box', ['test/box/serve.ts']),
    program('dist/probe', ['test/support/probe-host.ts']),
  ].map(options => build(options)),
);
if (!existsSync(from('dist/page/index.html'))) throw new Error('The page was not built.');
