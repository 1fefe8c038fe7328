/** Recurring work that the box owns: routines with their runs, and a chat's own schedules. Times are milliseconds. */
import type { ModelSelection } from './chat.ts';

export type RoutineAccess = 'read' | 'edit';
export type RoutineNotify = 'findings' | 'always' | 'failures' | 'never';

export type RoutineDestination =
  | { type: 'new-session' }
  | { type: 'session'; sessionID: string; followupId: string; enabledBeforeMove: boolean };

export interface Routine {
  /** Eight hexadecimal digits. */
  id: string;
  name: string;
  prompt: string;
  icon: string;
  /** Five fields, in the box's time zone. */
  cron: string;
  directory: string;
  projectName: string | null;
  access: RoutineAccess;
  /** Null is the chat engine's default. */
  model: ModelSelection | null;
  notify: RoutineNotify;
  /** A new report takes the place of the unread ones before it. */
  rollUp: boolean;
  enabled: boolean;
  destination: RoutineDestination;
  /** How late a missed run may still start. */
  catchUpHours: number;
  createdFrom: { sessionID: string } | null;
  nextRunAt: number | null;
  memoryUpdatedByRunId: string | null;
  createdAt?: number;
  updatedAt?: number;
}

export interface RoutineInput
  extends Pick<Routine, 'name' | 'prompt' | 'directory' | 'cron'>,
    Partial<Pick<Routine, 'access' | 'icon' | 'model' | 'notify' | 'rollUp' | 'enabled' | 'createdFrom'>> {
  /** The note that its first run reads. */
  memory?: string;
}

export type RunStatus =
  'queued' | 'running' | 'needs_input' | 'done' | 'failed' | 'timed_out' | 'cancelled' | 'skipped';

export interface RoutineReport {
  outcome: 'findings' | 'nothing';
  title: string;
  summary: string;
  /** Markdown. */
  body: string;
}

export interface RunRef {
  id: string;
  seq: number;
}

export interface RoutineRun extends RunRef {
  routineId: string;
  routineName: string;
  projectName: string | null;
  status: RunStatus;
  /** "ai" is a webhook. */
  trigger: 'scheduled' | 'manual' | 'catch_up' | 'ai';
  queuedAt: number;
  startedAt: number | null;
  endedAt: number | null;
  sessionID: string | null;
  worktree: { branch: string } | null;
  report: RoutineReport | null;
  error: string | null;
  /** For a skipped run, the first note says why. */
  notes: string[];
  readAt: number | null;
  notifiedAt: number | null;
  memoryAtStart: string;
  memoryDiff: { added: string[] } | null;
  tokens: number | null;
  question: string | null;
  unreadAtStart: (RunRef & { title: string; coverage?: string; rev?: number })[];
  /** The unread runs whose reports this one's replaced. */
  folds: RunRef[];
  foldedInto: RunRef | null;
  keptInSidebar?: boolean;
  reprompted?: boolean;
  reportCount?: number;
  reportRev?: number;
}

/** A chat's scheduled prompt, as the routines see it. */
export interface RoutineFollowup {
  id: string;
  prompt: string;
  label: string;
  cron: string;
  recurring: boolean;
  sessionID: string;
  sessionName: string | null;
  nextFireAt: number | null;
  /** Set for a routine that runs inside the chat. */
  routineId: string | null;
}

export interface RoutinesSummary {
  needsYou: number;
  /** May be more than `findings` lists. */
  unread: number;
  concurrency: number;
  routines: Routine[];
  /** By routine id. */
  lastRuns: Record<string, RoutineRun | null>;
  needs: RoutineRun[];
  findings: RoutineRun[];
  running: RoutineRun[];
  waiting: RoutineRun[];
  followups: RoutineFollowup[];
  /** They run inside a chat that is gone. */
  orphaned: Routine[];
  tz: string;
  now?: number;
}

export interface RoutineStats {
  runCount: number;
  firstRunAt: number | null;
  avgTokens: number | null;
}

export interface RoutineQuery {
  beforeSeq?: number;
  findingsOnly?: boolean;
}

export interface RoutineDetail {
  routine: Routine;
  memory: string;
  /** One page, newest first. */
  runs: RoutineRun[];
  hasMore: boolean;
  stats: RoutineStats;
}

export interface RoutineRunDetail {
  run: RoutineRun;
  routine: Routine;
  prevRunId: string | null;
  nextRunId: string | null;
}

export interface ConvertPreview {
  instructions: string;
  memory: string;
  rewritten: boolean;
}

export type MoveToChatTarget = { type: 'origin' } | { type: 'new' } | { type: 'session'; sessionID: string };

/** A prompt or a notice that the box fires into one chat. */
export interface ScheduledJob {
  id: string;
  cron: string;
  prompt: string;
  recurring: boolean;
  /** Without one it is a prompt. */
  kind?: 'prompt' | 'notify';
  label?: string;
  routineId?: string;
  sessionID: string;
  directory?: string;
  createdAt?: number;
  lastFiredMinute?: string | null;
}
