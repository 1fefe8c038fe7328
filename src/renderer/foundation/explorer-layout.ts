/** How each session's file explorer is laid out, which outlives the page, and what it shows, which doesn't. */

import { useSyncExternalStore } from 'react';
import { isFiniteNum, isObj } from '../rules/values.ts';
import { ofBox } from './box-left.ts';
import { createChange } from './change.ts';
import { readJson, writeJson } from './page-storage.ts';

/** The explorer's share of the split, in percent. */
export const EXPLORER_DEFAULT_RATIO = 48;
export const TRANSCRIPT_MIN_PX = 360;
export const EXPLORER_MIN_PX = 320;
/** In a split narrower than this the explorer takes it all. */
const AUTO_EXPAND_BELOW_PX = 680;
const TREE_DEFAULT_PX = 176;
export const TREE_MIN_PX = 140;
/** An explorer narrower than this has no room for the tree. */
const TREE_TOGGLE_MIN_EXPLORER_PX = 340;
export const VIEWER_MIN_PX = 200;
export const TREE_TOO_NARROW_REASON = 'Widen the explorer to show the tree';

const MIN_RATIO = 5;
const MAX_RATIO = 95;
const LAYOUT_PERSIST_DEBOUNCE_MS = 250;

export interface ExplorerLayout {
  open: boolean;
  /** In percent of the split. */
  ratio: number;
  treeOpen: boolean;
  /** As last set; clamped only when it is drawn. */
  treeWidth: number;
}

export interface FileTarget {
  abs: string;
  line?: number;
  endLine?: number;
  /** A markdown file's heading, by its id. */
  section?: string;
}

export interface ExplorerSession {
  layout: ExplorerLayout;
  /** The user wants the explorer to fill the split. */
  expanded: boolean;
  /** The split has no room for both, so the explorer fills it. */
  narrow: boolean;
  /** The tree's root; absent means the session's working folder. */
  root?: string;
  file?: FileTarget;
  /** A folder to select and reveal in the tree. */
  focusDir?: string;
  history: { entries: FileTarget[]; index: number };
}

const explorerLayoutKey = (sessionId: string): string => `brelo:explorer:${sessionId}`;

const DEFAULT_LAYOUT: ExplorerLayout = {
  open: false,
  ratio: EXPLORER_DEFAULT_RATIO,
  treeOpen: false,
  treeWidth: TREE_DEFAULT_PX,
};

function parseLayout(stored: unknown): ExplorerLayout {
  if (!isObj(stored)) return DEFAULT_LAYOUT;
  const { open, ratio, treeOpen, treeWidth } = stored;
  return {
    open: open === true,
    ratio: isFiniteNum(ratio) && ratio >= MIN_RATIO && ratio <= MAX_RATIO ? ratio : EXPLORER_DEFAULT_RATIO,
    treeOpen: treeOpen === true,
    treeWidth: isFiniteNum(treeWidth) && treeWidth > 0 ? treeWidth : TREE_DEFAULT_PX,
  };
}

const sessions = ofBox(new Map<string, ExplorerSession>());
const saveTimers = new Map<string, ReturnType<typeof setTimeout>>();
/** As the explorer's panel last measured itself. */
const explorerWidths = new Map<string, number>();
/** Also raised by what takes the explorer's place. */
export const explorerChange = createChange();
const { subscribe, notify } = explorerChange;

export function loadSession(sessionId: string): ExplorerSession {
  let session = sessions.get(sessionId);
  if (!session) {
    const layout = parseLayout(readJson(explorerLayoutKey(sessionId)));
    session = { layout, expanded: false, narrow: false, history: { entries: [], index: -1 } };
    sessions.set(sessionId, session);
  }
  return session;
}

function persist(sessionId: string): void {
  clearTimeout(saveTimers.get(sessionId));
  const save = () => {
    saveTimers.delete(sessionId);
    writeJson(explorerLayoutKey(sessionId), loadSession(sessionId).layout);
  };
  saveTimers.set(sessionId, setTimeout(save, LAYOUT_PERSIST_DEBOUNCE_MS));
}

export function patchSession(sessionId: string, patch: Partial<ExplorerSession>): void {
  sessions.set(sessionId, { ...loadSession(sessionId), ...patch });
  if (patch.layout) persist(sessionId);
  notify();
}

function patchLayout(sessionId: string, patch: Partial<ExplorerLayout>): void {
  const { layout } = loadSession(sessionId);
  const next = { ...layout, ...patch };
  const changed = (Object.keys(patch) as (keyof ExplorerLayout)[]).some(key => next[key] !== layout[key]);
  if (changed) patchSession(sessionId, { layout: next });
}

export const isEffectivelyExpanded = ({ expanded, narrow }: ExplorerSession): boolean => expanded || narrow;

export const useExplorerSession = (sessionId: string): ExplorerSession =>
  useSyncExternalStore(subscribe, () => loadSession(sessionId));

export const useExplorerOpen = (sessionId: string | null | undefined): boolean =>
  useSyncExternalStore(subscribe, () => Boolean(sessionId && loadSession(sessionId).layout.open));

export const useExplorerExpanded = (sessionId: string | null | undefined): boolean =>
  useSyncExternalStore(subscribe, () => {
    const session = sessionId ? loadSession(sessionId) : undefined;
    return Boolean(session?.layout.open && isEffectivelyExpanded(session));
  });

export function setRatio(sessionId: string, ratio: number): void {
  if (!Number.isFinite(ratio)) return;
  patchLayout(sessionId, { ratio: Math.min(MAX_RATIO, Math.max(MIN_RATIO, ratio)) });
}

export const setTreeOpen = (sessionId: string, treeOpen: boolean): void =>
  patchLayout(sessionId, { treeOpen });

export function setTreeWidth(sessionId: string, width: number): void {
  if (Number.isFinite(width)) patchLayout(sessionId, { treeWidth: Math.round(width) });
}

export function reportExplorerWidth(sessionId: string, width: number | null): void {
  if (width === null) explorerWidths.delete(sessionId);
  else explorerWidths.set(sessionId, width);
}

/** 0 is a width that nobody has measured yet. */
export const treeToggleDisabled = (explorerWidth: number): boolean =>
  explorerWidth > 0 && explorerWidth < TREE_TOGGLE_MIN_EXPLORER_PX;

/** False when there is no room for the tree. */
export function toggleTree(sessionId: string): boolean {
  if (treeToggleDisabled(explorerWidths.get(sessionId) ?? 0)) return false;
  setTreeOpen(sessionId, !loadSession(sessionId).layout.treeOpen);
  return true;
}

export function clampTreeWidth(storedWidth: number, explorerWidth: number): number {
  const room = explorerWidth > 0 ? explorerWidth - VIEWER_MIN_PX : Number.POSITIVE_INFINITY;
  return Math.max(TREE_MIN_PX, Math.min(storedWidth, room));
}

export const shouldAutoExpand = (splitWidth: number): boolean =>
  splitWidth > 0 && splitWidth < AUTO_EXPAND_BELOW_PX;

export function setExpanded(sessionId: string, expanded: boolean): void {
  if (loadSession(sessionId).expanded !== expanded) patchSession(sessionId, { expanded });
}

export function setNarrow(sessionId: string, narrow: boolean): void {
  if (loadSession(sessionId).narrow !== narrow) patchSession(sessionId, { narrow });
}
