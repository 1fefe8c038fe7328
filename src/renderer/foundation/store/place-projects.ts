/** What is in front once the box has sent another list of projects. */
import type { Project } from '../../../shared/workspace.ts';
import { keepSame, keepSameByKey } from '../../rules/keep-same.ts';
import {
  type ListedWindow,
  type Place,
  placeOf,
  resolveSessionOwner,
  samePlace,
  sessionOwners,
  windowAt,
} from '../../rules/place.ts';
import { keepsNumbers, type WindowChange } from '../../rules/window-changes.ts';
import { readSavedActiveSession } from '../preferences.ts';
import { followWindows } from './follow-windows.ts';
import { defaultWindow } from './selectors.ts';
import type { StoreFields } from './state.ts';
import { followSessions } from './status-rules.ts';

const hasWindow = (project: Project | undefined, index: number | undefined): index is number =>
  project?.windows.some(window => window.index === index) ?? false;

/** What the user sees, or would without what lies over it. */
function frontOf(
  state: Pick<StoreFields, 'projects' | 'activeProjectName' | 'activeWindowByProject' | 'missingFront'>,
): ListedWindow | null {
  const { activeProjectName: project, activeWindowByProject, projects, missingFront } = state;
  const window = activeWindowByProject[project ?? ''];
  return (
    missingFront ??
    (project === null || window === undefined ? null : windowAt(projects, { project, window }))
  );
}

/** Where a terminal is when numbers may have changed: whoever types must not be led into another program. */
function placeOfNamesake({ project, window }: ListedWindow, next: Project[]): Place | null {
  const { tmuxSession: name } = project;
  const windows = next.find(({ tmuxSession }) => tmuxSession === name)?.windows ?? [];
  const alike = windows.filter(each => !each.opencodeSessionId && each.name === window.name);
  return alike.length === 1 ? { project: name, window: alike[0]!.index } : null;
}

/** A chat is where its session is, and goes on with the fresh one that takes over its window, as after a clear. */
function placeOfFront(
  { missingFront }: StoreFields,
  front: ListedWindow,
  changes: readonly WindowChange[],
  next: Project[],
): Place | null {
  const sessionId = front.window.opencodeSessionId;
  const owner = sessionId && resolveSessionOwner(next, sessionId);
  if (owner) return { project: owner.project, window: owner.window };
  const change = missingFront ? undefined : changes.find(({ from }) => samePlace(from, placeOf(front)));
  if (sessionId) return change?.successor ? change.to : null;
  if (change?.to) return change.to;
  const place = placeOf(front);
  const there = windowAt(next, place)?.window;
  // Its session may have been missing from the last list.
  if (there?.name === front.window.name) return place;
  if (!keepsNumbers(changes, place.project)) return placeOfNamesake(front, next);
  // A terminal is known by its number alone, which a chat may have taken.
  return there && !there.opencodeSessionId ? place : null;
}

/**
 * The new list with the project and the windows that are shown in it, and what is known of its sessions. `isFirst`: the
 * held list is the last run's, so that nobody has been at work in a chat that this one lacks.
 */
export function placeProjects(held: StoreFields, next: Project[], isFirst: boolean): Partial<StoreFields> {
  const projects = keepSameByKey(held.projects, next, project => project.tmuxSession);
  const byName = new Map(projects.map(project => [project.tmuxSession, project]));
  const moved = followWindows(held, projects);
  const state = { ...held, ...moved };

  const front = frontOf(held);
  const place = front && placeOfFront(held, front, moved.windowChanges ?? [], projects);

  let active = place?.project ?? state.activeProjectName;
  let shown = place?.window;
  if (active === null || !byName.has(active)) {
    const saved = readSavedActiveSession();
    const canRestore = saved !== null && hasWindow(byName.get(saved.project), saved.window);
    active = canRestore ? saved.project : (projects[0]?.tmuxSession ?? null);
    shown = canRestore ? saved.window : undefined;
  }

  const windows = projects.map(project => {
    const name = project.tmuxSession;
    const wanted = (name === active ? shown : undefined) ?? state.activeWindowByProject[name];
    return [name, hasWindow(project, wanted) ? wanted : (defaultWindow(project) ?? 0)];
  });

  const fresh = [...sessionOwners(projects).keys()].filter(id => !state.knownSessions.has(id));
  return {
    ...moved,
    projects,
    knownSessions: fresh.length > 0 ? new Set([...state.knownSessions, ...fresh]) : state.knownSessions,
    activeProjectName: active,
    activeWindowByProject: keepSame(state.activeWindowByProject, Object.fromEntries(windows)),
    missingFront: place || isFirst ? null : front,
    status: followSessions(state, projects),
  };
}
