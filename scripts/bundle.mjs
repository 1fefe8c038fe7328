// Builds the client: its page, its host, and the scripts that the host puts into the page.
import { copyFileSync, existsSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { build } from 'vite';
import { firstLoadLimit } from './first-load.mjs';
import { root } from './prepare.mjs';

const from = path => join(root, path);

/** Holds compiled code, so it stays a package of its own. */
export const NATIVE_PACKAGE = '@napi-rs/keyring';

const PAGE_SCRIPTS = ['main-world', 'isolated-world', 'frame-world', 'frame-main-world'];

/** A script for the page's own worlds: one file, no imports left. */
const pageScript = (outDir, name) => ({
  configFile: false,
  build: {
    outDir,
    emptyOutDir: false,
    target: 'chrome130',
    lib: {
      entry: from(`src/desktop/chromium/page-scripts/${name}.ts`),
      formats: ['iife'],
      name: '_',
      fileName: () => `${name}.js`,
    },
  },
});

/** A program for Node. */
export const program = (outDir, entries, format = 'es') => ({
  configFile: false,
  logLevel: 'warn',
  build: {
    ssr: true,
    outDir,
    emptyOutDir: false,
    target: 'node20',
    rollupOptions: {
      input: entries.map(from),
      output: {
        format,
        entryFileNames: '[name].js',
        chunkFileNames: '[name]-[hash].js',
        dynamicImportInCjs: false,
      },
    },
  },
});

/** Fills "page" and "host" in the folder. `constants` are the build's settings. */
export async function buildClient(folder, constants = {}) {
  const [page, host] = [join(folder, 'page'), join(folder, 'host')];
  const define = Object.fromEntries(
    Object.entries(constants).map(([name, value]) => [name, JSON.stringify(value)]),
  );
  rmSync(host, { recursive: true, force: true });
  await Promise.all(
    [
      {
        configFile: from('vite.config.ts'),
        build: { outDir: page },
        plugins: [firstLoadLimit()],
      },
      ...PAGE_SCRIPTS.map(name => pageScript(host, name)),
      // As CommonJS Node starts it without its loader for modules.
      {
        ...program(host, ['src/main/main.ts'], 'cjs'),
        ssr: { noExternal: true, external: [NATIVE_PACKAGE] },
      },
    ].map(options => build({ logLevel: 'warn', define, ...options })),
  );
  writeFileSync(join(host, 'package.json'), '{ "type": "commonjs" }\n');
  copyFileSync(from('src/renderer/foundation/theme/mark.svg'), join(host, 'icon.svg'));
  if (!existsSync(join(page, 'index.html'))) throw new Error('The page was not built.');
}
