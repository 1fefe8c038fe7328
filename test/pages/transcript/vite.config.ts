/*
 * Serves the transcript page together with its boxes. A request to `/box` names a fixture, gets
 * that fixture's box, and is answered with what the page needs to pair and the list of sessions. A
 * box is shared by all requests for its fixture and runs until the server closes.
 */
import { fileURLToPath } from 'node:url';
import react from '@vitejs/plugin-react';
import { defineConfig, type Plugin, type PreviewServer, type ViteDevServer } from 'vite';
import { type Fixture, startBox, type TestBox } from '../../box/box.ts';
import { longTranscript, workday } from '../../box/fixtures.ts';

const root = fileURLToPath(new URL('.', import.meta.url));
const FIXTURES: Record<string, Fixture> = { workday, long: longTranscript(10_000) };

/** Starts a box when it is first asked for. Scripts for its next reply come in as JSON. */
function boxes(): Plugin {
  // Keeps the promise and not the finished box, so a second request that comes while the box still
  // starts waits for the same one.
  const running = new Map<string, Promise<TestBox>>();
  const boxFor = (name: string) => {
    const held = running.get(name) ?? startBox({ fixture: FIXTURES[name], pace: 1, crossOrigin: true });
    running.set(name, held);
    return held;
  };
  const serve = ({ httpServer, middlewares }: ViteDevServer | PreviewServer) => {
    httpServer?.on('close', () => {
      // Going through the promise also stops a box that is still starting.
      for (const box of running.values()) void box.then(started => started.stop());
    });
    middlewares.use('/box', async (request, response) => {
      // The request carries only a path, and `URL` needs a base to parse it. The host is not used.
      const url = new URL(request.url ?? '/', 'http://page');
      const box = await boxFor(url.searchParams.get('fixture') ?? 'workday');
      // The script is handed over before the answer goes out, so whoever posted it can prompt as
      // soon as the answer is there. The answer is the same as for a GET.
      if (request.method === 'POST') {
        let body = '';
        for await (const chunk of request) body += chunk;
        box.script(JSON.parse(body));
      }
      const sessions = [...box.state.sessions.values()].map(({ id, title }) => ({ id, title }));
      response.end(JSON.stringify({ ...box.pair(), sessions }));
    });
  };
  // Both hooks get the same function, so `/box` works in development and in preview.
  return { name: 'boxes', configureServer: serve, configurePreviewServer: serve };
}

/** The transcript with boxes of its own, for whoever works on it: `npx vite test/pages/transcript`. */
export default defineConfig({
  root,
  cacheDir: `${root}/../../../node_modules/.vite-transcript`,
  plugins: [react(), boxes()],
  build: { target: 'chrome130' },
  server: { fs: { allow: [`${root}/../../..`] } },
});
