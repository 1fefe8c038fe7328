/** Beside a chat: what its session has produced or was given, or the review of its pull request. */
import { Search } from 'lucide-react';
import { type CSSProperties, type KeyboardEvent, memo, useDeferredValue, useMemo, useState } from 'react';
import type { ArtifactKind } from '../../../shared/box-services.ts';
import { IconButton } from '../../foundation/kit/buttons.tsx';
import { classes } from '../../foundation/kit/classes.ts';
import { ErrorBoundary } from '../../foundation/kit/error-boundary.tsx';
import { Field, Segmented } from '../../foundation/kit/form.tsx';
import { PANE } from '../../foundation/kit/panes.ts';
import { takeFocus } from '../../foundation/kit/take-focus.ts';
import { late, useEverOpened } from '../../foundation/late.tsx';
import { moveMenuHighlight } from '../../rules/keyboard.ts';
import { badgeCounts, NO_COUNTS, TAB_LABEL, TABS } from './arrange.ts';
import { ArtifactList } from './artifact-list.tsx';
import styles from './artifacts-panel.module.css';
import { useArtifacts } from './use-artifacts.ts';
import { usePanelWidth } from './use-panel-width.ts';

/**
 * Behind a dynamic import, and Contents doesn't draw it before the review has first been opened.
 */
export const BranchReview = late(() => import('../review/branch-review.tsx').then(code => code.BranchReview));

export type PanelMode = 'artifacts' | 'review';

const MODES = [
  { id: 'artifacts', label: 'Artifacts' },
  { id: 'review', label: 'Review' },
] as const;

/**
 * The mode is owned outside the panel, since a button elsewhere can ask for the review. Tab and
 * search belong to Contents.
 */
interface ContentsProps {
  sessionId: string;
  cwd: string;
  open: boolean;
  mode: PanelMode;
  /** Another one each time that a button elsewhere has asked for the review. */
  reviewCall: object | null;
  onModeChange: (mode: PanelMode) => void;
}

/** `slidesIn`: the user has just opened it, and it wasn't there with the window. */
export function ArtifactsPanel({ slidesIn, ...contents }: ContentsProps & { slidesIn: boolean }) {
  const { open, sessionId } = contents;
  // The width is kept here, above the keyed Contents, so it outlasts a change of session.
  const { width, dragging, handle } = usePanelWidth();
  // A closed panel stays in the page, and `inert` keeps focus and clicks out of it. The key on
  // Contents starts it anew for another session: tab, search and held list of one chat can't turn
  // up in the next.
  return (
    <aside
      aria-label="Artifacts"
      className={classes(
        styles.panel,
        open && styles.open,
        slidesIn && styles.slidesIn,
        dragging && styles.held,
      )}
      style={{ '--wanted-width': `${width}px` } as CSSProperties}
      inert={!open}
      {...PANE}
    >
      <div className={styles.handle} {...handle} />
      <Contents key={sessionId} {...contents} />
    </aside>
  );
}

/**
 * Memoized because a drag of the edge changes the width with every move. The props stay the same
 * meanwhile, so the lists aren't drawn again, provided the parent doesn't draw with a new
 * onModeChange.
 */
const Contents = memo(({ sessionId, cwd, open, mode, reviewCall, onModeChange }: ContentsProps) => {
  const [tab, setTab] = useState<ArtifactKind>('link');
  const [searching, setSearching] = useState(false);
  const [query, setQuery] = useState('');
  /** The list follows the letters, and holds none up. */
  const wanted = useDeferredValue(query);
  // Read once here for both the badges and the list, so they show the same answer.
  const artifacts = useArtifacts(sessionId, open);
  const { list } = artifacts;
  // Counts with the deferred query, as the list does. With the letters just typed, a badge could
  // say 3 over a list that still shows 10.
  const counts = useMemo(
    () => (list ? badgeCounts(list.items, list.counts, wanted) : NO_COUNTS),
    [list, wanted],
  );
  // The mode hides the list and doesn't remove it, so its state is still there after the review.
  const reviewing = mode === 'review';
  // Once shown the review stays, where its reader was.
  const hasReview = useEverOpened(reviewing && open);

  // The tabs can also be pressed during the review, and choosing one leads back to the artifacts.
  const chooseTab = (kind: ArtifactKind) => {
    setTab(kind);
    onModeChange('artifacts');
  };
  return (
    <div className={styles.contents}>
      <div className={styles.title}>
        <h2>Artifacts</h2>
        <IconButton
          label={searching ? 'Hide search' : 'Search artifacts'}
          title={searching ? 'Hide search' : 'Search'}
          icon={<Search size={16} />}
          hook={query ? styles.filtering : undefined}
          onClick={() => setSearching(!searching)}
        />
      </div>
      <div className={styles.controls}>
        {searching && (
          <Field
            ariaLabel="Search links & files"
            placeholder="Search links & files…"
            mono={false}
            inputRef={takeFocus}
            value={query}
            onChange={event => setQuery(event.target.value)}
          />
        )}
        <Segmented label="Artifacts panel mode" options={MODES} value={mode} onChange={onModeChange} fill />
        <KindTabs tab={tab} counts={counts} onChange={chooseTab} />
      </div>
      <div className={styles.body} hidden={reviewing}>
        <ErrorBoundary data={[list, tab]}>
          <ArtifactList sessionId={sessionId} {...artifacts} tab={tab} query={wanted} />
        </ErrorBoundary>
      </div>
      {hasReview && (
        <div className={styles.review} hidden={!reviewing}>
          <ErrorBoundary data={[cwd, mode]}>
            <BranchReview sessionId={sessionId} cwd={cwd} shown={reviewing && open} call={reviewCall} />
          </ErrorBoundary>
        </div>
      )}
    </div>
  );
});

interface KindTabsProps {
  tab: ArtifactKind;
  counts: Record<ArtifactKind, number>;
  onChange: (tab: ArtifactKind) => void;
}

/**
 * One stop for the Tab key: the chosen kind has tabIndex 0 and the others -1, and the arrow keys
 * move between them.
 */
function KindTabs({ tab, counts, onChange }: KindTabsProps) {
  // From 0 for links to 3 for plans. The styles get it too, as --place.
  const place = TABS.indexOf(tab);
  const onTabKeyDown = ({ key, currentTarget }: KeyboardEvent) => {
    if (key !== 'ArrowLeft' && key !== 'ArrowRight') return;
    // Must stay within 0 to 3, as it picks both the kind and the button. The two agree because the
    // buttons are drawn in the order of TABS.
    const next = moveMenuHighlight(place, key === 'ArrowLeft' ? -1 : 1, TABS.length);
    onChange(TABS[next]!);
    // currentTarget is the whole tablist, not the pressed tab. A button with tabIndex -1 can be
    // focused from code, so this needn't wait for the new choice to be drawn.
    currentTarget.querySelectorAll('button')[next]?.focus();
  };
  return (
    <div
      role="tablist"
      aria-label="Artifact kind"
      className={styles.tabs}
      style={{ '--place': place } as CSSProperties}
      onKeyDown={onTabKeyDown}
    >
      {TABS.map(kind => (
        <button
          key={kind}
          type="button"
          role="tab"
          aria-selected={kind === tab}
          tabIndex={kind === tab ? 0 : -1}
          onClick={() => onChange(kind)}
        >
          {TAB_LABEL[kind]} <span>{counts[kind]}</span>
        </button>
      ))}
    </div>
  );
}
