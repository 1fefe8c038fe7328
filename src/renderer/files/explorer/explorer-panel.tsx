/** The explorer: its header, the tree and the viewer. */
import { type RefObject, useEffect, useMemo, useRef, useState } from 'react';
import { navigateHistory, setRoot } from '../../foundation/explorer-file.ts';
import {
  clampTreeWidth,
  EXPLORER_DEFAULT_RATIO,
  EXPLORER_MIN_PX,
  isEffectivelyExpanded,
  reportExplorerWidth,
  setRatio,
  setTreeWidth,
  TRANSCRIPT_MIN_PX,
  TREE_MIN_PX,
  treeToggleDisabled,
  useExplorerSession,
  VIEWER_MIN_PX,
} from '../../foundation/explorer-layout.ts';
import { ErrorBoundary } from '../../foundation/kit/error-boundary.tsx';
import { PANE } from '../../foundation/kit/panes.ts';
import { restoreExplorer } from '../../foundation/right-panel.ts';
import { useElementWidth } from '../../foundation/use-element-width.ts';
import { useFileGeneration } from '../../stream/file-generation.ts';
import { ExplorerViewer } from '../viewer/explorer-viewer.tsx';
import { ExplorerHeader, TranscriptRail } from './explorer-header.tsx';
import styles from './explorer-panel.module.css';
import { ExplorerTree } from './explorer-tree.tsx';
import { ExplorerQuickOpen } from './quick-open.tsx';
import { ResizeHandle } from './resize-handle.tsx';
import { usePanelFocus } from './use-panel-focus.ts';
import { useWindowEvent } from './use-window-event.ts';

interface ExplorerPanelProps {
  sessionId: string;
  /**
   * The root of the tree for as long as the session has not chosen another one.
   */
  cwd: string;
  /** Of transcript and explorer together. */
  splitWidth: number;
  /** False when the user only comes back to the session: the focus then stays in its composer. */
  takesFocus?: boolean;
}

/**
 * Reads layout and file from the session store and writes changes back there, so the only local
 * state is whether quick open is showing. The column is measured here, and that one width decides
 * whether the tree fits, how wide it is drawn and what the store is told.
 */
export function ExplorerPanel({ sessionId, cwd, splitWidth, takesFocus }: ExplorerPanelProps) {
  const session = useExplorerSession(sessionId);
  const { layout, file, focusDir, root = cwd } = session;
  const expanded = isEffectivelyExpanded(session);
  // Memoized so that the tree, the viewer and quick open get the same object until the session or
  // its folder changes, and not a new one with each render.
  const owner = useMemo(() => ({ sessionId, cwd }), [sessionId, cwd]);
  const refreshKey = useRefreshKey(sessionId);
  const [quickOpen, setQuickOpen] = useState(false);

  const panel = useRef<HTMLElement>(null);
  const focusProps = usePanelFocus(panel, { open: layout.open, expanded, takesFocus });
  // While quick open is up, canRestore is false, so an Escape meant for the palette does not also
  // collapse the expanded explorer.
  usePanelKeys(panel, sessionId, {
    canRestore: expanded && !quickOpen,
    onQuickOpen: () => setQuickOpen(true),
  });

  const column = useRef<HTMLDivElement>(null);
  const columnWidth = useElementWidth(column);
  // The cleanup reports null before each new width and after unmounting, so the store does not
  // keep the width of a column that is gone.
  useEffect(() => {
    reportExplorerWidth(sessionId, columnWidth);
    return () => reportExplorerWidth(sessionId, null);
  }, [sessionId, columnWidth]);
  // Hides the tree without touching layout.treeOpen, so a tree that was open comes back by itself
  // once the column is wide enough.
  const treeHasRoom = !treeToggleDisabled(columnWidth);
  // Clamped for drawing only. The stored width stays as the user set it and applies again when the
  // column grows.
  const treeWidth = clampTreeWidth(layout.treeWidth, columnWidth);

  // Two keys below force a remount. ExplorerTree builds its FolderTree only once, so it needs a
  // new instance for each root; the error boundary needs one for each file, or a failure in one
  // file would still be showing for the next.
  return (
    <section
      ref={panel}
      className={styles.panel}
      aria-label="File explorer"
      tabIndex={-1}
      {...PANE}
      {...focusProps}
    >
      {expanded ? (
        <TranscriptRail sessionId={sessionId} />
      ) : (
        <ResizeHandle
          label="Resize file explorer"
          width={transcriptWidth(splitWidth, layout.ratio)}
          min={TRANSCRIPT_MIN_PX}
          max={splitWidth - EXPLORER_MIN_PX}
          onChange={width => setRatio(sessionId, 100 - (100 * width) / splitWidth)}
          onReset={() => setRatio(sessionId, EXPLORER_DEFAULT_RATIO)}
        />
      )}
      <div ref={column} className={styles.column}>
        <ExplorerHeader
          sessionId={sessionId}
          root={root}
          treeHasRoom={treeHasRoom}
          onQuickOpen={() => setQuickOpen(true)}
        />
        <div className={styles.body}>
          {layout.treeOpen && treeHasRoom && (
            <>
              <ExplorerTree
                key={root}
                owner={owner}
                root={root}
                selected={focusDir ?? file?.abs}
                width={treeWidth}
                refreshKey={refreshKey}
                onRootChange={(next, from) => setRoot(sessionId, next, from)}
              />
              <ResizeHandle
                label="Resize file tree"
                width={treeWidth}
                min={TREE_MIN_PX}
                max={columnWidth > 0 ? Math.max(TREE_MIN_PX, columnWidth - VIEWER_MIN_PX) : undefined}
                onChange={width => setTreeWidth(sessionId, width)}
              />
            </>
          )}
          <ErrorBoundary key={file?.abs}>
            <ExplorerViewer owner={owner} root={root} file={file} refreshKey={refreshKey} />
          </ErrorBoundary>
        </div>
      </div>
      {quickOpen && <ExplorerQuickOpen owner={owner} onClose={() => setQuickOpen(false)} />}
    </section>
  );
}

/**
 * The ratio is the explorer's share in percent: a split of 1000 at ratio 40 leaves the transcript
 * 600 before the limits apply. The panel's onChange is the inverse, 100 - 100 * 600 / 1000 = 40.
 * The outer max comes last, so in a split too small for both minimums the transcript's wins.
 */
const transcriptWidth = (splitWidth: number, ratio: number): number =>
  Math.max(
    TRANSCRIPT_MIN_PX,
    Math.min(Math.round(splitWidth * (1 - ratio / 100)), splitWidth - EXPLORER_MIN_PX),
  );

/** Moves on when the agent may have changed files, and when the user comes back from elsewhere. */
function useRefreshKey(sessionId: string): number {
  // Counts the window's focus events. Added to the file generation, it gives one number that moves
  // when either does: generation 4 with 1 return is 5, and the next focus makes it 6.
  const [returns, setReturns] = useState(0);
  useWindowEvent('focus', () => setReturns(count => count + 1));
  return useFileGeneration(sessionId) + returns;
}

/**
 * Listens on the whole window, so Escape works wherever the focus is, while the other shortcuts
 * need the focus inside the panel.
 */
function usePanelKeys(
  panel: RefObject<HTMLElement | null>,
  sessionId: string,
  { canRestore, onQuickOpen }: { canRestore: boolean; onQuickOpen: () => void },
): void {
  // Returns whether the press was used. Only then is the browser's default prevented, so an unused
  // press keeps its usual effect.
  function take({ key, metaKey, ctrlKey, altKey, shiftKey, defaultPrevented }: KeyboardEvent): boolean {
    if (key === 'Escape') {
      // An Escape that another handler has already taken, to close something of its own for
      // example, must not restore the split as well.
      if (!canRestore || defaultPrevented) return false;
      restoreExplorer(sessionId);
      return true;
    }
    // Takes Cmd or Ctrl on any platform, but no Alt or Shift, so Ctrl+Shift+P is left alone.
    if (!(metaKey || ctrlKey) || altKey || shiftKey || !panel.current?.contains(document.activeElement))
      return false;
    if (key === '[' || key === ']') return navigateHistory(sessionId, key === '[' ? -1 : 1);
    // With Caps Lock on, the key arrives as 'P'.
    if (key.toLowerCase() !== 'p') return false;
    onQuickOpen();
    return true;
  }
  useWindowEvent('keydown', press => {
    if (take(press)) press.preventDefault();
  });
}
