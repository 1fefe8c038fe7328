/**
 * Holds the page's one API object. It changes while the page runs, so take it anew for every call
 * and never keep a member.
 */
import type { InstalledApi, WindowApi } from '../../shared/api.ts';
import { raisePageEvent } from './page-events.ts';

const page = globalThis as { api?: InstalledApi };

/** Whatever is installed: test a member before you call it. */
export const installedApi = (): InstalledApi => page.api ?? {};

/** For screens that only a paired box can show, where every member is there. */
export const boxApi = (): WindowApi => installedApi() as WindowApi;

export function setWindowApi(next: InstalledApi): void {
  Object.defineProperty(page, 'api', { value: next, writable: true, configurable: true, enumerable: true });
  raisePageEvent('brelo-api-installed');
}
