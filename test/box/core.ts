/** The box behind its wire: its state, its clock, and the frames that tell clients what changed. */
import type { BoxArgs, BoxChannel, BoxReply } from '../../src/shared/box-calls.ts';
import type { BusEnvelope } from '../../src/shared/events.ts';
import type {
  Project,
  ProjectWindow,
  RailNode,
  SyncPayload,
  WindowStatusEntry,
  WindowStatusRollup,
} from '../../src/shared/workspace.ts';
import { absolute, type BoxState, type ChatSession, emptyState, newSession } from './state.ts';

export type Calls = {
  [C in BoxChannel]?: (...args: BoxArgs<C>) => BoxReply<C> | Promise<BoxReply<C>>;
};

export interface PathRequest {
  /** What stood in the place of `:id`. */
  id: string;
  query: URLSearchParams;
  headers: Record<string, string | string[] | undefined>;
  token: string | null;
  bytes: Uint8Array;
  json: Record<string, unknown>;
}

export interface PathReply {
  status?: number;
  json?: unknown;
  bytes?: Uint8Array;
  headers?: Record<string, string | number>;
}

/** Answers by method and path, such as "POST /api/cap/:id/start". */
export type Paths = Record<string, (request: PathRequest) => PathReply | Promise<PathReply>>;

/** One kind of service: the calls and the paths that it answers. */
export interface Family {
  calls?: Calls;
  paths?: Paths;
}

export class BoxCore {
  readonly state: BoxState = emptyState();
  /** Names this run of the box. */
  epoch = '';
  gen = '';
  /** Behaves like a box from before capabilities. */
  old = false;
  version = '1.0.0';
  /** How fast scripted turns go: 1 is an agent's pace, 0 leaves every pause out. */
  pace: number;
  /** Set by the wire. */
  deliver: (frame: BusEnvelope) => void = () => {};
  /** How many bytes wait to be sent. */
  backlog: () => number = () => 0;

  /** Where clients reach the box, once it is open. */
  address: () => string = () => '';

  /** Fixtures tell what happened in the past; their turns run on this clock. */
  past: number | null = null;

  /** When this run began; counts up from run to run. */
  startedAt = 0;

  private ids = 0;
  private runs = 0;
  private seq = 0;
  private configSeq = 0;
  private projectsSeq = 0;
  private told = new Map<string, string>();

  constructor(pace: number) {
    this.pace = pace;
    this.newRun();
  }

  now = () => this.past ?? Date.now();

  send = (frame: BusEnvelope) => this.deliver(frame);

  /** Ids sort in the order they were made, as the chat engine's do. */
  id(prefix: string): string {
    this.ids += 1;
    return `${prefix}_${this.now().toString(36)}${this.ids.toString(36).padStart(5, '0')}`;
  }

  /** For ids that clients find in a tool's output, where only hexadecimal digits count. */
  hexId(): string {
    this.ids += 1;
    return this.now().toString(16) + this.ids.toString(16).padStart(5, '0');
  }

  /** After a restart nothing that clients hold can be compared by number any more. */
  newRun() {
    this.runs += 1;
    this.startedAt = Math.max(Date.now(), this.startedAt + 1);
    this.epoch = `run-${this.runs}-${Date.now().toString(36)}`;
    this.gen = `gen-${this.runs}-${Date.now().toString(36)}`;
    this.seq = 1;
    this.configSeq = 1;
    this.projectsSeq = 1;
    for (const session of this.state.sessions.values()) session.runs.clear();
  }

  snapshot({ sinceSeq, sinceGen }: { sinceSeq?: number; sinceGen?: string }): SyncPayload {
    const since = sinceGen === this.gen ? (sinceSeq ?? 0) : 0;
    return {
      gen: this.gen,
      seq: this.seq,
      changed: {
        ...(this.configSeq > since && { config: this.state.config }),
        ...(this.projectsSeq > since && { projects: this.projects() }),
      },
    };
  }

  /** Call it after every change of the configuration. */
  configChanged() {
    this.seq += 1;
    this.configSeq = this.seq;
    this.sendSync({ config: this.state.config });
  }

  /** Call it after every change of projects and windows. */
  projectsChanged() {
    this.seq += 1;
    this.projectsSeq = this.seq;
    this.sendSync({ projects: this.projects() });
  }

  private sendSync(changed: SyncPayload['changed']) {
    this.send({ kind: 'sync', payload: { gen: this.gen, seq: this.seq, changed } satisfies SyncPayload });
  }

  /** The projects as clients see them. */
  projects(): Project[] {
    return this.state.projects.map(project => {
      const tree = this.old ? undefined : treeOf(this.state, project);
      return { ...project, ...(tree && { tree }) };
    });
  }

  stream(sessionId: string, sub: string, payload: object | null = {}) {
    this.send({ kind: 'stream', sub, sessionId, payload });
  }

  session(sessionId: string): ChatSession {
    const session = this.state.sessions.get(sessionId);
    if (!session) throw new Error(`no such session: ${sessionId}`);
    return session;
  }

  createSession(directory: string, more: Partial<ChatSession> = {}): ChatSession {
    const session = { ...newSession(this.id('ses'), directory, this.now()), ...more };
    this.state.sessions.set(session.id, session);
    return session;
  }

  childrenOf(sessionId: string): ChatSession[] {
    return [...this.state.sessions.values()].filter(session => session.parentId === sessionId);
  }

  /** The session's own state with that of everything beneath it. */
  rollup(session: ChatSession): WindowStatusRollup {
    const below = this.childrenOf(session.id).map(child => this.rollup(child));
    const working = below.filter(child => child.running || child.busy).length;
    return {
      running: session.running,
      busy: working > 0,
      subagents: working,
      attention: waitingFor(session),
      attentionBelow:
        below.map(child => child.attention ?? child.attentionBelow).find(kind => kind && kind !== 'idle') ??
        null,
      stopped: session.stopped,
    };
  }

  /** The plain status of every window. */
  tellWindows() {
    if (this.past !== null) return;
    const entries: WindowStatusEntry[] = this.state.projects.flatMap(({ tmuxSession, windows }) =>
      windows.map(({ index, opencodeSessionId }) => {
        const session = this.state.sessions.get(opencodeSessionId ?? '');
        return {
          session: tmuxSession,
          windowIndex: index,
          running: session?.running ?? false,
          subagents: session ? (this.rollup(session).subagents ?? 0) : 0,
        };
      }),
    );
    this.send({ kind: 'status', payload: entries });
  }

  /** Tells what the sidebar should show of a session, and of those above it, where that changed. */
  tellStatus(session: ChatSession) {
    if (this.past !== null) return;
    for (let at: ChatSession | undefined = session; at; at = this.state.sessions.get(at.parentId ?? '')) {
      const rollup = this.rollup(at);
      const text = JSON.stringify(rollup);
      if (this.told.get(at.id) === text) continue;
      this.told.set(at.id, text);
      this.stream(at.id, 'windowStatus', rollup);
    }
  }
}

export function waitingFor(session: ChatSession): string | null {
  if (session.questions.length > 0) return 'question';
  if (session.permissions.length > 0) return 'permission';
  if (session.progress?.state === 'blocked') return 'blocked';
  return session.unseen && !session.running ? 'idle' : null;
}

/** Where a session's window stands. */
export function findWindow({ projects }: BoxState, sessionId: string) {
  for (const project of projects) {
    const window = project.windows.find(({ opencodeSessionId }) => opencodeSessionId === sessionId);
    if (window) return { project, window };
  }
}

export const nextIndex = (windows: { index: number }[]) =>
  windows.reduce((next, { index }) => Math.max(next, index + 1), 0);

/** The worktree that a folder lies in. */
export const worktreeOf = ({ worktrees }: BoxState, folder: string) => {
  const wanted = absolute(folder);
  return worktrees.find(({ path }) => wanted === path || wanted.startsWith(`${path}/`));
};

/** The box arranges a project's rows once it has more to show than plain windows. */
function treeOf(state: BoxState, { tmuxSession, windows }: Project): RailNode[] | undefined {
  const unseen = [...state.sessions.values()].filter(({ listedIn }) => listedIn?.project === tmuxSession);
  if (unseen.length === 0 && !windows.some(({ job }) => job)) return undefined;
  const node = (window: ProjectWindow): RailNode => ({
    key: `window:${tmuxSession}:${window.index}`,
    sessionId: window.opencodeSessionId,
    kind: 'window',
    windowIndex: window.index,
    title: window.name,
    job: window.job ? { ...window.job } : null,
    outside: false,
    children: windows.filter(({ job }) => job?.parentWindowIndex === window.index).map(node),
  });
  return [
    ...windows.filter(({ job }) => !windows.some(({ index }) => index === job?.parentWindowIndex)).map(node),
    ...unseen.map(
      ({ id, title, listedIn }): RailNode => ({
        key: `session:${id}`,
        sessionId: id,
        kind: 'virtual',
        windowIndex: null,
        title,
        job: null,
        outside: listedIn?.outside ?? false,
        children: [],
      }),
    ),
  ];
}
