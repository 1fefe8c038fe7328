import { join } from 'node:path';
import react from '@vitejs/plugin-react';
import { defineConfig } from 'vite';

/** The first script comes in files that the browser reads side by side: these, and the rest. */
const FIRST_SCRIPTS = {
  react: /node_modules[\\/](react|react-dom|scheduler)[\\/]/,
  foundation: /src[\\/](shared|renderer[\\/](rules|foundation|box))[\\/]/,
  // Not a page's own start, nor the call's page: both pages may load this file.
  shell: /src[\\/]renderer[\\/](?!main\.tsx|\w+\.html|call[\\/])/,
};

/**
 * The chat's code, which nearly every start needs next. Each file takes what its module imports and no earlier
 * one has. Left to itself, the bundler would make forty of them.
 */
const CHAT_SCRIPTS = {
  dialogs: /foundation[\\/]kit[\\/](dialogs|toasts|form)\.tsx/,
  markdown: /foundation[\\/]markdown[\\/]markdown\.tsx/,
  transcript: /transcript[\\/]list[\\/]transcript\.tsx/,
  chat: /shell[\\/](chat-screen|global-toasts)\.tsx/,
};

/** What a chat draws late, and the screens that are fetched ahead: a request costs more than most of their modules. */
const LATER_SCRIPTS = {
  'in-chat':
    /seats[\\/]usage[\\/]usage-dial\.tsx|forge[\\/]panels\.tsx|media[\\/]ready-media\.tsx|routines[\\/](answers|dates)\.ts/,
  work: /(new-session-screen|search-palette|inbox-palette|artifacts-panel)\.tsx/,
  settings: /settings[\\/]settings\.tsx/,
  routines: /routines-root\.tsx/,
  cto: /cto[\\/]overview[\\/]overview\.tsx/,
};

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
      output: {
        codeSplitting: {
          groups: [
            ...Object.entries(FIRST_SCRIPTS).map(([name, test]) => ({
              name,
              test,
              tags: ['$initial' as const],
            })),
            ...Object.entries({ ...CHAT_SCRIPTS, ...LATER_SCRIPTS }).map(([name, test]) => ({ name, test })),
          ],
        },
      },
    },
  },
});
