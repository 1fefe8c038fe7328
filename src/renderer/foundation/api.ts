/**
 * Holds the page's one API object. It changes while the page runs, so take it anew for every call
 * and never keep a member.
 */

import { useSyncExternalStore } from 'react';
import type { InstalledApi, WindowApi } from '../../shared/api.ts';
import { onPageEvent, raisePageEvent } from './page-events.ts';

const page = globalThis as { api?: InstalledApi };
const NO_API: InstalledApi = {};
let generation = 0;

/** Whatever is installed: test a member before you call it. */
export const installedApi = (): InstalledApi => page.api ?? NO_API;

/** For screens that only a paired box can show, where every member is there. */
export const boxApi = (): WindowApi => installedApi() as WindowApi;

export function setWindowApi(next: InstalledApi): void {
  Object.defineProperty(page, 'api', { value: next, writable: true, configurable: true, enumerable: true });
  generation += 1;
  raisePageEvent('brelo-api-installed');
}

const onInstalled = (callback: () => void) => onPageEvent('brelo-api-installed', callback);

/** Grows with each API object. `useRead` and `useSubscriptions` follow it by themselves. */
export const useApiGeneration = (): number => useSyncExternalStore(onInstalled, () => generation);
