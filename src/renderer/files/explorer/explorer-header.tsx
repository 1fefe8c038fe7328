/*
 * Draws the explorer's top bar, and the rail that stands in for the transcript while the explorer
 * is expanded. Neither keeps state of its own: they read the session's layout or status from
 * shared stores, derive labels, tooltips and the dot's tone on each render, and send clicks back
 * as store actions keyed by the session id. The next render then shows the result.
 */
import { Folder, Maximize2, Minimize2, PanelLeft, Search, X } from 'lucide-react';
import {
  isEffectivelyExpanded,
  setTreeOpen,
  TREE_TOO_NARROW_REASON,
  useExplorerSession,
} from '../../foundation/explorer-layout.ts';
import { IconButton } from '../../foundation/kit/buttons.tsx';
import { classes } from '../../foundation/kit/classes.ts';
import { StatusDot } from '../../foundation/kit/labels.tsx';
import { SidebarRevealButton } from '../../foundation/kit/sidebar-toggle.tsx';
import { IS_MAC } from '../../foundation/platform.ts';
import { restoreExplorer, setRightPanel, toggleExpanded } from '../../foundation/right-panel.ts';
import { useStore } from '../../foundation/store/store.ts';
import { basename } from '../../rules/paths.ts';
import { resolveSessionOwner } from '../../rules/place.ts';
import { isBlockingKind } from '../../rules/rail.ts';
import styles from './explorer-panel.module.css';

/**
 * Tooltip text only: changing a combination here rebinds nothing. The quick-open press, for one,
 * is matched in the panel's usePanelKeys.
 */
const KEYS = IS_MAC
  ? { tree: '⌥⌘E', expand: '⇧⌘E', quick: '⌘P', toggle: '⌘E' }
  : { tree: 'Ctrl+Alt+E', expand: 'Ctrl+Shift+E', quick: 'Ctrl+P', toggle: 'Ctrl+E' };

const BACK = 'Back to transcript';

interface ExplorerHeaderProps {
  sessionId: string;
  root: string;
  /**
   * Worked out by the panel from the measured column width. When false, the tree button is
   * disabled and its tooltip gives the reason instead of the shortcut.
   */
  treeHasRoom: boolean;
  onQuickOpen: () => void;
}

export function ExplorerHeader({ sessionId, root, treeHasRoom, onQuickOpen }: ExplorerHeaderProps) {
  const session = useExplorerSession(sessionId);
  const { treeOpen } = session.layout;
  const expanded = isEffectivelyExpanded(session);
  const treeLabel = treeOpen ? 'Hide file tree' : 'Show file tree';
  // Not expanded gives 'Expand', whatever the width. Expanded in a narrow split gives 'Back to
  // transcript', and expanded with enough room gives 'Restore split'.
  const sizeLabel = !expanded ? 'Expand' : session.narrow ? BACK : 'Restore split';
  return (
    <div className={classes(styles.header, expanded && styles.atWindowEdge)}>
      {expanded && <SidebarRevealButton />}
      <IconButton
        label={treeLabel}
        title={treeHasRoom ? `${treeLabel} (${KEYS.tree})` : TREE_TOO_NARROW_REASON}
        icon={<PanelLeft size={16} className={treeOpen ? styles.on : undefined} />}
        disabled={!treeHasRoom}
        onClick={() => setTreeOpen(sessionId, !treeOpen)}
      />
      <span className={styles.root} title={root}>
        <Folder size={14} />
        <b>{basename(root)}</b>
      </span>
      <IconButton
        label="Quick open"
        title={`Quick open (${KEYS.quick})`}
        icon={<Search size={16} />}
        onClick={onQuickOpen}
      />
      <IconButton
        label={sizeLabel}
        title={`${sizeLabel} (${expanded ? 'Esc' : KEYS.expand})`}
        icon={expanded ? <Minimize2 size={16} /> : <Maximize2 size={16} />}
        onClick={() => toggleExpanded(sessionId)}
      />
      <IconButton
        label="Close file explorer"
        title={`Close (${KEYS.toggle})`}
        icon={<X size={16} />}
        onClick={() => setRightPanel(sessionId, 'none')}
      />
    </div>
  );
}

/** What is left of the transcript beside an expanded explorer: the way back, and whether the agent waits. */
export function TranscriptRail({ sessionId }: { sessionId: string }) {
  // The selector returns the finished tone, a plain string, so its value stays equal across store
  // updates that don't alter the tone. Returning the merged status object would give a different
  // value each time.
  const tone = useStore(state => {
    const owner = resolveSessionOwner(state.projects, sessionId);
    const status = owner ? state.status[owner.project]?.[owner.window] : undefined;
    // Spreading an undefined status adds nothing, so a session without a known owner can still
    // show as running through liveRunning.
    return railTone({ ...status, running: status?.running || state.liveRunning[sessionId] });
  });
  return (
    <button
      type="button"
      className={styles.rail}
      aria-label={BACK}
      title={`${BACK} (Esc)`}
      onClick={() => restoreExplorer(sessionId)}
    >
      <Minimize2 size={16} />
      <StatusDot tone={tone} />
      <span>Transcript</span>
    </button>
  );
}

/** How the explorer tints its session's dot. */
function railTone(status: { attentionKind?: unknown; running?: boolean }): 'warn' | 'running' | 'idle' {
  // Checked before running: a session that is both blocked and running must show 'warn', or the
  // user would not learn that it waits for them.
  if (isBlockingKind(status.attentionKind)) return 'warn';
  return status.running ? 'running' : 'idle';
}
