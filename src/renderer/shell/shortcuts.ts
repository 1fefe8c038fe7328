import type { RefObject } from 'react';
import type { SessionMode } from '../foundation/preferences.ts';
import type { SidebarHandle } from './sidebar/sidebar.tsx';

export interface ShortcutContext {
  sidebar: RefObject<SidebarHandle | null>;
  activeSessionId: string | null;
  mode: SessionMode;
  settingsOpen: boolean;
  openSettings: () => void;
  /** The active chat shows, and nothing lies over it. */
  explorerKeysLive: boolean;
  toggleSearch: () => void;
  jumpToWindow: (project: string, windowIndex: number) => void;
}

export function useShortcuts(_context: ShortcutContext): void {}
