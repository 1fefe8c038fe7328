/** The tree's rows. Only those in sight are drawn, so the list holds the focus and points at one of them. */
import { ChevronDown, ChevronRight, File, Folder } from 'lucide-react';
import {
  type KeyboardEvent,
  type RefObject,
  useEffect,
  useEffectEvent,
  useId,
  useRef,
  useState,
} from 'react';
import { Virtuoso, type VirtuosoHandle } from 'react-virtuoso';
import { classes } from '../../foundation/kit/classes.ts';
import { once } from '../../foundation/kit/stray-presses.ts';
import { MOD_KEY } from '../../foundation/platform.ts';
import styles from './explorer-tree.module.css';
import { GitBadge } from './git-changes.tsx';
import { rowNamed, type TreeRow, treeKeyMove } from './tree-rows.ts';

/**
 * Page Up and Page Down are reckoned from this, so it has to agree with the height at which rows
 * are really drawn.
 */
const ROW_PX = 26;
const INDENT_PX = 12;
/** Letters that follow each other sooner are the beginning of one name. */
const SAME_NAME_MS = 700;

interface TreeListProps {
  ref: RefObject<HTMLElement | null>;
  rows: TreeRow[];
  selected?: string;
  /** Each new one is scrolled to. */
  revealed?: string;
  /**
   * Asked with the row's id, which for an entry is its absolute path.
   */
  letterOf: (abs: string) => unknown;
  onOpen: (row: TreeRow) => void;
}

export function TreeList({ ref, rows, selected, revealed, letterOf, onOpen }: TreeListProps) {
  const list = useRef<VirtuosoHandle>(null);
  const listId = useId();
  // The cursor is kept as a row id, not as an index, so it stays with its row when a folder above
  // opens or closes.
  const [cursor, setCursor] = useState<string>();
  const [isLaidOut, setLaidOut] = useState(false);
  // The list names its active row by element id only while that row is within this range, since a
  // row outside it may have no element to point at.
  const [drawn, setDrawn] = useState({ startIndex: 0, endIndex: 0 });
  const indexOf = (id: string | undefined) => rows.findIndex(row => row.id === id);
  // Without a cursor, or when its row is gone, the first row counts as the current one.
  const at = Math.max(0, indexOf(cursor));

  const goTo = (index: number) => {
    // A name that no row has and the End key in an empty list both arrive here as -1.
    if (index < 0) return;
    setCursor(rows[index]?.id);
    list.current?.scrollIntoView({ index });
  };
  // As an effect event this sees the latest rows without being a dependency, so opening a folder
  // doesn't scroll back to the revealed row.
  const show = useEffectEvent((id: string | undefined) => goTo(indexOf(id)));
  useEffect(() => {
    // Scrolling has to wait for the first range that the list reports.
    if (!isLaidOut) return;
    // The list learns of its new rows only after this drawing.
    const frame = requestAnimationFrame(() => show(revealed));
    return () => cancelAnimationFrame(frame);
  }, [revealed, isLaidOut]);

  const typed = useRef({ name: '', at: 0 });
  const nameSoFar = ({ timeStamp }: KeyboardEvent) =>
    timeStamp - typed.current.at < SAME_NAME_MS ? typed.current.name : '';
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.metaKey || event.ctrlKey || event.altKey) return;
    // A space belongs to a name only when one is already being typed. Otherwise it falls through
    // to `treeKeyMove`, where it opens the row.
    const isLetter = event.key.length === 1 && (event.key !== ' ' || nameSoFar(event) !== '');
    if (isLetter) {
      // An "s" and then an "r" 300 ms later look for "sr"; after 700 ms or more the "r" begins a
      // new name. The time is renewed with each letter, so a long name may take longer in all.
      typed.current = { name: nameSoFar(event) + event.key, at: event.timeStamp };
      event.preventDefault();
      goTo(rowNamed(typed.current.name, rows, at) ?? -1);
      return;
    }
    // One row less than fits, so that a row of the old page stays in sight: a height of 260 gives
    // 10 - 1 = 9. A very low list still moves by one.
    const page = Math.max(1, Math.floor(event.currentTarget.clientHeight / ROW_PX) - 1);
    const move = treeKeyMove(event.key, rows, at, page);
    if (move === undefined) return;
    event.preventDefault();
    if (move === 'open') onOpen(rows[at]!);
    else goTo(move);
  };

  return (
    <Virtuoso
      ref={list}
      scrollerRef={scroller => {
        ref.current = scroller as HTMLElement | null;
      }}
      className={styles.list}
      role="tree"
      aria-label="Files"
      aria-activedescendant={at >= drawn.startIndex && at <= drawn.endIndex ? listId + at : undefined}
      data={rows}
      defaultItemHeight={ROW_PX}
      increaseViewportBy={4 * ROW_PX}
      skipAnimationFrameInResizeObserver
      computeItemKey={(_, row) => row.id}
      rangeChanged={range => {
        setDrawn(range);
        setLaidOut(true);
      }}
      onKeyDown={onKeyDown}
      itemContent={(index, row) => (
        // biome-ignore lint/a11y/useKeyWithClickEvents lint/a11y/useFocusableInteractive: the list takes the keys.
        <div
          id={listId + index}
          role="treeitem"
          aria-level={row.level + 1}
          aria-selected={row.id === selected}
          aria-expanded={row.kind === 'entry' ? row.expanded : undefined}
          title={row.kind === 'entry' ? row.entry.abs : undefined}
          className={classes(
            styles.row,
            styles[row.kind],
            isDim(row) && styles.dim,
            index === at && styles.cursor,
          )}
          style={{ paddingInlineStart: 4 + row.level * INDENT_PX }}
          onClick={once(() => {
            // The keys go on from the clicked row. It is in sight already, so nothing is scrolled.
            setCursor(row.id);
            onOpen(row);
          })}
        >
          <RowContent row={row} letter={letterOf(row.id)} />
        </div>
      )}
    />
  );
}

const isDim = (row: TreeRow) => row.kind === 'entry' && Boolean(row.entry.ignored || row.entry.hidden);

function RowContent({ row, letter }: { row: TreeRow; letter: unknown }) {
  if (row.kind === 'error') return <span role="status">{row.message}</span>;
  if (row.kind === 'more') return `${row.count} more not shown — use quick open (${MOD_KEY}P)`;
  // A closed folder has `false` here and a file has undefined, so a plain truth test would draw
  // closed folders as files.
  const isFolder = row.expanded !== undefined;
  const Chevron = row.expanded ? ChevronDown : ChevronRight;
  return (
    <>
      {isFolder && <Chevron size={12} className={styles.chevron} />}
      {isFolder ? <Folder size={14} /> : <File size={14} className={styles.leaf} />}
      <span className={styles.name}>{row.entry.name}</span>
      {!isFolder && <GitBadge letter={letter} />}
    </>
  );
}
