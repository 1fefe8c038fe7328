/** Whether the user has hidden the sidebar. */
import { useSyncExternalStore } from 'react';
import { createChange } from './change.ts';
import { readText, writeText } from './page-storage.ts';

const SIDEBAR_KEY = 'brelo:sidebarHidden';

const { subscribe, notify } = createChange();
/**
 * Undefined until the first read; from then on this copy answers and the storage isn't read again.
 */
let hidden: boolean | undefined;

function isSidebarHidden(): boolean {
  hidden ??= readText(SIDEBAR_KEY) === '1';
  return hidden;
}

export const useSidebarHidden = (): boolean => useSyncExternalStore(subscribe, isSidebarHidden);

export function setSidebarHidden(sidebarHidden: boolean): void {
  // Compares through the getter, so the stored value is read before the first write. An unchanged
  // value writes nothing and wakes no subscriber.
  if (isSidebarHidden() === sidebarHidden) return;
  hidden = sidebarHidden;
  writeText(SIDEBAR_KEY, hidden ? '1' : '0');
  notify();
}

export const toggleSidebarHidden = (): void => setSidebarHidden(!isSidebarHidden());
