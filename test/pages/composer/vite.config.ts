import { fileURLToPath } from 'node:url';
import { defineConfig } from 'vite';
import { startBox } from '../../box/box.ts';
import { workday } from '../../box/fixtures.ts';
import { composerPage } from './page.ts';

/** The composer with a box of its own, for whoever works on it: `npx vite test/pages/composer`. */
export default defineConfig(async () => ({
  ...composerPage(await startBox({ fixture: workday, pace: 1, crossOrigin: true })),
  cacheDir: fileURLToPath(new URL('../../../node_modules/.vite-composer', import.meta.url)),
}));
