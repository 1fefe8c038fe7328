/**
 * What has become of the windows between two of the box's lists. Nothing in a list names a window for good: a chat's
 * is known by its session, and one whose session was replaced by its number in its project and its own name. A terminal
 * has only the number, since its name tells what runs in it.
 */
import type { Project } from '../../shared/workspace.ts';
import { isEqual } from './keep-same.ts';
import { type ListedWindow, type Place, placeOf, samePlace, sessionOwners, windowAt } from './place.ts';

export interface WindowChange {
  from: Place;
  /** Null when the window has ended. */
  to: Place | null;
  /** The chat session that it showed, and the one that it shows by now. */
  session: string | null;
  successor: string | null;
}

const sessionsOf = ({ windows }: Project) => windows.flatMap(window => window.opencodeSessionId ?? []);

/** It has taken over a session or, where there is none, the same folder with the same windows. */
function isHeir(project: Project, candidate: Project): boolean {
  const sessions = sessionsOf(project);
  if (sessions.length > 0) return sessionsOf(candidate).some(session => sessions.includes(session));
  const looks = ({ defaultCwd, windows }: Project) => [defaultCwd, windows.map(({ index }) => index)];
  return isEqual(looks(project), looks(candidate));
}

/** The new names of projects, by the old ones. */
export function renamedProjects(before: Project[], after: Project[]): ReadonlyMap<string, string> {
  const lacks = (list: Project[], name: string) => !list.some(({ tmuxSession }) => tmuxSession === name);
  const fresh = after.filter(({ tmuxSession }) => lacks(before, tmuxSession));
  return new Map(
    before.flatMap((project): [string, string][] => {
      const heir = lacks(after, project.tmuxSession) && fresh.find(candidate => isHeir(project, candidate));
      return heir ? [[project.tmuxSession, heir.tmuxSession]] : [];
    }),
  );
}

/** Only those that have moved, ended, or got another session. `seen` names the sessions of all earlier lists. */
export function windowChanges(
  before: Project[],
  after: Project[],
  seen: ReadonlySet<string> = new Set(),
): WindowChange[] {
  const listedAsBefore = new Set(after);
  const touched = before.filter(project => !listedAsBefore.has(project));
  if (touched.length === 0) return [];
  const [known, listed] = [sessionOwners(before), sessionOwners(after)];
  const names = renamedProjects(before, after);
  /** A session that had a window of its own before has come from there, and taken over the number alone. */
  const under = ({ project, window }: ListedWindow) => {
    const name = project.tmuxSession;
    const there = windowAt(after, { project: names.get(name) ?? name, window: window.index });
    const session = there?.window.opencodeSessionId ?? '';
    const isSame = !window.opencodeSessionId || there?.window.name === window.name;
    return there && isSame && !known.has(session) && !seen.has(session) ? there : null;
  };
  return touched.flatMap(project =>
    project.windows.flatMap(window => {
      const { opencodeSessionId: session } = window;
      const from = placeOf({ project, window });
      // Of several windows with one session the first counts.
      if (session && !samePlace(known.get(session), from)) return [];
      const owner = session ? listed.get(session) : undefined;
      const now = owner ? windowAt(after, owner) : under({ project, window });
      const [to, successor] = [now && placeOf(now), now?.window.opencodeSessionId ?? null];
      return samePlace(from, to) && session === successor ? [] : [{ from, to, session, successor }];
    }),
  );
}

/** A chat comes and goes without a change for others. After anything else, a number may stand for another window. */
export const keepsNumbers = (changes: readonly WindowChange[], project: string): boolean =>
  changes.every(
    ({ from, to, session, successor }) =>
      from.project !== project ||
      (session !== null && (to === null || (successor !== null && samePlace(from, to)))),
  );
