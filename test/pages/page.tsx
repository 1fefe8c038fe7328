/** What the development pages do alike. `?theme=light` shows the other theme. */
import '../../src/renderer/foundation/theme/base.css';
import { type ReactNode, StrictMode } from 'react';
import { createRoot } from 'react-dom/client';
import { installHttpTransport } from '../../src/renderer/box/pairing.ts';
import { useStore } from '../../src/renderer/foundation/store/store.ts';
import { applyTheme } from '../../src/renderer/foundation/theme/theme.ts';

declare const BOX: { serverUrl: string; boxToken: string };

export const query = new URLSearchParams(location.search);

/** Pairs the page with its box, and fetches what is on it. */
export async function connect(): Promise<void> {
  installHttpTransport({ brelo_server: BOX.serverUrl, brelo_token: BOX.boxToken });
  await useStore.getState().refresh();
}

/** Last of all, since a box brings a theme of its own. */
export function draw(page: ReactNode): void {
  applyTheme(query.get('theme') === 'light' ? 'light' : 'dark');
  createRoot(document.getElementById('root')!).render(<StrictMode>{page}</StrictMode>);
}
