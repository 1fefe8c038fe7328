/** The left column: the projects with their sessions, and the ways to what lies beside them. */

import { Pause, Search } from 'lucide-react';
import { type Ref, useImperativeHandle, useMemo, useRef } from 'react';
import type { CtoState } from '../../../shared/box-services.ts';
import { IconButton } from '../../foundation/kit/buttons.tsx';
import { classes } from '../../foundation/kit/classes.ts';
import { ErrorBoundary } from '../../foundation/kit/error-boundary.tsx';
import { Pill, StatusDot } from '../../foundation/kit/labels.tsx';
import { PANE } from '../../foundation/kit/panes.ts';
import { Spin } from '../../foundation/kit/progress.tsx';
import { SidebarToggleButton } from '../../foundation/kit/sidebar-toggle.tsx';
import { IS_WINDOWS, MOD_KEY } from '../../foundation/platform.ts';
import { useStore } from '../../foundation/store/store.ts';
import { countOf } from '../../rules/format.ts';
import { unarmedStoppedCount } from '../../seats/stopped.ts';
import { SessionPalettes, type SessionPalettesHandle } from '../palettes/command-palette.tsx';
import { CloseDialogs, useClosing } from './close-session.tsx';
import { CtoEntry, RoutinesEntry } from './entries.tsx';
import { showFailure } from './notices.ts';
import { activateWindow, useOpenVirtual } from './open-session.ts';
import { RailTree } from './rail-tree.tsx';
import { useRename } from './rename.ts';
import type { RailActions } from './rows.tsx';
import styles from './sidebar.module.css';
import { useRail } from './use-rail.ts';

/** What the window's shortcuts ask of the sidebar. */
export interface SidebarHandle {
  openNewProject(): void;
  /**
   * Means the project of the row the keyboard rests on, as long as the document's focus is in the
   * column, and the store's active project otherwise. With neither, nothing happens.
   */
  openNewSessionInActive(): void;
  /**
   * Goes through the palettes' handle. That is null while `gated` keeps them from being drawn, so
   * the shortcut does nothing then.
   */
  openPalette(): void;
}

export interface SidebarProps {
  ref?: Ref<SidebarHandle>;
  /**
   * The column stays mounted when hidden and is made inert instead, so the folded projects and the
   * row the keyboard rested on are still there when it comes back.
   */
  hidden: boolean;
  onOpenSettings: () => void;
  onNewProject: () => void;
  /**
   * Takes the project's `tmuxSession`, the name that also keys the folded projects.
   */
  onNewSessionInProject: (project: string) => void;
  onOpenResumeModal: () => void;
  onOpenCto: () => void;
  /** The user goes elsewhere by a palette: whatever lies over the window closes. False when something has to stay. */
  onLeave: () => boolean;
  /** The upgrade gate stands before the whole window, and no palette above it. */
  gated: boolean;
  ctoState: CtoState | null;
  ctoOpen?: boolean;
  onOpenRoutines: () => void;
  /**
   * Spread into `RoutinesEntry` as props, so a renamed field has to be renamed there too.
   */
  routinesBadge: { needsYou: number; unread: number };
  routinesOpen: boolean;
}

/**
 * Stands outside the component so that it is the same function at each drawing and `actions`
 * needn't depend on it. A rejected promise ends in a notice and not as an unhandled rejection.
 */
const togglePin = (pinId: string) => void useStore.getState().togglePin(pinId).catch(showFailure);

/**
 * Holds the rail's state once and hands it down: `RailTree` draws from it, `actions` changes it,
 * and the window's shortcuts come in through `ref`. The palettes and the close dialogs are
 * siblings of the `aside`, not children. Inside it they would become inert with the hidden column,
 * though a shortcut can still call for them.
 */
export function Sidebar({
  ref,
  hidden,
  onOpenSettings,
  onNewProject,
  onNewSessionInProject,
  onOpenResumeModal,
  onOpenCto,
  onLeave,
  gated,
  ctoState,
  ctoOpen = false,
  onOpenRoutines,
  routinesBadge,
  routinesOpen,
}: SidebarProps) {
  const rail = useRail();
  const palettes = useRef<SessionPalettesHandle>(null);
  // Lets the shortcut for a new session ask whether the document's focus is in the column.
  const aside = useRef<HTMLElement>(null);
  // `requestClose` goes to the rows through `actions`, while `closing` and its setter go to
  // `CloseDialogs`, so a row can ask for a close without drawing a dialog itself.
  const { closing, setClosing, requestClose } = useClosing();
  const { startRename, renamingOf, isRenaming } = useRename();
  const { opening, openVirtual } = useOpenVirtual();

  // Taken out of `rail` because `useRail` returns a new object at each drawing. With `rail` itself
  // as a dependency, the memo below would never hold.
  const { setProjectCollapsed, focusedRow } = rail;
  // Keeps its identity while the four functions it depends on keep theirs. `activateWindow` and
  // `togglePin` belong to modules and can't change, so they aren't listed.
  const actions = useMemo<RailActions>(
    () => ({
      activateWindow,
      openVirtual,
      requestClose,
      startRename,
      togglePin,
      // Gives a function and not a value: the flip is worked out from the set as it is when the
      // update runs, so two quick toggles cancel out instead of both folding.
      toggleCollapse: project => setProjectCollapsed(project, isFolded => !isFolded),
    }),
    [openVirtual, requestClose, startRename, setProjectCollapsed],
  );

  // Has no dependency list on purpose of currency: the handle is made anew after each drawing and
  // so sees the present `focusedRow` and callbacks. An empty list would tie the shortcuts to the
  // first drawing.
  useImperativeHandle(ref, () => ({
    openNewProject: onNewProject,
    openNewSessionInActive() {
      // The row that the arrow keys have reached counts only while they are there.
      const isAtRow = aside.current?.contains(document.activeElement) ?? false;
      // A header or a window row gives its own project, a node row falls through to the active
      // one. With "shop" active and the focus on a window of "app", the session starts in "app";
      // once the focus is in a terminal beside the column, it starts in "shop".
      const project =
        isAtRow && focusedRow && !focusedRow.node
          ? focusedRow.project.tmuxSession
          : useStore.getState().activeProjectName;
      // Null when no row counts and no project is active.
      if (project === null) return;
      onNewSessionInProject(project);
      // Unfolds the project so that the new row won't be out of sight. If it wasn't folded, the
      // set stays the same and nothing is drawn or saved for it.
      setProjectCollapsed(project, () => false);
    },
    openPalette: () => palettes.current?.open(''),
  }));

  return (
    <>
      <aside
        ref={aside}
        className={classes(styles.sidebar, hidden && styles.hidden)}
        inert={hidden}
        data-gives-room={hidden ? undefined : ''}
        {...PANE}
      >
        {!IS_WINDOWS && <div className={styles.drag} />}
        <header className={styles.header}>
          <div className={styles.title}>
            <h2>Workspace</h2>
            <SyncNote />
          </div>
          <StoppedPill onClick={onOpenResumeModal} />
          <SidebarToggleButton hidden={hidden} />
          <IconButton
            label="Search sessions"
            title={`Search sessions (${MOD_KEY}K)`}
            icon={<Search />}
            onClick={() => palettes.current?.open()}
          />
        </header>

        <ErrorBoundary store={useStore} data={[ctoState]}>
          <RailTree
            rail={rail}
            actions={actions}
            renamingOf={renamingOf}
            isRenaming={isRenaming}
            opening={opening}
            onNewProject={onNewProject}
            onNewSessionInProject={onNewSessionInProject}
          >
            <CtoEntry state={ctoState} isOpen={ctoOpen} onOpen={onOpenCto} />
            <RoutinesEntry {...routinesBadge} isOpen={routinesOpen} onOpen={onOpenRoutines} />
          </RailTree>
        </ErrorBoundary>

        <SettingsButton onClick={onOpenSettings} />
      </aside>
      {!gated && <SessionPalettes ref={palettes} onLeave={onLeave} onActivate={activateWindow} />}
      <CloseDialogs closing={closing} setClosing={setClosing} />
    </>
  );
}

/**
 * Reads the store by itself, so the start and end of a sync redraw this note and not the whole
 * column.
 */
function SyncNote() {
  const isSyncing = useStore(state => state.backgroundSyncing);
  return (
    isSyncing && (
      <span className={styles.syncing} title="Syncing session state…">
        <Spin size={12} />
        <span>Syncing…</span>
      </span>
    )
  );
}

/** Conversations that a provider's limit stopped and that nothing will resume by itself. */
function StoppedPill({ onClick }: { onClick: () => void }) {
  // The selector gives a number, so a new `usageStopped` with the same count doesn't redraw the
  // pill.
  const count = useStore(state => unarmedStoppedCount(state.usageStopped));
  if (count === 0) return null;
  const title = `${countOf(count, 'conversation')} stopped by a provider limit`;
  return (
    <button type="button" className={styles.stopped} title={title} onClick={onClick}>
      <Pill tone="warn" icon={<Pause fill="currentColor" strokeWidth={0} />}>
        {count}
      </Pill>
    </button>
  );
}

function SettingsButton({ onClick }: { onClick: () => void }) {
  // Selects a yes or no instead of the prompt itself: one prompt replacing another leaves the
  // button alone.
  const isUpdateReady = useStore(state => state.updatePrompt !== null);
  return (
    <footer className={styles.footer}>
      <button type="button" onClick={onClick}>
        Settings…
        {isUpdateReady && (
          <span
            role="img"
            aria-label="Update available"
            title="An update is ready to install — see Settings → General → About"
          >
            <StatusDot tone="accent" />
          </span>
        )}
      </button>
    </footer>
  );
}
