/*
 * Shows a routine's runs as a listbox, with an item about the routine itself always at the top.
 * The selection belongs to the owner: clicks and keys only call onSelect, and the new item comes
 * back as a prop. The focus stays on the listbox the whole time, and aria-activedescendant names
 * the selected row by the id that each row also carries. Filtering and paging are asked of the
 * list object, which holds the loaded runs.
 */
import { type KeyboardEvent, memo, type ReactNode, useRef } from 'react';
import type { Routine, RoutineDetail, RoutineRun } from '../../../shared/routines.ts';
import { classes } from '../../foundation/kit/classes.ts';
import { useSelectedIntoView } from '../../foundation/kit/menu.tsx';
import { couldNot } from '../actions.ts';
import { useBoxZone } from '../box-zone.ts';
import { nextRunPhrase, runDateParts } from '../dates.ts';
import { OutcomePill, RoutineGlyph, TextLink, Ticking } from '../pieces.tsx';
import {
  ABOUT_ITEM,
  beginOf,
  foldedIntoLine,
  isQuietRun,
  isUnreadRun,
  outcomeView,
  runListTitle,
} from '../runs.ts';
import { cadenceText } from '../schedule-words.ts';
import { isInChat } from '../wording.ts';
import { FaintLine, SectionHead, UnreadDot } from './frame.tsx';
import styles from './routine-page.module.css';
import type { RoutineRuns } from './use-routine-runs.ts';

/**
 * No step is 0, so a falsy lookup can only mean that the key is not one of these.
 */
const STEPS = new Map([
  ['ArrowDown', 1],
  ['j', 1],
  ['ArrowUp', -1],
  ['k', -1],
]);

/**
 * Used for a row's id and for the listbox's reference to it. The two must agree, or screen readers
 * lose the selected row.
 */
const rowId = (item: string) => `routine-item-${item}`;

function stateText(routine: Routine, now: number): string {
  if (isInChat(routine)) return 'in a chat';
  return routine.enabled ? `next ${nextRunPhrase(routine.nextRunAt, now)}` : 'paused';
}

/**
 * Asked for only when there are no rows. Runs that have loaded but are empty come before an error,
 * so a failed refresh does not hide that fact.
 */
function lackText({ runs, error, findingsOnly }: RoutineRuns): string {
  if (runs) return findingsOnly ? 'No runs to show.' : 'No runs yet.';
  return error ? couldNot('load the routine', error) : 'Loading…';
}

interface RunListProps {
  detail: RoutineDetail;
  list: RoutineRuns;
  /** In line, by run id. */
  places: ReadonlyMap<string, number>;
  selected?: string;
  onSelect: (item: string) => void;
}

export function RunList({ detail: { routine, stats }, list, places, selected, onSelect }: RunListProps) {
  const runs = list.runs ?? [];
  // The order of the keyboard steps, which must match the order of the rows on screen.
  const items = [ABOUT_ITEM, ...runs.map(({ id }) => id)];
  // It is -1 when nothing is selected or the selected run is not among those loaded.
  const at = items.indexOf(selected ?? '');
  const cadence = cadenceText(routine.cron, useBoxZone());

  const onKeyDown = (event: KeyboardEvent) => {
    const step = STEPS.get(event.key);
    // Combinations with these modifiers are left to the browser and to other shortcuts.
    if (!step || event.metaKey || event.ctrlKey || event.altKey) return;
    // Keeps the arrows from scrolling the list as well as moving the selection.
    event.preventDefault();
    // With three items and the last selected, a step down reads index 3, finds nothing and stays.
    // From the top, or from -1, a step up is held at 0, so it lands on the item about the routine.
    const next = items[Math.max(0, at + step)];
    if (next && next !== selected) onSelect(next);
  };
  const listbox = useRef<HTMLDivElement>(null);
  // The link leaves with the last page, and would take the focus with it.
  const showOlder = () => {
    // The focus moves to the listbox while the link still exists, and without scrolling, so the
    // reader stays at the foot of the list.
    listbox.current?.focus({ preventScroll: true });
    list.showOlder();
  };
  // The switch is pressed while quiet runs are hidden, and its label names what the next press
  // does.
  const quietSwitch = (
    <TextLink pressed={list.findingsOnly} onClick={() => list.setFindingsOnly(!list.findingsOnly)}>
      {list.findingsOnly ? 'Show all' : 'Hide quiet runs'}
    </TextLink>
  );

  // Only the listbox is a tab stop. The heading, the switch and the link for older runs stand
  // outside it, since a listbox should hold nothing but options.
  return (
    <div className={styles.runs}>
      <div
        ref={listbox}
        role="listbox"
        aria-label="Runs"
        aria-activedescendant={at >= 0 ? rowId(items[at]!) : undefined}
        tabIndex={0}
        onKeyDown={onKeyDown}
      >
        <ListItem
          item={ABOUT_ITEM}
          selected={selected === ABOUT_ITEM}
          onSelect={onSelect}
          className={styles.about}
        >
          <RoutineGlyph icon={routine.icon} />
          <span className={styles.lines}>
            <b>About this routine</b>
            <small>
              <Ticking text={now => `${cadence} · ${stateText(routine, now)}`} />
            </small>
          </span>
        </ListItem>
        <div className={styles.items}>
          {runs.map(run => (
            <RunItem
              key={run.id}
              run={run}
              selected={run.id === selected}
              place={places.get(run.id)}
              onSelect={onSelect}
            />
          ))}
        </div>
      </div>
      <div className={styles.head}>
        <SectionHead title="Runs" count={stats.runCount} right={quietSwitch} />
      </div>
      <div className={styles.foot}>
        {runs.length === 0 && <FaintLine>{lackText(list)}</FaintLine>}
        {list.hasMore && <TextLink onClick={showOlder}>Show older</TextLink>}
      </div>
    </div>
  );
}

interface ItemProps {
  selected: boolean;
  onSelect: (item: string) => void;
}

interface ListItemProps extends ItemProps {
  item: string;
  className?: string;
  children: ReactNode;
}

/**
 * A row cannot take the focus itself, so the hook on its ref is told when it is selected, to bring
 * it into view.
 */
const ListItem = ({ item, selected, onSelect, className, children }: ListItemProps) => (
  // biome-ignore lint/a11y: the list around it has the focus and hears the keys.
  <div
    ref={useSelectedIntoView<HTMLDivElement>(selected)}
    id={rowId(item)}
    role="option"
    aria-selected={selected}
    className={classes(styles.item, className)}
    onClick={() => onSelect(item)}
  >
    {children}
  </div>
);

/**
 * The selected flag is a plain boolean, so moving the selection changes the props of two rows at
 * most and the others need not render.
 */
const RunItem = memo(function RunItem({
  run,
  place,
  ...item
}: ItemProps & { run: RoutineRun; place?: number }) {
  const { day, time } = runDateParts(beginOf(run));
  // Unread wins over quiet in the title's style: a quiet run that is still unread is shown as
  // unread.
  const unread = isUnreadRun(run);
  return (
    <ListItem item={run.id} {...item}>
      <UnreadDot on={unread} />
      <span className={styles.lines}>
        <small className={styles.date}>
          {day} · {time}
          <OutcomePill view={outcomeView(run, place)} />
        </small>
        <span className={classes(styles.runTitle, unread ? styles.unread : isQuietRun(run) && styles.quiet)}>
          {runListTitle(run)}
        </span>
        {run.foldedInto && <small>{foldedIntoLine(run)}</small>}
      </span>
    </ListItem>
  );
});
