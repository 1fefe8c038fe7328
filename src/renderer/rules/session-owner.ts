/** Which window shows a chat session. */
import type { Project } from '../../shared/workspace.ts';

interface SessionOwner {
  tmuxSession: string;
  windowIndex: number;
  cwd: string;
}

/** Every live frame asks for its window, so each project list is searched once and no more. */
const indexes = new WeakMap<Project[], Map<string, SessionOwner>>();

function indexOwners(projects: Project[]): Map<string, SessionOwner> {
  const owners = new Map<string, SessionOwner>();
  for (const { tmuxSession, defaultCwd, windows } of projects) {
    for (const { opencodeSessionId, index, paneCurrentPath } of windows) {
      if (opencodeSessionId && !owners.has(opencodeSessionId)) {
        owners.set(opencodeSessionId, {
          tmuxSession,
          windowIndex: index,
          cwd: paneCurrentPath || defaultCwd,
        });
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
