/** Which file or folder a session's explorer shows, and the files before it. */
import { useSyncExternalStore } from 'react';
import { dirname, isInsideRoot } from '../rules/paths.ts';
import {
  type ExplorerSession,
  explorerChange,
  type FileTarget,
  loadSession,
  patchSession,
  setTreeOpen,
} from './explorer-layout.ts';
import { EXPLORER_OPEN_EVENT, type ExplorerOpenRequest, raisePageEvent } from './page-events.ts';
import { setRightPanel, shownRightPanel } from './right-panel.ts';

const HISTORY_LIMIT = 100;

/**
 * With no file yet, `a?.abs` is undefined and differs from the path, so the remaining comparisons
 * don't touch `a`.
 */
const sameTarget = (a: FileTarget | undefined, b: FileTarget): boolean =>
  a?.abs === b.abs && a.line === b.line && a.endLine === b.endLine && a.section === b.section;

/** Whether the session's explorer shows exactly this place. */
export const useFileTargetActive = (
  sessionId: string,
  abs: string,
  line?: number,
  endLine?: number,
): boolean =>
  useSyncExternalStore(explorerChange.subscribe, () => {
    // The snapshot is a boolean, so a change elsewhere in the session doesn't draw the view again.
    // The target built here has no section, so a file opened at a section doesn't count as this
    // place.
    const { layout, file } = loadSession(sessionId);
    return layout.open && sameTarget(file, { abs, line, endLine });
  });

export function setRoot(sessionId: string, root: string, focusDir?: string): void {
  const session = loadSession(sessionId);
  // Leaving out `focusDir` counts as a value too: it clears a folder that was in focus.
  if (session.root !== root || session.focusDir !== focusDir) {
    patchSession(sessionId, { root, focusDir });
  }
}

function withVisited({ file, history }: ExplorerSession, target: FileTarget): ExplorerSession['history'] {
  if (sameTarget(file, target)) return history;
  // Opening a file drops whatever lay ahead. With A, B, C and the index at B, opening D leaves A,
  // B, D and index 2. Past the limit the oldest entry goes, so the index stays at 99.
  const entries = [...history.entries.slice(0, history.index + 1), target].slice(-HISTORY_LIMIT);
  return { entries, index: entries.length - 1 };
}

export function openFile(request: ExplorerOpenRequest): void {
  const { abs, line, endLine, section, owner, kind, expand } = request;
  const { sessionId } = owner;
  setRightPanel(sessionId, 'explorer');
  // Read after the panel is set, because the folder branch writes back a copy of `layout`, and an
  // earlier copy would undo anything that call changed in it.
  const session = loadSession(sessionId);
  // Until a root is set, the session's working directory stands in for it. A target inside keeps
  // the root as it is, even unset; one outside moves the root to the folder itself, or to the
  // file's parent.
  const inside = isInsideRoot(session.root ?? owner.cwd, abs);
  const expanded = session.expanded || Boolean(expand);
  if (kind === 'dir') {
    // A folder opens the tree and takes the focus, but leaves the shown file and its history
    // alone.
    const layout = { ...session.layout, treeOpen: true };
    patchSession(sessionId, { expanded, focusDir: abs, layout, root: inside ? session.root : abs });
    return;
  }
  const file = { abs, line, endLine, ...(section && { section }) };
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
  // Has to come before `openFile`, which makes the explorer the right panel and would hide whether
  // it was showing already.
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
  // An index before the first entry or past the last finds undefined, and the session stays
  // untouched.
  const file = entries[index];
  if (!file) return false;
  // Only the index moves and the entries are kept, so a step back can be followed by a step
  // forward until another file is opened.
  patchSession(sessionId, { file, focusDir: undefined, history: { entries, index } });
  return true;
}
