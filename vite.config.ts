import { join } from 'node:path';
import react from '@vitejs/plugin-react';
import { defineConfig } from 'vite';

/** The first script comes in four files, which the browser reads side by side: these, and the rest. */
const FIRST_SCRIPTS = Object.entries({
  react: /node_modules[\\/](react|react-dom|scheduler)[\\/]/,
  motion: /node_modules[\\/](framer-)?motion/,
  foundation: /src[\\/](shared|renderer[\\/](rules|foundation|box))[\\/]/,
}).map(([name, test]) => ({ name, test, tags: ['$initial' as const] }));

/** The voice call has a page of its own, in a build with the voice switch. */
const PAGES = process.env.VITE_BRELO_VOICE === '1' ? ['index', 'call'] : ['index'];

/** The page. The host and its scripts are built by scripts/build.mjs. */
export default defineConfig({
  root: 'src/renderer',
  base: '/',
  plugins: [react()],
  build: {
    outDir: '../../dist/page',
    emptyOutDir: true,
    target: 'chrome130',
    assetsInlineLimit: 0,
    chunkSizeWarningLimit: 1500,
    modulePreload: { polyfill: false },
    rolldownOptions: {
      input: Object.fromEntries(
        PAGES.map(name => [name, join(import.meta.dirname, 'src/renderer', `${name}.html`)]),
      ),
      output: { codeSplitting: { groups: FIRST_SCRIPTS } },
    },
  },
});
