import { fileURLToPath } from 'node:url';
import react from '@vitejs/plugin-react';
import { defineConfig } from 'vite';
import { startBox } from '../../box/box.ts';
import { askingForYou } from '../../box/fixtures.ts';

const root = fileURLToPath(new URL('.', import.meta.url));

/** Everything that asks the user, with a box of its own: `npx vite test/pages/cards`. */
export default defineConfig(async () => {
  const box = await startBox({ fixture: askingForYou, crossOrigin: true });
  return {
    root,
    cacheDir: `${root}/../../../node_modules/.vite-cards`,
    plugins: [react(), { name: 'box', closeBundle: () => box.stop() }],
    define: { BOX: JSON.stringify(box.pair()) },
    server: { fs: { allow: [`${root}/../../..`] } },
  };
});
