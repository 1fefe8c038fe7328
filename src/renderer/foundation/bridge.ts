import type { BreloPreload } from '../../shared/bridge.ts';
import { LED_ON } from '../../shared/transport.ts';
import { isDemoMode } from './platform.ts';

/**
 * The host's bridge, or nothing when the page runs in an ordinary browser or as the demo. For what only this
 * machine can do, whatever API object is installed.
 */
export const getBreloPreload = (): Partial<BreloPreload> | undefined =>
  isDemoMode ? undefined : (globalThis as { __breloPreload?: Partial<BreloPreload> }).__breloPreload;

/**
 * `fetch` for an address of the box. It sends and takes no cookies, and what the box says is kept in no cache, which
 * would outlive the pairing.
 */
export const fetchFromBox = (url: string, request: RequestInit): Promise<Response> =>
  fetch(getBreloPreload() ? LED_ON + url : url, { credentials: 'omit', cache: 'no-store', ...request });
