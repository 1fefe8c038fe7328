/** The window's own keys. Those of a component, such as the composer or the terminal, stand with it. */
import { type RefObject, useEffect, useEffectEvent } from 'react';
import { TREE_TOO_NARROW_REASON, toggleTree } from '../foundation/explorer-layout.ts';
import { closeModals, topModal } from '../foundation/kit/focus-trap.ts';
import type { SessionMode } from '../foundation/preferences.ts';
import {
  shownRightPanel,
  toggleArtifacts,
  toggleExpanded,
  toggleExplorer,
} from '../foundation/right-panel.ts';
import { toggleSidebarHidden } from '../foundation/sidebar-hidden.ts';
import { useStore } from '../foundation/store/store.ts';
import { moveMenuHighlight } from '../rules/keyboard.ts';
import { type ListedWindow, type Place, placeOf } from '../rules/place.ts';
import { flatSessions } from '../rules/rail.ts';
import type { SidebarHandle } from './sidebar/sidebar.tsx';

export interface ShortcutContext {
  sidebar: RefObject<SidebarHandle | null>;
  activeSessionId: string | null;
  mode: SessionMode;
  /** The upgrade gate stands before the whole window. */
  gated: boolean;
  openSettings: () => void;
  /** The active chat shows. */
  explorerKeysLive: boolean;
  searchOpen: boolean;
  toggleSearch: () => void;
  jumpToWindow: (place: Place) => void;
}

type Action = () => void;

/** Whoever goes elsewhere wants to see where. */
const elsewhere =
  (go: Action): Action =>
  () => {
    if (closeModals()) go();
  };

/**
 * With Alt held, some keyboards make another character of E, so its place counts too. A Latin letter is
 * taken at its word: on other layouts that place is F's.
 */
const isExplorerKey = ({ key, code }: KeyboardEvent): boolean =>
  key.toLowerCase() === 'e' || (code === 'KeyE' && !/^[a-z]$/i.test(key));

function explorerAction(press: KeyboardEvent, context: ShortcutContext): Action | undefined {
  const { activeSessionId: sessionId, explorerKeysLive } = context;
  if (!sessionId || !explorerKeysLive || topModal()) return;
  if (!press.shiftKey && !press.altKey) return () => toggleExplorer(sessionId);
  if (shownRightPanel(sessionId) !== 'explorer' || (press.shiftKey && press.altKey)) return;
  if (press.shiftKey) return () => toggleExpanded(sessionId);
  return () => {
    if (!toggleTree(sessionId)) useStore.getState().pushAppToast({ message: TREE_TOO_NARROW_REASON });
  };
}

function plainAction(press: KeyboardEvent, context: ShortcutContext): Action | undefined {
  const { sidebar, activeSessionId, mode, openSettings, searchOpen, toggleSearch } = context;
  const inChat = activeSessionId !== null && mode === 'chat';
  const isCovered = topModal() !== undefined;
  switch (press.key.toLowerCase()) {
    case ',':
      return elsewhere(openSettings);
    case 'b':
      return isCovered ? undefined : toggleSidebarHidden;
    case 'n':
      return elsewhere(() => sidebar.current?.openNewProject());
    case 't':
      return elsewhere(() => sidebar.current?.openNewSessionInActive());
    case 'k':
      return () => sidebar.current?.openPalette();
    case 'f':
      return inChat && (searchOpen || !isCovered) && !press.defaultPrevented ? toggleSearch : undefined;
    case 'i':
      return inChat && !isCovered ? () => toggleArtifacts(activeSessionId) : undefined;
  }
}

function sessionAction({ key, altKey }: KeyboardEvent, context: ShortcutContext): Action | undefined {
  const step = altKey ? { ArrowUp: -1, ArrowDown: 1 }[key] : undefined;
  if (!step && (altKey || !/^[1-9]$/.test(key))) return;

  const { projects, activeProjectName, activeWindowByProject, missingFront } = useStore.getState();
  const sessions = flatSessions(projects);
  const isActive = ({ project, window }: ListedWindow) =>
    !missingFront &&
    project.tmuxSession === activeProjectName &&
    window.index === activeWindowByProject[activeProjectName];
  const current = sessions.findIndex(isActive);
  const next = step ? moveMenuHighlight(current, step, sessions.length) : Number(key) - 1;
  const session = sessions[next];
  if (!session) return;
  return elsewhere(() => {
    if (!step || next !== current) context.jumpToWindow(placeOf(session));
  });
}

/** What a key does now, if anything. Cmd and Ctrl count alike everywhere. */
function shortcutFor(press: KeyboardEvent, context: ShortcutContext): Action | undefined {
  if (context.gated || (!press.metaKey && !press.ctrlKey)) return;
  if (isExplorerKey(press)) return explorerAction(press, context);
  const isPlain = !press.shiftKey && !press.altKey;
  return (isPlain ? plainAction(press, context) : undefined) ?? sessionAction(press, context);
}

export function useShortcuts(context: ShortcutContext): void {
  const onKeyDown = useEffectEvent((press: KeyboardEvent) => {
    const act = shortcutFor(press, context);
    if (!act) return;
    press.preventDefault();
    // Held down, only the steps from session to session go on.
    if (!press.repeat || press.key.startsWith('Arrow')) act();
  });
  useEffect(() => {
    // Bubbling, so that the terminal and the editor can keep what they use.
    const listener = (press: KeyboardEvent) => onKeyDown(press);
    window.addEventListener('keydown', listener);
    return () => window.removeEventListener('keydown', listener);
  }, []);
}
