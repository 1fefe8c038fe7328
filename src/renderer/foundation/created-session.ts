/** A session that the box has just made. */
import type { CreatedSession } from '../../shared/box-calls.ts';
import type { Project, ProjectWindow } from '../../shared/workspace.ts';
import { isUnanswered, messageOf } from '../rules/failures.ts';
import { type PlaceOrProject, sessionOwners } from '../rules/place.ts';
import { useStore } from './store/store.ts';

export interface Created extends PlaceOrProject {
  sessionId: string | null;
}

/** Takes over what the box answers to a creation. Only a new window's project has a name already. */
export function takeCreated(reply: CreatedSession | Project[], knownName?: string): Created {
  // Older boxes answer with their projects alone, and name nothing.
  const created: Partial<CreatedSession> = Array.isArray(reply) ? { projects: reply } : reply;
  const { name, sessionId, windowIndex, projects } = created;
  if (projects) useStore.getState().applyProjects(projects);
  const project = knownName ?? name;
  if (!project) throw new Error("The box didn't report the new session's name.");
  const listed = findWindow({ project, window: windowIndex });
  return {
    project,
    window: listed?.index ?? windowIndex,
    sessionId: sessionId ?? listed?.opencodeSessionId ?? null,
  };
}

export interface Wanted {
  /** Unknown for a session with a project of its own. */
  project?: string;
  windowName: string;
  cwd: string;
}

/** Those that a creation has led to. */
const taken = new Set<string | null>();

/**
 * Has the box make a session. When its answer is lost, the session is looked for by what was asked: whoever pressed again
 * would get a second one.
 */
export async function createSession(
  { project, windowName, cwd }: Wanted,
  create: () => Promise<CreatedSession | Project[]>,
): Promise<Created> {
  const known = new Set(sessionOwners(useStore.getState().projects).keys());
  const look = async (error: unknown): Promise<Created> => {
    await useStore
      .getState()
      .refresh()
      .catch(() => {});
    const made = useStore.getState().projects.flatMap(({ tmuxSession, windows }) =>
      windows.flatMap(({ index, name, paneCurrentPath, opencodeSessionId: sessionId }) => {
        const isNew = sessionId !== null && !known.has(sessionId) && !taken.has(sessionId);
        const isAsked = name === windowName && paneCurrentPath.endsWith(cwd.replace(/^~/, ''));
        const isThere = project === undefined || project === tmuxSession;
        return isNew && isAsked && isThere ? { project: tmuxSession, window: index, sessionId } : [];
      }),
    );
    if (made.length !== 1) throw error;
    return made[0]!;
  };
  const created = await create().then(
    reply => takeCreated(reply, project),
    error => {
      if (isUnanswered(error)) return look(error);
      throw error;
    },
  );
  taken.add(created.sessionId);
  return created;
}

function findWindow({ project, window }: PlaceOrProject): ProjectWindow | undefined {
  const { projects } = useStore.getState();
  const windows = projects.find(({ tmuxSession }) => tmuxSession === project)?.windows ?? [];
  if (window !== undefined) return windows.find(({ index }) => index === window);
  return windows.find(({ active }) => active) ?? windows[0];
}

/** Whoever starts it again after a broken line may find it there twice. */
export const creationFailureText = (error: unknown): string =>
  isUnanswered(error)
    ? "The box didn't answer, and may have done it all the same. Look in the sidebar before you try again."
    : messageOf(error) || 'Something went wrong on the box.';
