/** The folders beneath one root, with a filter and the way up. Mount it anew for another root. */
import { ArrowUp } from 'lucide-react';
import { type ReactNode, useEffect, useEffectEvent, useMemo, useRef, useState } from 'react';
import { useStore } from 'zustand';
import { boxApi } from '../../foundation/api.ts';
import { openFile } from '../../foundation/explorer-file.ts';
import { Button, IconButton } from '../../foundation/kit/buttons.tsx';
import { classes } from '../../foundation/kit/classes.ts';
import { INPUT_BASE } from '../../foundation/kit/form.tsx';
import { useRead } from '../../foundation/use-read.ts';
import { basename, isInsideRoot } from '../../rules/paths.ts';
import { strOrNull } from '../../rules/values.ts';
import type { ExplorerOwner } from '../../transcript/text/resolve-paths.ts';
import { commonAncestor, pathWithin } from '../path-between.ts';
import { LoadingBody } from '../viewer/file-states.tsx';
import styles from './explorer-tree.module.css';
import { FolderTree } from './folder-tree.ts';
import { useGitChanges } from './git-changes.tsx';
import { TreeList } from './tree-list.tsx';
import { filterRows, type TreeRow, treeRows } from './tree-rows.ts';

interface ExplorerTreeProps {
  owner: ExplorerOwner;
  /**
   * Compared with the root in useReveal: a path outside it moves the root, and one inside it has
   * its folders opened.
   */
  root: string;
  /** A path to mark and to bring into sight. */
  selected?: string;
  width: number;
  refreshKey: number;
  /** `from` is to be selected there. */
  onRootChange: (root: string, from?: string) => void;
}

/**
 * Folder contents live in the FolderTree's store, while the filter is local. Rows are computed
 * from both, so typing in the filter asks the box for nothing. The root belongs to the parent:
 * this component only requests another through onRootChange and is then mounted anew.
 */
export function ExplorerTree({ owner, root, selected, width, refreshKey, onRootChange }: ExplorerTreeProps) {
  // Built once per mount. A changed root prop would not reach this tree, which is why the panel
  // passes the root as the key.
  const [tree] = useState(() => new FolderTree(root));
  // biome-ignore lint/correctness/useExhaustiveDependencies: each new key asks for it.
  useEffect(() => tree.refresh(), [tree, refreshKey]);
  const revealed = useReveal(tree, selected, onRootChange);
  const changes = useGitChanges(root, refreshKey);

  const [filter, setFilter] = useState('');
  const state = useStore(tree.store);
  const rows = useMemo(() => filterRows(treeRows(root, state), filter), [root, state, filter]);
  const list = useRef<HTMLElement>(null);

  // Folders toggle in place and files go to the viewer. Rows that are not entries, such as an
  // error row, and entries of another kind do nothing.
  const open = (row: TreeRow) => {
    if (row.kind !== 'entry') return;
    const { abs, kind } = row.entry;
    if (kind === 'dir') tree.toggle(abs);
    else if (kind === 'file') openFile({ abs, owner, kind });
  };

  // The root's own listing decides between loading, failure and rows. A folder further down that
  // can't be read does not replace the tree.
  function content(): ReactNode {
    const listing = state.listings.get(root);
    if (!listing) return <LoadingBody widths={[70, 50, 85]} />;
    if (!listing.ok) {
      return (
        <div className={styles.failure}>
          <p role="status">{listing.message}</p>
          <Button tone="default" size="sm" onClick={() => tree.retry()}>
            Retry
          </Button>
        </div>
      );
    }
    // No rows can mean an empty root or a filter without matches. The unfiltered entries tell the
    // two apart.
    if (rows.length === 0) {
      const words = listing.entries.length === 0 ? 'Empty folder' : `No files match “${filter.trim()}”`;
      return <p className={styles.none}>{words}</p>;
    }
    return (
      <TreeList
        ref={list}
        rows={rows}
        selected={selected}
        revealed={revealed}
        letterOf={abs => changes.get(pathWithin(root, abs))}
        onOpen={open}
      />
    );
  }

  return (
    <div className={styles.tree} style={{ width }}>
      <div className={styles.head}>
        <input
          className={classes(INPUT_BASE, styles.filter)}
          value={filter}
          placeholder="Filter files"
          aria-label="Filter files"
          spellCheck={false}
          onChange={event => setFilter(event.target.value)}
          onKeyDown={event => {
            // Leads from the filter into the list, where the arrow keys take over. Other keys stay
            // with the input.
            if (event.key !== 'ArrowDown') return;
            event.preventDefault();
            list.current?.focus();
          }}
        />
        <UpButton
          root={root}
          onUp={parent => {
            // A selection outside would take the tree along to a folder that holds both.
            const staysInSight = selected !== undefined && isInsideRoot(parent, selected);
            // Going up from /a/b to /a keeps a selected /a/b/c.txt. With /x/y selected, /a/b
            // itself is marked instead, so the user sees where they came from.
            onRootChange(parent, staysInSight ? selected : root);
          }}
        />
      </div>
      {content()}
    </div>
  );
}

/** The selection, once the folders above it are open. */
function useReveal(tree: FolderTree, selected: string | undefined, onRootChange: (root: string) => void) {
  const [revealed, setRevealed] = useState<string>();
  // The parent passes a new function with each render. As a dependency of the effect below, it
  // would start the reveal over each time.
  const moveRoot = useEffectEvent(onRootChange);
  useEffect(() => {
    if (!selected || selected === tree.root) return;
    // Nothing is revealed in this pass. The new root mounts a new tree, whose own effect then
    // finds the selection inside it.
    if (!isInsideRoot(tree.root, selected)) return moveRoot(commonAncestor(tree.root, selected));
    const abort = new AbortController();
    // If the selection changes while folders are still loading, the cleanup aborts, and the late
    // result must not replace the newer one.
    void tree.reveal(selected, abort.signal).then(() => abort.signal.aborted || setRevealed(selected));
    return () => abort.abort();
  }, [tree, selected]);
  return revealed;
}

/** Null when the box can't tell. */
async function readParent(root: string): Promise<string | null> {
  try {
    // The box resolves '..' itself, so the answer follows its file system and not a cut made in
    // the path's text.
    const [parent] = (await boxApi().fsResolvePaths({ base: root, paths: ['..'] })).results;
    return parent?.ok ? strOrNull(parent.abs) : null;
  } catch (error) {
    console.warn('[explorer] resolving the parent folder failed:', error);
    return null;
  }
}

function UpButton({ root, onUp }: { root: string; onUp: (parent: string) => void }) {
  // Matches '', '/' and '//', which count as the top without an answer from the box.
  const isSlash = /^\/*$/.test(root);
  const { data: parent, loading } = useRead(isSlash ? null : root, () => readParent(root));
  // At a top folder written another way, '..' resolves to the folder itself, so an equal parent
  // also means there is nowhere to go.
  const isTop = isSlash || parent === root;
  // The order matters: while loading, the parent is not known yet and would otherwise read as one
  // that can't be opened.
  const title = () => {
    if (isTop) return 'Already at the top folder (/)';
    if (loading) return 'Checking the parent folder…';
    return parent ? `Up to ${basename(parent)}` : 'Can’t open the parent folder';
  };
  return (
    <IconButton
      label="Up to parent folder"
      title={title()}
      icon={<ArrowUp size={14} />}
      disabled={isTop || !parent}
      onClick={() => parent && onUp(parent)}
    />
  );
}
