/** Where a session is now. Windows' numbers are used again and projects renamed: what must last goes by its owner. */
import type { Project, ProjectWindow } from '../../shared/workspace.ts';

export interface Place {
  /** Its name. */
  project: string;
  /** Its number. */
  window: number;
}

/** A project, or one of its windows. */
export interface PlaceOrProject {
  project: string;
  window?: number;
}

/** What the box's list has at a place. */
export interface ListedWindow {
  project: Project;
  window: ProjectWindow;
}

export const placeOf = ({ project, window }: ListedWindow): Place => ({
  project: project.tmuxSession,
  window: window.index,
});

export const samePlace = (a: Place | null | undefined, b: Place | null | undefined): boolean =>
  a?.project === b?.project && a?.window === b?.window;

export function windowAt(projects: Project[], place: Place): ListedWindow | null {
  const project = projects.find(({ tmuxSession }) => tmuxSession === place.project);
  const window = project?.windows.find(({ index }) => index === place.window);
  return project && window ? { project, window } : null;
}

/** Pinned and recent windows are lists of these. */
export const windowPinId = ({ project, window }: Place): string => `${project}/${window}`;

/** Splits at the last slash, since a project's name may hold some itself. */
export function parsePinId(pinId: string): Place | null {
  const [, project, window] = /^(.+)\/(\d+)$/s.exec(pinId) ?? [];
  return project && window ? { project, window: Number(window) } : null;
}

export function resolvePin(projects: Project[], pinId: string): ListedWindow | null {
  const place = parsePinId(pinId);
  return place && windowAt(projects, place);
}

interface SessionOwner extends Place {
  cwd: string;
}

/** Every live frame asks for its window, so each project list is searched once and no more. */
const indexes = new WeakMap<Project[], Map<string, SessionOwner>>();

function indexOwners(projects: Project[]): Map<string, SessionOwner> {
  const owners = new Map<string, SessionOwner>();
  for (const project of projects) {
    for (const window of project.windows) {
      const { opencodeSessionId, paneCurrentPath } = window;
      if (opencodeSessionId && !owners.has(opencodeSessionId)) {
        const cwd = paneCurrentPath || project.defaultCwd;
        owners.set(opencodeSessionId, { ...placeOf({ project, window }), cwd });
      }
    }
  }
  return owners;
}

/** All chat sessions that a window shows, with their windows. The first window of a session counts. */
export function sessionOwners(projects: Project[]): ReadonlyMap<string, SessionOwner> {
  let owners = indexes.get(projects);
  if (!owners) {
    owners = indexOwners(projects);
    indexes.set(projects, owners);
  }
  return owners;
}

export const resolveSessionOwner = (projects: Project[], sessionId: string): SessionOwner | null =>
  sessionOwners(projects).get(sessionId) ?? null;
