import { vi } from 'vitest';
import { WebSocket } from 'ws';
import { httpApi } from '../../src/renderer/box/http-api.ts';
import { setWindowApi } from '../../src/renderer/foundation/api.ts';
import { saveCredentials } from '../../src/renderer/foundation/credentials.ts';
import { memoryStorage, replacePageStorage } from '../../src/renderer/foundation/page-storage.ts';
import { LED_ON } from '../../src/shared/transport.ts';
import { type BoxOptions, startBox, type TestBox } from '../box/box.ts';

/** For a page with a bridge: what it asks of the box at its own address, our window's host leads there. */
export function leadRequestsOn(): void {
  const { fetch } = globalThis;
  vi.stubGlobal('fetch', (url: string, request: RequestInit) => fetch(url.replace(LED_ON, ''), request));
}

export function pairPage(box: TestBox): void {
  const { serverUrl, boxToken } = box.pair();
  saveCredentials({ brelo_server: serverUrl, brelo_token: boxToken });
}

/** What the page's client needs of a page, for tests in Node, on a real line to a box of its own. */
export async function startPairedPage(options?: BoxOptions): Promise<TestBox> {
  vi.stubGlobal('WebSocket', WebSocket);
  vi.stubGlobal('window', new EventTarget());
  vi.stubGlobal('document', Object.assign(new EventTarget(), { querySelector: () => null }));
  replacePageStorage(memoryStorage());
  const box = await startBox(options);
  pairPage(box);
  setWindowApi(httpApi);
  return box;
}
