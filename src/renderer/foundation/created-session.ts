/** A session that the box has just made. */

import type { CreatedSession } from '../../shared/box-calls.ts';
import type { Project, ProjectWindow } from '../../shared/workspace.ts';
import { isUnanswered, messageOf } from '../rules/failures.ts';
import { type PlaceOrProject, resolveSessionOwner, sessionOwners } from '../rules/place.ts';
import { boxApi } from './api.ts';
import { ofBox } from './box-left.ts';
import { useStore } from './store/store.ts';

export interface Created extends PlaceOrProject {
  sessionId: string | null;
}

/** The box's own list may follow an answer late. One that has the session already may be newer than the answer's. */
export function takeProjects(projects: Project[], sessionId: string | undefined): void {
  const held = useStore.getState();
  if (!sessionId || !resolveSessionOwner(held.projects, sessionId)) held.applyProjects(projects);
}

/** Takes over what the box answers to a creation. Only a new window's project has a name already. */
export function takeCreated(reply: CreatedSession | Project[], knownName?: string): Created {
  // Older boxes answer with their projects alone, and name nothing.
  const created: Partial<CreatedSession> = Array.isArray(reply) ? { projects: reply } : reply;
  const { name, sessionId, windowIndex, projects } = created;
  if (projects) takeProjects(projects, sessionId);
  const owner = sessionId && resolveSessionOwner(useStore.getState().projects, sessionId);
  if (owner) return { project: owner.project, window: owner.window, sessionId };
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
const taken = ofBox(new Set<string | null>());

/** Creations that the box has yet to answer. */
const awaited = ofBox(new Set<Promise<unknown>>());

/** Whoever else has made it for a prompt has sent that by now. */
const isUntouched = (sessionId: string): Promise<boolean> =>
  boxApi()
    .opencodeMessages(sessionId, { limit: 1 })
    .then(
      messages => messages.length === 0,
      () => false,
    );

/** The sessions that the box has made of this wish since `known`, and that nobody uses. */
async function findMade({ project, windowName, cwd }: Wanted, known: ReadonlyMap<string, unknown>) {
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
  const untouched = await Promise.all(made.map(({ sessionId }) => isUntouched(sessionId)));
  return made.filter((_, at) => untouched[at]);
}

/**
 * Has the box make a session. When its answer is lost, the session is looked for by what was asked: whoever pressed again
 * would get a second one.
 */
export async function createSession(
  wanted: Wanted,
  create: () => Promise<CreatedSession | Project[]>,
): Promise<Created> {
  const known = sessionOwners(useStore.getState().projects);
  const take = (created: Created) => {
    taken.add(created.sessionId);
    return created;
  };
  const answer = create().then(reply => take(takeCreated(reply, wanted.project)));
  awaited.add(answer);
  try {
    return await answer;
  } catch (error) {
    if (!isUnanswered(error)) throw error;
    awaited.delete(answer);
    // Two prompts that begin with the same word ask for the same, and one's session may be all that there is.
    await Promise.allSettled(awaited);
    const [made, ...others] = await findMade(wanted, known);
    // Another that looked at the same time may have it.
    if (!made || others.length > 0 || taken.has(made.sessionId)) throw error;
    return take(made);
  } finally {
    awaited.delete(answer);
  }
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
