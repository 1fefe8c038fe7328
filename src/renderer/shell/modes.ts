/** Which panels the shell keeps, and which of them the user sees. */
import type { Project } from '../../shared/workspace.ts';
import type { SessionMode } from '../foundation/preferences.ts';
import { type ListedWindow, windowAt } from '../rules/place.ts';

export function findActiveWindow(
  projects: Project[],
  activeProjectName: string | null,
  activeWindowByProject: Record<string, number>,
): ListedWindow | null {
  const window = activeWindowByProject[activeProjectName ?? ''];
  if (activeProjectName === null || window === undefined) return null;
  return windowAt(projects, { project: activeProjectName, window });
}

export const modeIdOf = (mode: SessionMode): string => mode.replace(/^tui:/, '');

/** The visited chats that still have a window, and those being opened. */
export function keepVisited(
  visited: readonly string[],
  projects: Project[],
  /** The session in front, and those with a first prompt to send. */
  wanted: readonly string[],
): readonly string[] {
  const live = new Set(projects.flatMap(({ windows }) => windows.map(window => window.opencodeSessionId)));
  const kept = visited.filter(sessionId => wanted.includes(sessionId) || live.has(sessionId));
  const opened = wanted.filter(sessionId => !kept.includes(sessionId));
  return opened.length === 0 && kept.length === visited.length ? visited : [...kept, ...opened];
}
