/** Which panels the shell keeps, and which of them the user sees. */
import type { LauncherRow, PtySpawn } from '../../shared/box-calls.ts';
import type { Project, ProjectWindow } from '../../shared/workspace.ts';
import type { SessionMode } from '../foundation/preferences.ts';
import { terminalMountKey } from '../rules/rail.ts';
import { listOf } from '../rules/values.ts';

export interface ActiveWindow {
  project: Project;
  window: ProjectWindow;
}

export function findActiveWindow(
  projects: Project[],
  activeProjectName: string | null,
  activeWindowByProject: Record<string, number>,
): ActiveWindow | null {
  const project = projects.find(({ tmuxSession }) => tmuxSession === activeProjectName);
  const index = project && activeWindowByProject[project.tmuxSession];
  const window = project?.windows.find(candidate => candidate.index === index);
  return project && window ? { project, window } : null;
}

/** A terminal that was shown once stays mounted, with its process on the box. */
export interface TerminalMount {
  tmuxSession: string;
  windowIndex: number;
  /** "terminal", or the id of the agent that runs in it. */
  modeId: string;
  cwd: string;
  tmuxTarget: string | undefined;
}

export type TerminalMounts = ReadonlyMap<string, TerminalMount>;

export const modeIdOf = (mode: SessionMode): string => mode.replace(/^tui:/, '');

/** Each flag as it is set in the settings; a box that can't keep them has their defaults alone. */
export const launcherSpawnPayload = ({ id, flags }: LauncherRow): PtySpawn['launcher'] => ({
  id,
  flags: Object.fromEntries(listOf(flags).map(flag => [flag.key, flag.value ?? flag.default])),
});

export function registerMountedTerminal(
  mounts: TerminalMounts,
  { project, window }: ActiveWindow,
  mode: SessionMode,
): TerminalMounts {
  if (mode === 'chat') return mounts;
  const mount: TerminalMount = {
    tmuxSession: project.tmuxSession,
    windowIndex: window.index,
    modeId: modeIdOf(mode),
    cwd: window.paneCurrentPath,
    tmuxTarget: window.opencodeSessionId ? undefined : `${project.tmuxSession}:${window.index}`,
  };
  const key = terminalMountKey(mount.tmuxSession, mount.windowIndex, mount.modeId);
  const held = mounts.get(key);
  if (held && held.cwd === mount.cwd && held.tmuxTarget === mount.tmuxTarget) return mounts;
  return new Map(mounts).set(key, mount);
}

/** The visited chats that still have a window, and the one being opened. */
export function keepVisited(
  visited: readonly string[],
  projects: Project[],
  activeSessionId: string | null,
): readonly string[] {
  const live = new Set(projects.flatMap(({ windows }) => windows.map(window => window.opencodeSessionId)));
  const kept = visited.filter(sessionId => sessionId === activeSessionId || live.has(sessionId));
  if (activeSessionId && !kept.includes(activeSessionId)) return [...kept, activeSessionId];
  return kept.length === visited.length ? visited : kept;
}
