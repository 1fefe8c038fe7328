import { fileURLToPath } from 'node:url';
import react from '@vitejs/plugin-react';
import { defineConfig } from 'vite';
import { type Fixture, startBox } from '../../box/box.ts';
import { BoxClient } from '../../box/client.ts';
import { askingForYou, workday } from '../../box/fixtures.ts';
import { everyTool } from './every-tool.ts';

const root = fileURLToPath(new URL('.', import.meta.url));

async function readBox(fixture: Fixture) {
  const box = await startBox({ fixture });
  const client = new BoxClient(box.pair());
  const shown = [...box.state.sessions.values()].filter(({ parentId }) => !parentId);
  const sessions = shown.map(async ({ id, title }) => ({
    title,
    messages: await client.call('opencode:messages', id, { limit: 1000, view: true }),
  }));
  const read = { sessions: await Promise.all(sessions), jobs: await client.call('delegate:list') };
  await box.stop();
  return read;
}

/** The transcript's tool calls on one page, for whoever works on them: `npx vite test/pages/tools`. */
export default defineConfig({
  root,
  cacheDir: `${root}/../../../node_modules/.vite-tools`,
  plugins: [
    react(),
    {
      name: 'boxes',
      configureServer: server => {
        server.middlewares.use('/boxes.json', async (_, response) => {
          response.end(JSON.stringify(await Promise.all([everyTool, workday, askingForYou].map(readBox))));
        });
      },
    },
  ],
  server: { fs: { allow: [`${root}/../../..`] } },
});
