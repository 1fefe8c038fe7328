/** The sidebar's rows: in which order sessions stand, and in which state. */
import type {
  AttentionKind,
  Project,
  ProjectWindow,
  RailNode,
  WindowStatusRollup,
} from '../../shared/workspace.ts';
import type { ListedWindow } from './place.ts';

/** One session window, as the sidebar tells it. */
export interface WindowStatus {
  running: boolean;
  subagents: number;
  attention: boolean;
  attentionKind?: AttentionKind | null;
  lastMessageAt?: number | null;
  progressLabel?: string | null;
}

export const OPEN_SESSION_FAILED = "Couldn't open this session.";
export const OUTSIDE_LABEL = 'started outside Brelo';
export const OUTSIDE_TITLE = 'Driven from outside Brelo (a script or another tool)';

/** The node of a window that the box's tree lacks. */
export const windowNode = (window: ProjectWindow, project: string): RailNode => ({
  key: `window:${project}:${window.index}`,
  sessionId: window.opencodeSessionId,
  kind: 'window',
  windowIndex: window.index,
  title: window.name,
  job: null,
  outside: false,
  children: [],
});

/** Everything below a node, each before its own children. */
export const flattenDescendants = (node: RailNode): RailNode[] =>
  (node.children ?? []).flatMap(child => [child, ...flattenDescendants(child)]);

/** The box's own arrangement, when it sent one. */
export const projectTreeRoots = (project: Project): RailNode[] | null =>
  project.tree?.length ? project.tree : null;

export function windowsInRailOrder(project: Project): ProjectWindow[] {
  const roots = projectTreeRoots(project);
  if (!roots) return project.windows;
  const left = new Map(project.windows.map(window => [window.index, window]));
  const taken: ProjectWindow[] = [];
  for (const node of roots.flatMap(root => [root, ...flattenDescendants(root)])) {
    const window = node.kind === 'window' && left.get(node.windowIndex ?? -1);
    if (!window) continue;
    taken.push(window);
    left.delete(window.index);
  }
  return [...taken, ...left.values()];
}

/** Every session in the order in which the sidebar and the shortcuts step through them. */
export const flatSessions = (projects: Project[]): ListedWindow[] =>
  projects.flatMap(project => windowsInRailOrder(project).map(window => ({ project, window })));

/** A conversation that a provider's limit stopped shows so, unless it also waits for the user. */
export const shouldShowStoppedMarker = (stopped: boolean, attentionDot: boolean): boolean =>
  stopped && !attentionDot;

const waitingKind = (rollup: WindowStatusRollup): AttentionKind | null =>
  rollup.attention ?? rollup.attentionBelow ?? null;

/** A session without a window has only the box's word. */
export function virtualRowStatus(rollup: WindowStatusRollup | null | undefined): WindowStatus | null {
  if (!rollup) return null;
  const attentionKind = waitingKind(rollup);
  return {
    running: Boolean(rollup.running || rollup.busy),
    subagents: rollup.subagents ?? 0,
    attention: attentionKind !== null,
    attentionKind,
  };
}

const BLOCKING_KINDS: readonly unknown[] = ['question', 'permission', 'blocked'];

/** Whether the kind keeps the agent waiting for the user. */
export const isBlockingKind = (kind: unknown): boolean => BLOCKING_KINDS.includes(kind);

/** A window's own status, joined with what the box says of the session and the work beneath it. */
export function windowRowStatus(
  own: WindowStatus | null | undefined,
  rollup: WindowStatusRollup | null | undefined,
): WindowStatus | null {
  if (!rollup) return own ?? null;
  const running = Boolean(own?.running || rollup.busy);
  // What the window itself waits for goes before what waits beneath it.
  const waiting = own?.attention && isBlockingKind(own.attentionKind) ? null : waitingKind(rollup);
  if (!own && !running && !rollup.subagents && !waiting) return null;
  const ownLabel = own?.running || own?.progressLabel?.trim();
  return {
    ...(own ?? { attention: false }),
    running,
    subagents: rollup.subagents ?? 0,
    progressLabel: !ownLabel && rollup.busy ? 'background work' : own?.progressLabel,
    ...(waiting && { attention: true, attentionKind: waiting }),
  };
}
