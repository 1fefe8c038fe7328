/** The work inbox: issues, reviews and red checks that wait for the user. */
import { CornerDownLeft } from 'lucide-react';
import { type KeyboardEvent, useRef, useState } from 'react';
import type { ForgeInboxItem } from '../../../shared/forge.ts';
import { useBoxCapability } from '../../foundation/capabilities.ts';
import { nowMs } from '../../foundation/clock.ts';
import { Button } from '../../foundation/kit/buttons.tsx';
import { Chip } from '../../foundation/kit/chips.tsx';
import { Kbd, Pill, StatusDot } from '../../foundation/kit/labels.tsx';
import { ErrorLine } from '../../foundation/kit/notes.tsx';
import { PaletteRow, PaletteShell } from '../../foundation/kit/palette-shell.tsx';
import { Spin } from '../../foundation/kit/progress.tsx';
import { useAction } from '../../foundation/use-action.ts';
import { useRead } from '../../foundation/use-read.ts';
import { formatAge } from '../../rules/format.ts';
import styles from './inbox.module.css';
import {
  createSessionFromItem,
  delegateInBackground,
  filterInbox,
  inboxDotTone,
  loadInbox,
} from './inbox.ts';
import { ReviewOverlay } from './review-overlay.tsx';

/**
 * Loads the inbox, filters it, and begins the selected item in one of three ways. Enter, Alt+Enter
 * and the buttons all end in `run`, which acts on `rows[sel]` as it is at that time. A started
 * session or job closes the palette; a review opens above it, and a failure leaves it open with
 * the error.
 */
export function InboxPalette({ onClose }: { onClose: () => void }) {
  const { data, loading } = useRead('inbox', loadInbox);
  const hasView = useBoxCapability('forge-inbox-view-1');
  const canName = useBoxCapability('sessions-naming-1');
  const [filter, setFilter] = useState('');
  // The row last asked for, which may lie beyond the end of a list that has become shorter. Use
  // `sel` to read the selection.
  const [wanted, setSel] = useState(0);
  const [reviewed, setReviewed] = useState<ForgeInboxItem | null>(null);

  const items = data?.items ?? [];
  // The first reason that applies wins. Loading has to come before the missing data, which would
  // otherwise be reported as a failure while the answer is still on its way. Undefined means that
  // the items can be shown.
  function whyNoItems(): string | undefined {
    if (loading) return 'Loading inbox…';
    if (!data) return "Couldn't load the inbox.";
    if (data.problem) return data.problem;
    // Compared with false, so a capability that isn't known yet is no obstacle. `== null` catches
    // a label that is null or missing, whereas an empty one is fine.
    if (hasView === false || items.some(({ label }) => label == null))
      return 'Update your box to use the inbox here.';
  }
  const obstacle = whyNoItems();
  const rows = obstacle ? [] : filterInbox(items, filter);
  // If row 4 was wanted and the filter leaves 2 rows, the selection falls back to 0. With no rows
  // it is 0 as well, and `rows[0]` is then undefined, which the action checks for.
  const sel = wanted < rows.length ? wanted : 0;

  // One action for all three: while a session or a job is being started, nothing else is.
  const { run, busy, error } = useAction(null, async (what: 'start' | 'review' | 'delegate') => {
    const item = rows[sel];
    if (!item) return;
    if (what === 'review') {
      // Thrown instead of returned, so that it shows up as `error` beside the buttons, like a
      // failed start.
      if (item.kind !== 'pr') throw new Error('Open review is for pull requests.');
      // Returns before `onClose`, so the palette is still there when the review is closed.
      return setReviewed(item);
    }
    // `onClose` waits for this to succeed. If it throws, the palette stays, and the user can read
    // why and try again.
    await (what === 'start' ? createSessionFromItem(item, canName) : delegateInBackground(item));
    onClose();
  });
  /** What the last Enter was for: it may wait for the list. */
  const entered = useRef<'start' | 'delegate'>('start');
  // Sees each key before the palette does. It notes which kind of Enter was pressed, and carries
  // out Alt+Enter itself once the list is there. A plain Enter, and either kind during loading,
  // goes on to the palette, whose `onPick` later looks up in `entered` what was meant.
  const delegateByKey = (event: KeyboardEvent) => {
    // An Enter that confirms a word in an input method belongs to the text and must not begin
    // anything.
    if (event.key !== 'Enter' || event.nativeEvent.isComposing) return;
    entered.current = event.altKey ? 'delegate' : 'start';
    if (!event.altKey || loading) return;
    event.preventDefault();
    // Without this the palette would handle the same Enter too, and `onPick` would ask for the job
    // a second time.
    event.stopPropagation();
    void run('delegate');
  };

  const noRows = filter.trim() ? `No inbox matches “${filter.trim()}”` : 'Nothing needs you right now.';
  return (
    <>
      {/* The palette is drawn elsewhere; its keys pass through here first. */}
      <div hidden onKeyDownCapture={delegateByKey}>
        <PaletteShell
          label="Inbox"
          placeholder="Filter inbox…"
          query={filter}
          setQuery={text => {
            // Another filter means other rows, so the selection goes back to the first instead of
            // staying at a position that now holds a different item.
            setFilter(text);
            setSel(0);
          }}
          itemCount={rows.length}
          // An Enter without words can't mean an item that nobody has seen yet.
          isOutdated={loading && filter.trim() !== ''}
          sel={sel}
          setSel={setSel}
          onPick={() => {
            // Reads the ref at this moment, not at rendering, so that an Alt+Enter that had to
            // wait for the list still delegates.
            void run(entered.current);
            return false;
          }}
          onClose={onClose}
          footerExtra={
            <>
              <Kbd>⌥↵</Kbd> delegate
            </>
          }
        >
          {() => (
            <>
              <h2 className={styles.heading}>
                Inbox {items.length > 0 && <Pill tone="accent">{items.length}</Pill>}
              </h2>
              {rows.map((item, index) => (
                <InboxRow key={index} item={item} selected={index === sel} onSelect={() => setSel(index)} />
              ))}
              {rows.length === 0 ? (
                <p className={styles.empty}>{obstacle ?? noRows}</p>
              ) : (
                <div className={styles.bar}>
                  <Chip
                    on
                    title="Create a worktree + session, seed the prompt (Enter)"
                    onClick={() => run('start')}
                  >
                    Start a session {busy ? <Spin size={12} /> : <CornerDownLeft size={12} />}
                  </Chip>
                  <Button tone="default" onClick={() => run('review')}>
                    Open review
                  </Button>
                  <Button tone="default" onClick={() => run('delegate')}>
                    Delegate in background
                  </Button>
                  {error && <ErrorLine message={error} />}
                </div>
              )}
            </>
          )}
        </PaletteShell>
      </div>
      {reviewed && <ReviewOverlay item={reviewed} onClose={() => setReviewed(null)} />}
    </>
  );
}

interface InboxRowProps {
  item: ForgeInboxItem;
  selected: boolean;
  onSelect: () => void;
}

/**
 * A pick by mouse only selects the row. Beginning it takes Enter or one of the buttons below the
 * list, so a click can't start a session by accident.
 */
const InboxRow = ({ item, selected, onSelect }: InboxRowProps) => (
  <PaletteRow hook={styles.row} selected={selected} onPick={onSelect}>
    <StatusDot tone={inboxDotTone(item.tone)} />
    <span className={styles.name} title={item.url}>
      <span className={styles.faint}>{item.identifier}</span> {item.title}
    </span>
    <small>{item.secondary}</small>
    <code>{formatAge(nowMs() - item.updatedAt)}</code>
  </PaletteRow>
);
