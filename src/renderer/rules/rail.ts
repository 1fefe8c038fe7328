/** The sidebar's rows: which window a pin names, in which order sessions stand, what a row's dot says. */
import type {
  AttentionKind,
  Project,
  ProjectWindow,
  RailNode,
  WindowStatusRollup,
} from '../../shared/workspace.ts';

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

/** Pinned and recent windows are lists of these. */
export const windowPinId = (tmuxSession: string, windowIndex: number): string =>
  `${tmuxSession}/${windowIndex}`;

/** Names a terminal for as long as it is mounted. No name can hold the character between the pieces. */
export const terminalMountKey = (tmuxSession: string, windowIndex: number, modeId: string): string =>
  [tmuxSession, windowIndex, modeId].join('\0');

/** Splits at the last slash, since a project's name may hold some itself. */
export function parsePinId(pinId: string): { tmuxSession: string; windowIndex: number } | null {
  const [, tmuxSession, index] = /^(.+)\/(\d+)$/s.exec(pinId) ?? [];
  return tmuxSession && index ? { tmuxSession, windowIndex: Number(index) } : null;
}

export interface SessionPlace {
  project: Project;
  window: ProjectWindow;
}

export function resolvePin(projects: Project[], pinId: string): SessionPlace | null {
  const pin = parsePinId(pinId);
  const project = pin && projects.find(({ tmuxSession }) => tmuxSession === pin.tmuxSession);
  const window = project?.windows.find(({ index }) => index === pin?.windowIndex);
  return project && window ? { project, window } : null;
}

/** The node of a window that the box's tree lacks. */
export const windowNode = (window: ProjectWindow, projectName: string): RailNode => ({
  key: `window:${projectName}:${window.index}`,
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
export const flatSessions = (projects: Project[]): SessionPlace[] =>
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
