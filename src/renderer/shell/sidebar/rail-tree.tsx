/** The scrolling tree of projects and sessions. */
import {
  type CSSProperties,
  Fragment,
  type ReactNode,
  type RefObject,
  useEffect,
  useMemo,
  useRef,
} from 'react';
import { useShallow } from 'zustand/react/shallow';
import type { Project, ProjectWindow, RailNode } from '../../../shared/workspace.ts';
import { MOD_KEY } from '../../foundation/platform.ts';
import type { SessionDraft } from '../../foundation/store/state.ts';
import { useStore } from '../../foundation/store/store.ts';
import { type PlaceOrProject, placeOf, windowPinId } from '../../rules/place.ts';
import { nodeNavKey } from './rail-groups.ts';
import {
  DraftRow,
  GroupHeader,
  JobChildRow,
  type RailActions,
  RailCreateRow,
  VirtualRow,
  WindowRow,
} from './rows.tsx';
import type { Renaming } from './session-row.tsx';
import styles from './sidebar.module.css';
import type { Rail } from './use-rail.ts';
import { useRailGlide } from './use-rail-glide.tsx';
import { useRailKeys } from './use-rail-keys.ts';

interface RailTreeProps {
  rail: Rail;
  actions: RailActions;
  /** What the row needs whose name is open; null for all others. */
  renamingOf: (place: PlaceOrProject) => Renaming | null;
  isRenaming: boolean;
  /** Navigation keys of the sessions that are being given a window. */
  opening: ReadonlySet<string>;
  onNewProject: () => void;
  onNewSessionInProject: (project: string) => void;
  /** The entries above the projects. */
  children: ReactNode;
}

export function RailTree({
  rail,
  actions,
  renamingOf,
  isRenaming,
  opening,
  onNewProject,
  onNewSessionInProject,
  children,
}: RailTreeProps) {
  const { projects, pinnedRows, pinnedIds, groups, collapsed, focusedKey } = rail;
  const { containerProps, glide } = useRailGlide();
  const tree = useRef<HTMLDivElement>(null);
  const { focusProps, keyProps } = useRailKeys({ container: tree, rail, actions, isRenaming });
  const loaded = useStore(state => state.loaded);
  const activeProjectName = useStore(state => state.activeProjectName);
  const activePinId = useActivePinId();
  const stopped = useStoppedConversations();
  useActiveRowInView(tree, activePinId);

  const windowRow = (project: Project, window: ProjectWindow, navKey: string) => {
    const place = placeOf({ project, window });
    const pinId = windowPinId(place);
    return (
      <WindowRow
        key={navKey}
        project={project}
        window={window}
        isActive={pinId === activePinId}
        pinned={pinnedIds.has(pinId)}
        focused={navKey === focusedKey}
        halted={stopped.has(window.opencodeSessionId)}
        renaming={renamingOf(place)}
        actions={actions}
      />
    );
  };

  const nodeRow = (project: Project, node: RailNode, child: boolean, lastChild = false) => {
    const navKey = nodeNavKey(project, node, child);
    if (navKey === null) return null;
    const focused = navKey === focusedKey;
    if (node.kind === 'virtual') {
      return (
        <VirtualRow
          key={navKey}
          project={project}
          node={node}
          child={child}
          lastChild={lastChild}
          halted={stopped.has(node.sessionId)}
          opening={opening.has(navKey)}
          focused={focused}
          actions={actions}
        />
      );
    }
    const window = project.windows.find(({ index }) => index === node.windowIndex)!;
    if (!child) return windowRow(project, window, navKey);
    return (
      <JobChildRow
        key={navKey}
        project={project}
        window={window}
        isActive={windowPinId(placeOf({ project, window })) === activePinId}
        focused={focused}
        lastChild={lastChild}
        actions={actions}
      />
    );
  };

  return (
    <div className={styles.rail} data-density="comfortable" {...containerProps} {...keyProps}>
      {glide}
      {children}
      <RailCreateRow label="New workspace" shortcut={`${MOD_KEY}N`} onClick={onNewProject} />
      <div ref={tree} role="tree" aria-label="Sessions" className={styles.tree} tabIndex={-1} {...focusProps}>
        <Drafts project={null} />
        {loaded && projects.length === 0 && (
          <p className={styles.empty}>No projects yet. Click + or press {MOD_KEY}N.</p>
        )}

        {pinnedRows.length > 0 && <div className={styles.heading}>Pinned</div>}
        {pinnedRows.map(({ project, window, pinId }) => windowRow(project, window, `pin:${pinId}`))}

        {projects.map(project => {
          const name = project.tmuxSession;
          const isCollapsed = collapsed.has(name);
          const own = (!isCollapsed && groups.get(name)) || [];
          const rows = own.reduce(
            (sum, { root, kids }) => sum + (root ? 1 : 0) + kids.length,
            isCollapsed ? 0 : 1,
          );
          return (
            <div key={name} className={styles.project} style={{ '--rows': rows } as CSSProperties}>
              <GroupHeader
                project={project}
                isCollapsed={isCollapsed}
                isProjectActive={name === activeProjectName}
                focused={focusedKey === `group:${name}`}
                renaming={renamingOf({ project: name })}
                actions={actions}
              />
              {own.map(({ key, root, kids }) => (
                <Fragment key={key}>
                  {root && nodeRow(project, root, false)}
                  {kids.map((kid, index) => nodeRow(project, kid, true, index === kids.length - 1))}
                </Fragment>
              ))}
              {!isCollapsed && (
                <Drafts project={name}>
                  {/* biome-ignore lint/a11y/useFocusableInteractive: its button takes the focus. */}
                  <div role="treeitem">
                    <RailCreateRow
                      label="New session"
                      shortcut={`${MOD_KEY}T`}
                      onClick={() => onNewSessionInProject(name)}
                    />
                  </div>
                </Drafts>
              )}
            </div>
          );
        })}
      </div>{' '}
    </div>
  );
}

/** Wherever the user goes, by a shortcut or a palette too, its row shows. Nothing else moves the rail. */
function useActiveRowInView(tree: RefObject<HTMLElement | null>, activePinId: string | null): void {
  const navSeq = useStore(state => state.navSeq);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each of these selects another row, or the same anew.
  useEffect(() => {
    // Not at once: the session's panel has yet to change, and would be laid out twice.
    const timer = setTimeout(() =>
      tree.current?.querySelector('[aria-selected="true"]')?.scrollIntoView?.({ block: 'nearest' }),
    );
    return () => clearTimeout(timer);
  }, [activePinId, navSeq]);
}

/** In whose group a draft stands. What is written in it must not vanish with its project. */
const projectOf = ({ mode }: SessionDraft, projects: Project[]): string | null =>
  mode !== 'new-project' && projects.some(({ tmuxSession }) => tmuxSession === mode.project)
    ? mode.project
    : null;

interface DraftsProps {
  /** Null for those that start a project of their own, or whose project is gone. */
  project: string | null;
  /** Stands here while there is no draft. */
  children?: ReactNode;
}

function Drafts({ project, children }: DraftsProps) {
  const activeDraftId = useStore(state => (state.overlay ? null : state.activeDraftId));
  const drafts = useStore(
    useShallow(state => state.drafts.filter(draft => projectOf(draft, state.projects) === project)),
  );
  if (drafts.length === 0) return children;
  return drafts.map(draft => <DraftRow key={draft.id} draft={draft} isActive={draft.id === activeDraftId} />);
}

/**
 * The selected row's. While a new session is being written, the CTO or the routines lie over the chat, or the chat in
 * front isn't listed, there is none.
 */
const useActivePinId = (): string | null =>
  useStore(({ activeDraftId, overlay, activeProjectName, activeWindowByProject, missingFront }) => {
    const window = activeWindowByProject[activeProjectName ?? ''];
    return activeDraftId || overlay || missingFront || activeProjectName === null || window === undefined
      ? null
      : windowPinId({ project: activeProjectName, window });
  });

function useStoppedConversations(): ReadonlySet<unknown> {
  const records = useStore(state => state.usageStopped);
  return useMemo(() => new Set(records.map(({ conversation }) => conversation)), [records]);
}
