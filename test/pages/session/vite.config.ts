import { fileURLToPath } from 'node:url';
import react from '@vitejs/plugin-react';
import { defineConfig } from 'vite';
import { startBox } from '../../box/box.ts';
import { workday } from '../../box/fixtures.ts';

const root = fileURLToPath(new URL('.', import.meta.url));

/** The session header and the model menu against a box of their own: `npx vite test/pages/session`. */
export default defineConfig({
  root,
  cacheDir: `${root}/../../../node_modules/.vite-session`,
  plugins: [
    react(),
    {
      name: 'box',
      configureServer: async server => {
        const box = await startBox({ fixture: workday, crossOrigin: true });
        const [opus] = box.state.models;
        box.state.models.push(
          { ...opus!, id: 'claude-opus-4-7-fast', name: 'Claude Opus 4.7 Fast' },
          { ...opus!, id: 'claude-opus-3', name: 'Claude Opus 3', status: 'deprecated' },
          { providerID: 'mistral', id: 'codestral', name: 'Codestral' },
        );
        server.httpServer?.on('close', () => box.stop());
        server.middlewares.use('/pairing.json', (_, response) => {
          response.end(JSON.stringify(box.pair()));
        });
      },
    },
  ],
  server: { fs: { allow: [`${root}/../../..`] } },
});
