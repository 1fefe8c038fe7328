/**
 * The rows of the sidebar's rail. Each reads its own session's state from the store, so that a live frame redraws
 * one row and not the whole rail; what the user does goes to the sidebar through `actions`.
 */
import { ChevronRight, Plus, Radar } from 'lucide-react';
import { memo, type ReactNode } from 'react';
import { useShallow } from 'zustand/react/shallow';
import type { Project, ProjectWindow, RailNode } from '../../../shared/workspace.ts';
import { classes } from '../../foundation/kit/classes.ts';
import { once } from '../../foundation/kit/stray-presses.ts';
import type { SessionDraft } from '../../foundation/store/state.ts';
import { useStore } from '../../foundation/store/store.ts';
import { type Place, type PlaceOrProject, placeOf, windowPinId } from '../../rules/place.ts';
import { OUTSIDE_LABEL, OUTSIDE_TITLE, virtualRowStatus, windowRowStatus } from '../../rules/rail.ts';
import { jobRowHint, stepsChip } from '../../transcript/tools/job-view.ts';
import styles from './rail.module.css';
import { dotFor, dotWhenHalted, draftTitle, useAge } from './row-status.ts';
import {
  DeletableSessionRow,
  JobStepsChip,
  PinSlot,
  RemoveSlot,
  RenameInput,
  type Renaming,
  SessionRow,
} from './session-row.tsx';

/** Stays the same object for as long as it can: with a new one all rows are drawn anew. */
export interface RailActions {
  activateWindow(place: Place): void;
  /**
   * A virtual session has no window and so no `Place`; the node itself is handed over.
   */
  openVirtual(project: Project, node: RailNode): void;
  /**
   * A window row passes a `Place`, a group header just `{ project }`, which asks to close the
   * whole project.
   */
  requestClose(place: PlaceOrProject): void;
  startRename(place: PlaceOrProject, oldName: string): void;
  toggleCollapse(project: string): void;
  togglePin(pinId: string): void;
}

/**
 * Roving tab stop: the row where the keyboard rests can be reached with Tab, the others take focus
 * from code alone.
 */
const tabStop = (focused: boolean) => (focused ? 0 : -1);

/**
 * Drops empty parts before joining, so a missing hint leaves no stray separator. Used for tooltips
 * whose parts depend on the session.
 */
const hinted = (...texts: (string | false | null | undefined)[]) => texts.filter(Boolean).join(' · ');

/** What there is to tell of a session: its own window's status, the work beneath it, its progress as a background job. */
function useSession(sessionId: string | null, place?: Place) {
  // The selector builds a new object at every call; `useShallow` compares its three members
  // instead, so a store change that leaves them the same doesn't redraw the row. Without a place
  // or a session id the matching members stay undefined.
  const { own, rollup, job } = useStore(
    useShallow(state => ({
      own: place && state.status[place.project]?.[place.window],
      rollup: sessionId ? state.windowStatusBySession[sessionId] : undefined,
      job: sessionId ? state.jobs[sessionId] : undefined,
    })),
  );
  return { own, rollup, chip: stepsChip(job?.view), hint: job && jobRowHint(job) };
}

/**
 * What an open window's row shows, shared by `WindowRow` and `JobChildRow`. The window's own
 * status and the rollup of its session are merged first, and dot and age are both taken from that
 * one result, so they can't contradict each other.
 */
function useWindow(project: Project, window: ProjectWindow) {
  const { own, rollup, ...session } = useSession(window.opencodeSessionId, placeOf({ project, window }));
  const status = windowRowStatus(own, rollup);
  return { ...session, dot: dotFor(status), ...useAge(status) };
}

interface RowProps {
  project: Project;
  /** The keyboard rests on it. */
  focused: boolean;
  actions: RailActions;
}

interface WindowRowProps extends RowProps {
  window: ProjectWindow;
  isActive: boolean;
  pinned: boolean;
  /** A provider's limit stopped its conversation. */
  halted: boolean;
  /**
   * Null while the name isn't being edited. Otherwise it holds the state of the input that takes
   * the name's place; the marquee is off for that time.
   */
  renaming: Renaming | null;
}

/**
 * `memo` compares props by identity, so the row is skipped as long as `project`, `window`,
 * `actions` and `renaming` stay the same objects. Changes of status don't pass through the props:
 * they arrive by the store subscription inside `useWindow`.
 */
export const WindowRow = memo(function WindowRow({
  project,
  window,
  isActive,
  pinned,
  focused,
  halted,
  renaming,
  actions,
}: WindowRowProps) {
  const { dot, chip, hint, age, ageStale } = useWindow(project, window);
  // One place serves the click, the rename, the close and, by way of `windowPinId`, the pin. It is
  // made from the current props, so after a window is renumbered the next draw acts on the new
  // number.
  const place = placeOf({ project, window });
  return (
    <DeletableSessionRow
      status={dotWhenHalted(dot, halted)}
      name={renaming ? <RenameInput {...renaming} size="window" /> : window.name}
      marquee={!renaming}
      age={age}
      ageStale={ageStale}
      trailing={
        <>
          {chip && <JobStepsChip text={chip} />}
          <PinSlot of={window.name} pinned={pinned} onToggle={() => actions.togglePin(windowPinId(place))} />
        </>
      }
      title={hinted('Double-click to rename', hint)}
      selected={isActive}
      aria-selected={isActive}
      data-nav-row=""
      tabIndex={tabStop(focused)}
      onClick={() => actions.activateWindow(place)}
      onRename={() => actions.startRename(place, window.name)}
      onRequestDelete={() => actions.requestClose(place)}
    />
  );
});

interface JobChildRowProps extends RowProps {
  window: ProjectWindow;
  isActive: boolean;
  lastChild: boolean;
}

/**
 * The row of a window that stands beneath another session. It differs from `WindowRow` in having
 * no pin, no rename on double click and no mark for a provider's limit: the dot is shown just as
 * `useWindow` gives it.
 */
export const JobChildRow = memo(function JobChildRow({
  project,
  window,
  isActive,
  focused,
  lastChild,
  actions,
}: JobChildRowProps) {
  const { dot, chip, hint, age, ageStale } = useWindow(project, window);
  return (
    <DeletableSessionRow
      child
      lastChild={lastChild}
      status={dot}
      name={window.name}
      marquee
      age={age}
      ageStale={ageStale}
      trailing={chip && <JobStepsChip text={chip} />}
      title={hint ?? undefined}
      selected={isActive}
      aria-selected={isActive}
      aria-level={2}
      data-nav-row=""
      tabIndex={tabStop(focused)}
      onClick={() => actions.activateWindow(placeOf({ project, window }))}
      onRequestDelete={() => actions.requestClose(placeOf({ project, window }))}
    />
  );
});

interface VirtualRowProps extends RowProps {
  node: RailNode;
  /**
   * Besides the indent, it decides whether the job's steps and hint are shown and whether the row
   * reports level 2.
   */
  child: boolean;
  lastChild: boolean;
  halted: boolean;
  /**
   * A window has been asked for and isn't there yet. The row then has no click handler, so a
   * second click can't ask again, and it reports itself busy and disabled.
   */
  opening: boolean;
}

/** A session that the box knows and no window shows. */
export const VirtualRow = memo(function VirtualRow({
  project,
  node,
  child,
  lastChild,
  halted,
  opening,
  focused,
  actions,
}: VirtualRowProps) {
  // No place is passed, as there is no window: `own` stays undefined and the dot rests on the
  // rollup alone. No age is shown either.
  const { rollup, chip, hint } = useSession(node.sessionId);
  const dot = dotFor(virtualRowStatus(rollup));
  // For an outside session that is no child this gives the call to click, then `OUTSIDE_TITLE`.
  // While the row is opening, "Opening…" replaces it.
  const closed = hinted('Not open in a window — click to open', child && hint, node.outside && OUTSIDE_TITLE);
  return (
    <SessionRow
      child={child}
      lastChild={lastChild}
      status={dotWhenHalted(dot, halted || rollup?.stopped === true)}
      name={node.title.trim() || 'Untitled session'}
      marquee
      trailing={
        <>
          {child && chip && <JobStepsChip text={chip} />}
          {node.outside && (
            <span
              className={styles.outside}
              role="img"
              aria-label={OUTSIDE_LABEL}
              title={OUTSIDE_TITLE}
              data-testid="session-outside-mark"
            >
              <Radar size={14} />
            </span>
          )}
        </>
      }
      className={classes(opening && styles.opening)}
      title={opening ? 'Opening…' : closed}
      aria-selected={false}
      aria-level={child ? 2 : undefined}
      aria-busy={opening || undefined}
      aria-disabled={opening || undefined}
      data-nav-row=""
      tabIndex={tabStop(focused)}
      onClick={opening ? undefined : () => actions.openVirtual(project, node)}
    />
  );
});

interface DraftRowProps {
  draft: SessionDraft;
  isActive: boolean;
}

/** A session that is still being written. */
export const DraftRow = memo(function DraftRow({ draft, isActive }: DraftRowProps) {
  // Read through `getState`, without a subscription: the row needs just these two functions here,
  // and other changes in the store shouldn't redraw it. What it shows comes from its props.
  const { setActiveDraft, dismissDraft } = useStore.getState();
  return (
    <SessionRow
      status={{ variant: 'default' }}
      name={<em>new session</em>}
      trailing={<RemoveSlot label="Discard this new session" onRemove={() => dismissDraft(draft.id)} />}
      title={draftTitle(draft)}
      selected={isActive}
      aria-selected={isActive}
      onClick={() => setActiveDraft(draft.id)}
    />
  );
});

interface RailButtonProps {
  icon: ReactNode;
  label: string;
  title: string;
  /**
   * Left out, the button is named by its content: the label together with whatever stands at the
   * right.
   */
  ariaLabel?: string;
  className?: string;
  onClick: () => void;
  /** What stands at the right: a figure or a shortcut. */
  children?: ReactNode;
}

/** A button in the shape of a row. */
export const RailButton = ({
  icon,
  label,
  title,
  ariaLabel,
  className,
  onClick,
  children,
}: RailButtonProps) => (
  <button
    type="button"
    data-rail-row=""
    className={classes(styles.row, className)}
    title={title}
    aria-label={ariaLabel}
    onClick={once(onClick)}
  >
    <span className={styles.lead}>{icon}</span>
    <span className={styles.name}>{label}</span>
    {children}
  </button>
);

interface RailCreateRowProps {
  label: string;
  shortcut: string;
  onClick: () => void;
}

/**
 * The shortcut appears twice, in the tooltip and at the row's end, where it borrows the style of a
 * session's age. It is text alone; the key itself isn't bound here.
 */
export const RailCreateRow = ({ label, shortcut, onClick }: RailCreateRowProps) => (
  <RailButton
    icon={<Plus size={14} />}
    label={label}
    title={`${label} (${shortcut})`}
    className={styles.create}
    onClick={onClick}
  >
    <span className={styles.age}>{shortcut}</span>
  </RailButton>
);

interface GroupHeaderProps extends RowProps {
  isCollapsed: boolean;
  /**
   * Colours the header through `styles.active`. It is independent of `isCollapsed`, so a folded
   * project can still be marked as the one in view.
   */
  isProjectActive: boolean;
  renaming: Renaming | null;
}

/** It carries no "data-rail-row": the highlight that follows the pointer leaves headers out. */
export const GroupHeader = memo(function GroupHeader({
  project,
  isCollapsed,
  isProjectActive,
  focused,
  renaming,
  actions,
}: GroupHeaderProps) {
  // The tmux session name is the label and also the key by which the project is folded, renamed
  // and closed. A double click on it sends two clicks to the header first, which fold and unfold
  // the project again, before the rename starts.
  const name = project.tmuxSession;
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: the rail hears the keys of all its rows.
    <div
      role="treeitem"
      className={classes(styles.row, styles.group, isProjectActive && styles.active)}
      aria-expanded={!isCollapsed}
      data-nav-row=""
      tabIndex={tabStop(focused)}
      onClick={() => actions.toggleCollapse(name)}
    >
      <span className={styles.lead}>
        <ChevronRight size={12} className={classes(styles.chevron, !isCollapsed && styles.open)} />
      </span>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the keyboard has F2 for it. */}
      <span
        className={styles.name}
        title="Double-click to rename"
        onDoubleClick={() => actions.startRename({ project: name }, name)}
      >
        {renaming ? <RenameInput {...renaming} size="project" /> : name}
      </span>
      <RemoveSlot label="Close project" of={name} onRemove={() => actions.requestClose({ project: name })} />
    </div>
  );
});
