/** Which panels the shell keeps, and which of them the user sees. */
import type { LauncherRow, PtySpawn } from '../../shared/box-calls.ts';
import type { Project } from '../../shared/workspace.ts';
import type { SessionMode } from '../foundation/preferences.ts';
import { type ListedWindow, type Place, placeOf, windowAt } from '../rules/place.ts';
import { terminalMountKey } from '../rules/rail.ts';
import { listOf } from '../rules/values.ts';

export function findActiveWindow(
  projects: Project[],
  activeProjectName: string | null,
  activeWindowByProject: Record<string, number>,
): ListedWindow | null {
  const window = activeWindowByProject[activeProjectName ?? ''];
  if (activeProjectName === null || window === undefined) return null;
  return windowAt(projects, { project: activeProjectName, window });
}

/** A terminal that was shown once stays mounted, with its process on the box. */
export interface TerminalMount {
  place: Place;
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
  { project, window }: ListedWindow,
  mode: SessionMode,
): TerminalMounts {
  if (mode === 'chat') return mounts;
  const mount: TerminalMount = {
    place: placeOf({ project, window }),
    modeId: modeIdOf(mode),
    cwd: window.paneCurrentPath,
    tmuxTarget: window.opencodeSessionId ? undefined : `${project.tmuxSession}:${window.index}`,
  };
  const key = terminalMountKey(mount.place, mount.modeId);
  const held = mounts.get(key);
  if (held && held.cwd === mount.cwd && held.tmuxTarget === mount.tmuxTarget) return mounts;
  return new Map(mounts).set(key, mount);
}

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
