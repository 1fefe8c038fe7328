import type { Project } from '../../../shared/workspace.ts';
import type { Place } from '../../rules/place.ts';
import type { StoreFields } from './state.ts';

/** "Now" in milliseconds, as the page's clock tells it. */
export const pageNow = (state: Pick<StoreFields, 'videoRenderNow'>): number =>
  state.videoRenderNow ?? Date.now();

/** The window that stands for a project until the user picks one: the multiplexer's own, else the first. */
export const defaultWindow = (project: Project | undefined): number | undefined =>
  (project?.windows.find(window => window.active) ?? project?.windows[0])?.index;

/** The window that the user has before them. A new record each time: compare shallowly. */
export function activeSession(
  state: Pick<StoreFields, 'projects' | 'activeProjectName' | 'activeWindowByProject'>,
): Place | null {
  const project = state.projects.find(({ tmuxSession }) => tmuxSession === state.activeProjectName);
  const first = defaultWindow(project);
  if (!project || first === undefined) return null;
  const name = project.tmuxSession;
  return { project: name, window: state.activeWindowByProject[name] ?? first };
}

/** "idle" is where no socket has been opened yet, or none ever is, as in the demo. */
export const canReachBox = ({ connectionState: { state } }: Pick<StoreFields, 'connectionState'>): boolean =>
  state === 'connected' || state === 'idle';
