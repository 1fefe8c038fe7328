/** The page starts here: it settles on what it talks to, shows what it still knows, and draws. */
import { memoryStorage, replacePageStorage } from './foundation/page-storage.ts';
import './foundation/theme/base.css';
import { StrictMode } from 'react';
import { createRoot } from 'react-dom/client';
import type { BreloPreload } from '../shared/bridge.ts';
import { desktopHttpClientSeed } from '../shared/transport.ts';
import { forgetBox, installBridge, installHttpTransport } from './box/pairing.ts';
import { getBreloPreload } from './foundation/bridge.ts';
import { dropStoredToken, savedServer } from './foundation/credentials.ts';
import { keepFocus } from './foundation/kit/focus-keeper.ts';
import { holdPresses } from './foundation/kit/held-presses.ts';
import { goOnWriting } from './foundation/kit/keys-after-click.ts';
import { stepThroughPanes } from './foundation/kit/panes.ts';
import { dropStrayPresses } from './foundation/kit/stray-presses.ts';
import { watchWriting } from './foundation/kit/take-focus.ts';
import { initRendererLogging } from './foundation/log.ts';
import { isDemoMode } from './foundation/platform.ts';
import { loadPersistedSnapshot, useStore } from './foundation/store/store.ts';
import { keepAnimationsInStep } from './foundation/theme/in-step.ts';
import { applyTheme } from './foundation/theme/theme.ts';
import { watchClosing } from './foundation/unsent.ts';
import { migrateModelPrefs } from './models/migrate-prefs.ts';
import { keepDrafts } from './new-session/keep-drafts.ts';
import { App } from './shell/app.tsx';
import { findActiveWindow } from './shell/modes.ts';
import { ChatScreen } from './shell/screens.tsx';
import { askFirstSight } from './stream/first-sight.ts';

/**
 * Sets up the page's handlers for presses, focus and writing before the first render, so they are
 * in place when the first control appears. Without a root element it throws before any of them is
 * installed.
 */
function draw(): void {
  const root = document.getElementById('root');
  if (!root) throw new Error('The page has no place to draw in.');
  dropStrayPresses();
  holdPresses();
  goOnWriting();
  keepFocus();
  stepThroughPanes();
  watchWriting();
  keepAnimationsInStep();
  createRoot(root).render(
    <StrictMode>
      <App />
    </StrictMode>,
  );
}

/**
 * Reads the config, applies its theme and then takes one of two ways: without a seed the store
 * gets the config alone, with one the HTTP transport is installed and the saved snapshot loaded.
 * It catches its own failures, so `boot` goes on to draw in either case.
 */
async function chooseDesktopTransport(bridge: Partial<BreloPreload>): Promise<void> {
  try {
    // A bridge without `configGet` gives undefined, which is treated like a config without a
    // server.
    const config = await bridge.configGet?.();
    // Comes first because the page isn't drawn until this function is done, so the first frame
    // already has its theme.
    applyTheme(themeOf(config?.theme));
    const seed = desktopHttpClientSeed(config);
    // Whatever ended the pairing, what this page kept of the box ends with it. An install may have made another one.
    if (!config?.serverUrl || (seed && savedServer() !== seed.brelo_server)) forgetBox();
    // Stands before the early returns, so drafts are kept on a page without a pairing too.
    keepDrafts();
    // The setup shows at once, and not after a look at an empty workspace.
    if (!seed) return useStore.getState().applyConfig(config ?? {});
    const paired = installHttpTransport(seed);
    // Loaded before `paired` is looked at, so what is still known can show without a pairing. The
    // search for the active session reads the store and has to come later.
    loadPersistedSnapshot(config?.boxId);
    if (!paired) return;
    askForActiveSession();
    // Not awaited, so the first draw doesn't wait for it.
    void migrateModelPrefs();
  } catch (error) {
    console.warn('[vrl] configGet failed at entry:', error);
    applyTheme('system');
  }
}

/**
 * Reads the store once, without subscribing. With no active window, or one without a session id,
 * nothing is asked.
 */
function askForActiveSession(): void {
  const { projects, activeProjectName, activeWindowByProject } = useStore.getState();
  const active = findActiveWindow(projects, activeProjectName, activeWindowByProject);
  if (active?.window.opencodeSessionId) askFirstSight(active.window.opencodeSessionId);
}

/**
 * Takes whatever the config holds: undefined or an unknown word becomes 'system'.
 */
const themeOf = (value: unknown) => (value === 'light' || value === 'dark' ? value : 'system');

/**
 * Settles storage, transport and theme in turn and draws only after that, so the first render
 * finds them ready. A page with neither demo nor bridge goes straight to drawing.
 */
async function boot(): Promise<void> {
  // Before anything reads it: the demo neither sees nor touches what the real client keeps.
  if (isDemoMode) replacePageStorage(memoryStorage());
  dropStoredToken();
  const bridge = getBreloPreload();
  if (isDemoMode) {
    // Imported on demand, so other pages don't load the demo's code.
    (await import('./demo/boot.ts')).bootDemo();
    applyTheme('system');
  } else if (bridge) {
    installBridge(bridge);
    watchClosing();
    await chooseDesktopTransport(bridge);
    void initRendererLogging('desktop');
  }
  draw();
  ChatScreen.fetch();
}

void boot();
