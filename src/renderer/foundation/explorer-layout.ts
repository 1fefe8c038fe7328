/**
 * What stands to the right of a transcript: the session's file explorer, the artifacts panel or
 * nothing. How the explorer is laid out outlives the page; where it stands doesn't.
 */
import { useSyncExternalStore } from 'react';
import { dirname, isInsideRoot } from '../rules/paths.ts';
import { isBlockingKind } from '../rules/rail.ts';
import { isFiniteNum, isObj } from '../rules/values.ts';
import { createChange } from './change.ts';
import { EXPLORER_OPEN_EVENT, type ExplorerOpenRequest, raisePageEvent } from './page-events.ts';
import { readJson, readText, writeJson, writeText } from './page-storage.ts';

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
export const TREE_KEY_STEP_PX = 16;
const HISTORY_LIMIT = 100;
export const LOADING_DELAY_MS = 150;
export const COPY_CONFIRM_MS = 1500;
export const UPDATED_PILL_MS = 3000;
/** Room for the window buttons of macOS while no sidebar lies beneath them. */
export const TRAFFIC_LIGHT_INSET_PX = 76;
export const TRAFFIC_LIGHT_INSET_TOP_PX = 40;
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

export type RightPanel = 'explorer' | 'artifacts' | 'none';
type MarkdownView = 'rendered' | 'source';

interface AppLayout {
  sidebarHidden: boolean;
  mdView: MarkdownView;
  artifactsOpen: boolean;
}

const SIDEBAR_KEY = 'brelo:sidebarHidden';
const MD_VIEW_KEY = 'brelo:explorer:mdView';
const ARTIFACTS_KEY = 'brelo:artifacts:open';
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

const sessions = new Map<string, ExplorerSession>();
const saveTimers = new Map<string, ReturnType<typeof setTimeout>>();
/** As the explorer's panel last measured itself. */
const explorerWidths = new Map<string, number>();
const { subscribe, notify } = createChange();
let app: AppLayout | undefined;

export function loadSession(sessionId: string): ExplorerSession {
  let session = sessions.get(sessionId);
  if (!session) {
    const layout = parseLayout(readJson(explorerLayoutKey(sessionId)));
    session = { layout, expanded: false, narrow: false, history: { entries: [], index: -1 } };
    sessions.set(sessionId, session);
  }
  return session;
}

const appLayout = (): AppLayout => {
  app ??= {
    sidebarHidden: readText(SIDEBAR_KEY) === '1',
    mdView: readText(MD_VIEW_KEY) === 'source' ? 'source' : 'rendered',
    artifactsOpen: readText(ARTIFACTS_KEY) === '1',
  };
  return app;
};

function persist(sessionId: string): void {
  clearTimeout(saveTimers.get(sessionId));
  const save = () => {
    saveTimers.delete(sessionId);
    writeJson(explorerLayoutKey(sessionId), loadSession(sessionId).layout);
  };
  saveTimers.set(sessionId, setTimeout(save, LAYOUT_PERSIST_DEBOUNCE_MS));
}

function patchSession(sessionId: string, patch: Partial<ExplorerSession>): void {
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

function patchApp(patch: Partial<AppLayout>): void {
  app = { ...appLayout(), ...patch };
  notify();
}

export const isEffectivelyExpanded = ({ expanded, narrow }: ExplorerSession): boolean => expanded || narrow;

/** The explorer wins when both are open. */
export function shownRightPanel(sessionId: string | null | undefined): RightPanel {
  if (sessionId && loadSession(sessionId).layout.open) return 'explorer';
  return appLayout().artifactsOpen ? 'artifacts' : 'none';
}

const sameTarget = (a: FileTarget | undefined, b: FileTarget): boolean =>
  a?.abs === b.abs && a.line === b.line && a.endLine === b.endLine;

export const useExplorerSession = (sessionId: string): ExplorerSession =>
  useSyncExternalStore(subscribe, () => loadSession(sessionId));

export const useExplorerOpen = (sessionId: string | null | undefined): boolean =>
  useSyncExternalStore(subscribe, () => Boolean(sessionId && loadSession(sessionId).layout.open));

export const useExplorerExpanded = (sessionId: string | null | undefined): boolean =>
  useSyncExternalStore(subscribe, () => {
    const session = sessionId ? loadSession(sessionId) : undefined;
    return Boolean(session?.layout.open && isEffectivelyExpanded(session));
  });

/** Whether the session's explorer shows exactly this place. */
export const useFileTargetActive = (
  sessionId: string,
  abs: string,
  line?: number,
  endLine?: number,
): boolean =>
  useSyncExternalStore(subscribe, () => {
    const { layout, file } = loadSession(sessionId);
    return layout.open && sameTarget(file, { abs, line, endLine });
  });

export const useShownRightPanel = (sessionId: string | null | undefined): RightPanel =>
  useSyncExternalStore(subscribe, () => shownRightPanel(sessionId));

export const useSidebarHidden = (): boolean =>
  useSyncExternalStore(subscribe, () => appLayout().sidebarHidden);

export const useMdView = (): MarkdownView => useSyncExternalStore(subscribe, () => appLayout().mdView);

/** The artifacts panel is open for all sessions or for none, the explorer for each by itself. */
export function setRightPanel(sessionId: string | null | undefined, panel: RightPanel): void {
  const artifactsOpen = panel === 'artifacts';
  if (artifactsOpen !== appLayout().artifactsOpen) {
    writeText(ARTIFACTS_KEY, artifactsOpen ? '1' : '0');
    patchApp({ artifactsOpen });
  }
  if (!sessionId) return;
  const { layout, expanded } = loadSession(sessionId);
  const open = panel === 'explorer';
  if (open === layout.open && (open || !expanded)) return;
  patchSession(sessionId, { layout: { ...layout, open }, expanded: open && expanded });
}

export function toggleExplorer(sessionId: string): void {
  if (shownRightPanel(sessionId) === 'explorer') {
    setRightPanel(sessionId, 'none');
  } else {
    setRightPanel(sessionId, 'explorer');
    setTreeOpen(sessionId, true);
  }
}

export const toggleArtifacts = (sessionId: string | null | undefined): void =>
  setRightPanel(sessionId, shownRightPanel(sessionId) === 'artifacts' ? 'none' : 'artifacts');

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

/** Gives the transcript its place back. Where there is no room for both, the explorer closes. */
export function restoreExplorer(sessionId: string): void {
  if (loadSession(sessionId).narrow) setRightPanel(sessionId, 'none');
  else setExpanded(sessionId, false);
}

export function toggleExpanded(sessionId: string): void {
  if (isEffectivelyExpanded(loadSession(sessionId))) restoreExplorer(sessionId);
  else setExpanded(sessionId, true);
}

export function setRoot(sessionId: string, root: string): void {
  const session = loadSession(sessionId);
  if (session.root !== root || session.focusDir !== undefined) {
    patchSession(sessionId, { root, focusDir: undefined });
  }
}

function withVisited({ file, history }: ExplorerSession, target: FileTarget): ExplorerSession['history'] {
  if (sameTarget(file, target)) return history;
  const entries = [...history.entries.slice(0, history.index + 1), target].slice(-HISTORY_LIMIT);
  return { entries, index: entries.length - 1 };
}

export function openFile(request: ExplorerOpenRequest): void {
  const { abs, line, endLine, owner, kind, expand } = request;
  const { sessionId } = owner;
  setRightPanel(sessionId, 'explorer');
  const session = loadSession(sessionId);
  const inside = isInsideRoot(session.root ?? owner.cwd, abs);
  const expanded = session.expanded || Boolean(expand);
  if (kind === 'dir') {
    const layout = { ...session.layout, treeOpen: true };
    patchSession(sessionId, { expanded, focusDir: abs, layout, root: inside ? session.root : abs });
    return;
  }
  const file = { abs, line, endLine };
  patchSession(sessionId, {
    expanded,
    file,
    focusDir: undefined,
    history: withVisited(session, file),
    root: inside ? session.root : dirname(abs),
  });
}

/** A file that a link opens stands alone, without the tree, unless the explorer shows already. */
export function openFileFromTranscript(request: ExplorerOpenRequest): void {
  const { sessionId } = request.owner;
  if (request.kind !== 'dir' && shownRightPanel(sessionId) !== 'explorer') setTreeOpen(sessionId, false);
  openFile(request);
}

/** Asks the shell to open it, from wherever the link stands. */
export const dispatchOpenFile = (request: ExplorerOpenRequest): void =>
  raisePageEvent(EXPLORER_OPEN_EVENT, request);

/** One file back (-1) or forward (1); false at the end. */
export function navigateHistory(sessionId: string, step: -1 | 1): boolean {
  const { entries, index: at } = loadSession(sessionId).history;
  const index = at + step;
  const file = entries[index];
  if (!file) return false;
  patchSession(sessionId, { file, focusDir: undefined, history: { entries, index } });
  return true;
}

export function setSidebarHidden(sidebarHidden: boolean): void {
  if (appLayout().sidebarHidden === sidebarHidden) return;
  writeText(SIDEBAR_KEY, sidebarHidden ? '1' : '0');
  patchApp({ sidebarHidden });
}

export const toggleSidebarHidden = (): void => setSidebarHidden(!appLayout().sidebarHidden);

export function setMdView(mdView: MarkdownView): void {
  if (appLayout().mdView === mdView) return;
  writeText(MD_VIEW_KEY, mdView);
  patchApp({ mdView });
}

/** How the explorer tints its session's dot. */
export function railTone(status: {
  attentionKind?: unknown;
  running?: boolean;
}): 'warn' | 'running' | 'idle' {
  if (isBlockingKind(status.attentionKind)) return 'warn';
  return status.running ? 'running' : 'idle';
}
