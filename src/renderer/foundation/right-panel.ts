/** What stands to the right of a transcript: the session's file explorer, the artifacts panel or nothing. */
import { useSyncExternalStore } from 'react';
import {
  explorerChange,
  isEffectivelyExpanded,
  loadSession,
  patchSession,
  setExpanded,
  setTreeOpen,
} from './explorer-layout.ts';
import { readText, writeText } from './page-storage.ts';

export type RightPanel = 'explorer' | 'artifacts' | 'none';

const ARTIFACTS_KEY = 'brelo:artifacts:open';

let artifactsOpen: boolean | undefined;

function areArtifactsOpen(): boolean {
  artifactsOpen ??= readText(ARTIFACTS_KEY) === '1';
  return artifactsOpen;
}

/** The explorer wins when both are open. */
export function shownRightPanel(sessionId: string | null | undefined): RightPanel {
  if (sessionId && loadSession(sessionId).layout.open) return 'explorer';
  return areArtifactsOpen() ? 'artifacts' : 'none';
}

export const useShownRightPanel = (sessionId: string | null | undefined): RightPanel =>
  useSyncExternalStore(explorerChange.subscribe, () => shownRightPanel(sessionId));

/** The artifacts panel is open for all sessions or for none, the explorer for each by itself. */
export function setRightPanel(sessionId: string | null | undefined, panel: RightPanel): void {
  if ((panel === 'artifacts') !== areArtifactsOpen()) {
    artifactsOpen = panel === 'artifacts';
    writeText(ARTIFACTS_KEY, artifactsOpen ? '1' : '0');
    explorerChange.notify();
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

/** Gives the transcript its place back. Where there is no room for both, the explorer closes. */
export function restoreExplorer(sessionId: string): void {
  if (loadSession(sessionId).narrow) setRightPanel(sessionId, 'none');
  else setExpanded(sessionId, false);
}

export function toggleExpanded(sessionId: string): void {
  if (isEffectivelyExpanded(loadSession(sessionId))) restoreExplorer(sessionId);
  else setExpanded(sessionId, true);
}
