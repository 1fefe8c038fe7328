/** The box's projects, their session windows and what it says about each. */
import type { AppConfig } from './config.ts';

/** A project is a terminal-multiplexer session; its name is its key. */
export interface Project {
  tmuxSession: string;
  defaultCwd: string;
  attached?: boolean;
  windows: ProjectWindow[];
  /** The box's own arrangement of the project's sidebar rows. */
  tree?: RailNode[];
}

export interface ProjectWindow {
  index: number;
  name: string;
  active: boolean;
  /** Empty means the project's folder. */
  paneCurrentPath: string;
  /** Null for a bare terminal. */
  opencodeSessionId: string | null;
  worktreePath?: string;
  job?: { parentWindowIndex?: number };
}

export interface RailNode {
  key: string;
  sessionId: string | null;
  /** "virtual": a session that the box knows and no window shows. */
  kind: 'window' | 'virtual';
  windowIndex: number | null;
  title: string;
  job: Record<string, unknown> | null;
  outside: boolean;
  children: RailNode[];
}

export interface SyncPayload {
  gen: string;
  seq: number;
  changed: { config?: AppConfig; projects?: Project[]; stale?: boolean };
}

/** What the socket says after it came back: the store may have missed frames. */
export interface ResyncMarker {
  resync: true;
}

export type AttentionKind = 'question' | 'permission' | 'blocked' | 'idle' | (string & {});

/** The box's summary of a chat session with everything that works beneath it. */
export interface WindowStatusRollup {
  running?: boolean;
  busy?: boolean;
  subagents?: number;
  attention?: AttentionKind | null;
  attentionBelow?: AttentionKind | null;
  stopped?: boolean;
}

export interface WindowStatusEntry {
  session: string;
  windowIndex: number;
  running: boolean;
  subagents: number;
}

export interface RunningSet {
  epoch?: string;
  sessions: { sessionId: string }[];
}
