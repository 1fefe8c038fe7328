/** The tree as a flat list of rows, and where the keys lead in it. */
import type { FolderEntry } from '../../../shared/box-calls.ts';
import type { TreeState } from './folder-tree.ts';

export type TreeRow = { id: string; level: number; parent: string } & (
  | { kind: 'entry'; entry: FolderEntry /** Absent for what is no folder. */; expanded?: boolean }
  | { kind: 'error'; message: string }
  | { kind: 'more'; count: number }
);

export function treeRows(root: string, { listings, expanded }: TreeState): TreeRow[] {
  const rows: TreeRow[] = [];
  // A link may lead to a folder above it.
  const drawn = new Set<string>();
  function add(parent: string, level: number): void {
    const listing = listings.get(parent);
    if (!listing || drawn.has(parent)) return;
    drawn.add(parent);
    if (!listing.ok) {
      rows.push({ id: `${parent}\0error`, level, parent, kind: 'error', message: listing.message });
      return;
    }
    for (const entry of listing.entries) {
      const isOpen = entry.kind === 'dir' ? expanded.has(entry.abs) : undefined;
      rows.push({ id: entry.abs, level, parent, kind: 'entry', entry, expanded: isOpen });
      if (isOpen) add(entry.abs, level + 1);
    }
    if (listing.more !== undefined)
      rows.push({ id: `${parent}\0more`, level, parent, kind: 'more', count: listing.more });
  }
  add(root, 0);
  return rows;
}

export function filterRows(rows: TreeRow[], filter: string): TreeRow[] {
  const wanted = filter.trim().toLowerCase();
  return wanted
    ? rows.filter(row => row.kind === 'entry' && row.entry.name.toLowerCase().includes(wanted))
    : rows;
}

/** The next row whose name begins so, round and round. A longer beginning may still mean the row at `at`. */
export function rowNamed(typed: string, rows: TreeRow[], at: number): number | undefined {
  const wanted = typed.toLowerCase();
  const first = typed.length > 1 ? at : at + 1;
  const order = rows.map((_, step) => (first + step) % rows.length);
  return order.find(index => {
    const row = rows[index]!;
    return row.kind === 'entry' && row.entry.name.toLowerCase().startsWith(wanted);
  });
}

/**
 * The row to go to, or "open" to open or close the one at `at`. Nothing for a key that isn't the tree's. `page` is how
 * many rows are in sight.
 */
export function treeKeyMove(
  key: string,
  rows: TreeRow[],
  at: number,
  page: number,
): number | 'open' | undefined {
  const row = rows[at];
  const expanded = row?.kind === 'entry' ? row.expanded : undefined;
  const below = Math.min(at + 1, rows.length - 1);
  switch (key) {
    case 'Enter':
    case ' ':
      return 'open';
    case 'ArrowDown':
      return below;
    case 'ArrowUp':
      return Math.max(at - 1, 0);
    case 'ArrowRight':
      return expanded === false ? 'open' : below;
    case 'ArrowLeft': {
      const parent = rows.findIndex(({ id }) => id === row?.parent);
      return expanded ? 'open' : parent < 0 ? at : parent;
    }
    case 'PageDown':
      return Math.min(at + page, rows.length - 1);
    case 'PageUp':
      return Math.max(at - page, 0);
    case 'Home':
      return 0;
    case 'End':
      return rows.length - 1;
  }
}
