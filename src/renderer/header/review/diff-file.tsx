/** One file of a review. A diff may have 100,000 lines, so a file's rows are made when the reader comes near it. */
import {
  type CSSProperties,
  Fragment,
  type KeyboardEvent,
  memo,
  type ReactNode,
  useEffect,
  useRef,
  useState,
} from 'react';
import type { DiffFile, DiffRow } from '../../../shared/forge.ts';
import { signsWrittenOut } from '../../rules/direction-signs.ts';
import { numOrNull, textIn } from '../../rules/values.ts';
import { Notes } from './notes.tsx';
import type { OpenReview } from './open-review.ts';
import styles from './review.module.css';
import type { FileNotes } from './review.ts';

/**
 * How far outside the scrolled area a file may be when its rows are made, so that they tend to be
 * there before the reader arrives.
 */
const NEAR_PX = 1500;
/**
 * Rows in one block; the last block of a file may have fewer.
 */
const BLOCK_ROWS = 25;

interface FileProps {
  file: DiffFile;
  fileIndex: number;
  notes: FileNotes | undefined;
  review: OpenReview;
}

/**
 * The frame of a file: its head, the notes on the file as a whole, and its rows or the word that
 * it is too large. The frame is always there, while the rows wait for `isNear`. Being memoized, it
 * renders again only when one of its props is another value, so `notes` has to be a new object
 * when a file's notes change.
 */
export const ReviewFile = memo(({ toForge, ...props }: FileProps & { toForge: ReactNode }) => {
  const { file, fileIndex, notes, review } = props;
  const section = useRef<HTMLElement>(null);
  // The first file is at the top, so its rows are made at once, without waiting for the observer.
  const [isNear, setNear] = useState(fileIndex === 0);
  useEffect(() => {
    // Nothing sets `isNear` back to false: rows once made are kept, and the observer isn't needed
    // again after that.
    const own = section.current;
    if (isNear || !own) return;
    // The margin is reckoned from the `root`, so this has to be the element that scrolls, not the
    // window.
    const watcher = new IntersectionObserver(
      entries => entries.some(({ isIntersecting }) => isIntersecting) && setNear(true),
      { root: own.closest(`.${styles.body}`), rootMargin: `${NEAR_PX}px` },
    );
    watcher.observe(own);
    return () => watcher.disconnect();
  }, [isNear]);

  // Notes are filed under the index of a row, or under `head` for those that belong to no row.
  const atHead = notes?.get('head');
  const path = signsWrittenOut(file.path);
  // Tells the stylesheet how many rows to reckon with, even before any are made. A truncated file
  // counts as 2, since it shows just a short message.
  const size = { '--rows': file.truncated ? 2 : file.rows.length } as CSSProperties;
  return (
    <section ref={section} className={styles.file} style={size}>
      <div className={styles.fileHead}>
        <h3>
          <code title={path}>{path}</code>
          <span>
            <ins>+{numOrNull(file.added)}</ins> <del>−{numOrNull(file.removed)}</del>
          </span>
        </h3>
      </div>
      {atHead && <Notes notes={atHead} review={review} />}
      {file.truncated ? (
        <div className={styles.tooLarge}>
          Too large to show here ({numOrNull(file.rowCount)} lines).
          {toForge}
        </div>
      ) : (
        <div className={styles.rows}>{isNear && <ReviewDiffRows {...props} />}</div>
      )}
    </section>
  );
});

/** In blocks, which the browser skips while they are out of sight: else each typed letter paints the whole file. */
const ReviewDiffRows = ({ file, notes, review }: FileProps) =>
  Array.from({ length: Math.ceil(file.rows.length / BLOCK_ROWS) }, (_, block) => {
    // With 60 rows there are three blocks, which start at 0, 25 and 50, and the last has 10 rows.
    const first = block * BLOCK_ROWS;
    const rows = file.rows.slice(first, first + BLOCK_ROWS);
    return (
      <div key={first} className={styles.block} style={{ '--rows': rows.length } as CSSProperties}>
        {rows.map((row, offset) => {
          // Counted through the whole file, since that is how `notes` are filed: the fourth row of
          // the block that starts at 50 is 53. An index within the block would put notes under the
          // wrong lines.
          const index = first + offset;
          const after = notes?.get(index);
          return (
            <Fragment key={index}>
              {row && <Row row={row} onCompose={review.open} />}
              {after && <Notes notes={after} review={review} />}
            </Fragment>
          );
        })}
      </div>
    );
  });

/**
 * `onCompose` is handed down as `review.open` itself. A new arrow for each row would differ on
 * every render and undo the `memo` of `Row`.
 */
interface RowProps {
  row: DiffRow;
  onCompose: OpenReview['open'];
}

const COMMENT = 'Comment on this line';

/**
 * One line of the diff, or the heading of a hunk, which has no number and can't be commented on. A
 * line without an `anchor` can still be focused, but has neither the button nor a response to
 * keys.
 */
const Row = memo(({ row: { kind, text, oldLine, newLine, anchor }, onCompose }: RowProps) => {
  const words = signsWrittenOut(textIn(text));
  if (kind === 'hunk') return <div className={styles.hunk}>{words}</div>;
  const compose = anchor && (() => onCompose(anchor));
  const onKeyDown = (event: KeyboardEvent) => {
    if (!compose || (event.key !== 'Enter' && event.key !== ' ')) return;
    // Otherwise Space would scroll the diff as well.
    event.preventDefault();
    compose();
  };
  // A removed line exists only in the old file, so it shows the old number; added and unchanged
  // lines show the new one. The button is left out of the tab order because the row itself takes
  // the keys. An empty line gets a space, so that it still has content.
  return (
    // biome-ignore lint/a11y: a line is text to read and select, and the place from which the keyboard comments.
    <div
      role="group"
      // biome-ignore lint/a11y/noNoninteractiveTabindex: see above.
      tabIndex={0}
      aria-label={anchor ? COMMENT : 'Diff line'}
      className={styles.row}
      data-kind={kind}
      onKeyDown={onKeyDown}
    >
      {compose && (
        <button type="button" tabIndex={-1} title={COMMENT} aria-label={COMMENT} onClick={compose} />
      )}
      <span className={styles.number}>{numOrNull(kind === 'removed' ? oldLine : newLine)}</span>
      <span className={styles.sign}>{kind === 'added' ? '+' : kind === 'removed' ? '−' : ' '}</span>
      {words || ' '}
    </div>
  );
});
