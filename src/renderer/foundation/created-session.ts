/** A session that the box has just made, and how the window gets there. */
import type { CreatedSession } from '../../shared/box-calls.ts';
import type { Project, ProjectWindow } from '../../shared/workspace.ts';
import { isUnanswered, messageOf } from '../rules/failures.ts';
import { useStore } from './store/store.ts';

export interface CreatedPlace {
  projectName: string;
  windowIndex?: number;
}

export interface Created extends CreatedPlace {
  sessionId: string | null;
}

/** Takes over what the box answers to a creation. Only a new window's project has a name already. */
export function takeCreated(reply: CreatedSession | Project[], knownName?: string): Created {
  // Older boxes answer with their projects alone, and name nothing.
  const created: Partial<CreatedSession> = Array.isArray(reply) ? { projects: reply } : reply;
  const { name, sessionId, windowIndex, projects } = created;
  if (projects) useStore.getState().applyProjects(projects);
  const projectName = knownName ?? name;
  if (!projectName) throw new Error("The box didn't report the new session's name.");
  const window = findWindow({ projectName, windowIndex });
  return {
    projectName,
    windowIndex: window?.index ?? windowIndex,
    sessionId: sessionId ?? window?.opencodeSessionId ?? null,
  };
}

function findWindow({ projectName, windowIndex }: CreatedPlace): ProjectWindow | undefined {
  const { projects } = useStore.getState();
  const windows = projects.find(({ tmuxSession }) => tmuxSession === projectName)?.windows ?? [];
  if (windowIndex !== undefined) return windows.find(({ index }) => index === windowIndex);
  return windows.find(({ active }) => active) ?? windows[0];
}

/** Shows the window here at once; a box that misses it loses nothing. */
export function landIn({ projectName, windowIndex }: CreatedPlace): void {
  const { activateWindow, setActive } = useStore.getState();
  if (windowIndex === undefined) setActive(projectName);
  else activateWindow(projectName, windowIndex).catch(() => {});
}

/** Whoever starts it again after a broken line may find it there twice. */
export const creationFailureText = (error: unknown): string =>
  isUnanswered(error)
    ? "The box didn't answer, and may have done it all the same. Look in the sidebar before you try again."
    : messageOf(error) || 'Something went wrong on the box.';
