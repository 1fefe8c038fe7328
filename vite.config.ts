import react from '@vitejs/plugin-react';
import { defineConfig } from 'vite';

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
    // The files come from this machine, so one large one is quicker than many.
    chunkSizeWarningLimit: 1500,
    modulePreload: { polyfill: false },
  },
});
