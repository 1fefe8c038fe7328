/** A session that the box has just made. */
import type { CreatedSession } from '../../shared/box-calls.ts';
import type { Project, ProjectWindow } from '../../shared/workspace.ts';
import { isUnanswered, messageOf } from '../rules/failures.ts';
import type { PlaceOrProject } from '../rules/place.ts';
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
