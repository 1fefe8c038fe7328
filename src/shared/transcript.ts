/** What a chat session's transcript is made of, as the box sends it. Times are milliseconds. */

export interface TokenUse {
  input?: number;
  output?: number;
  reasoning?: number;
  cache?: { read?: number; write?: number };
}

export interface MessageInfo {
  id: string;
  sessionID: string;
  role: 'user' | 'assistant';
  /** `completed` is missing while the agent is still writing. */
  time?: { created: number; completed?: number };
  modelID?: string;
  providerID?: string;
  tokens?: TokenUse;
  finish?: string;
  /** Why the turn ended here. The user's stop is one of these too. */
  error?: { name: string; data?: { message?: string } };
  /** Set on a user message that a slash command produced. */
  command?: { name: string; arguments: string };
  /** Marks the page's own copy of a prompt, until the box's copy arrives. */
  optimistic?: true;
  /** Delivers a background job's result. */
  background?: boolean;
}

export interface ToolState {
  status?: 'pending' | 'running' | 'completed' | 'error';
  input?: Record<string, unknown>;
  output?: string;
  /** Why it failed. Such a call has no `output`. */
  error?: string;
  title?: string;
  metadata?: Record<string, unknown>;
  time?: { start?: number; end?: number };
}

interface PartBase {
  id: string;
  messageID: string;
  sessionID?: string;
  view?: PartView;
}

export interface TextPart extends PartBase {
  type: 'text';
  text: string;
  synthetic?: boolean;
  ignored?: boolean;
}
export interface ReasoningPart extends PartBase {
  type: 'reasoning';
  text: string;
}
export interface ToolPart extends PartBase {
  type: 'tool';
  tool: string;
  state: ToolState;
  callID?: string;
}
export interface FilePart extends PartBase {
  type: 'file';
  mime: string;
  url: string;
  filename?: string;
  size?: number;
}
export interface PatchPart extends PartBase {
  type: 'patch';
  files: string[];
}
export interface StepStartPart extends PartBase {
  type: 'step-start';
}
export interface StepFinishPart extends PartBase {
  type: 'step-finish';
  reason?: string;
  tokens?: TokenUse;
  cost?: number;
}
export interface BackgroundResultPart extends PartBase {
  type: 'background-result';
  jobId?: string;
  childSessionId?: string;
  state?: string;
  endedBlocked?: boolean;
  text?: string;
  name?: string;
  agent?: string;
}

/** A newer box may send part types that are not listed here; they pass through unchanged. */
export type Part =
  | TextPart
  | ReasoningPart
  | ToolPart
  | FilePart
  | PatchPart
  | StepStartPart
  | StepFinishPart
  | BackgroundResultPart;

export interface Message {
  info: MessageInfo;
  parts: Part[];
  view?: MessageView;
}

export interface PartView {
  runId?: string;
  segmentId?: string;
  gen?: number;
  activity?: ActivityView;
  media?: { kind: 'image' | 'video'; path: string };
}

export type ActivityKind =
  | 'read'
  | 'edit'
  | 'write'
  | 'bash'
  | 'search'
  | 'list'
  | 'fetch'
  | 'websearch'
  | 'task'
  | 'skill'
  | 'question'
  | 'delegate'
  | 'patch'
  | 'other';

export type ActivityStatus = 'pending' | 'running' | 'completed' | 'error';

export interface ActivityView {
  kind: ActivityKind;
  status: ActivityStatus;
  label: string;
  target: string;
  counted: boolean;
}

export interface MessageView {
  runs?: (RunView | RunRef)[];
  turn?: TurnView;
  truncation?: TruncationInfo;
  media?: CanonicalMediaEntry[];
}

/** Orders two views of one run: a higher `gen`, then a higher `seq`, within one epoch. */
export interface RunRev {
  epoch: string;
  gen: number;
  seq: number;
}

export type RunTone = 'running' | 'warn' | 'ok';

export interface RunSummary {
  id: string;
  label: string;
  calls: number;
  failed: number;
  tone: RunTone;
  live: { kind: ActivityKind; label: string } | null;
}

export type RunSegmentView = RunSummary;

/** A run of tool calls that the box sums up in one line. */
export interface RunView extends RunSummary {
  ownerMessageId: string;
  rev: RunRev;
  segments?: RunSegmentView[];
  ref?: undefined;
}

/** Says that the run is described on an earlier message of the same reply. */
export interface RunRef {
  id: string;
  rev: RunRev;
  ref: true;
}

export interface TurnView {
  durationMs: number | null;
  tokens: number | null;
  verbSeedId: string;
}

export interface TruncationInfo {
  kind: 'output-cap' | 'context-wall' | 'tool-cutoff';
  label: string;
  hint: string;
}

export interface CanonicalMediaEntry {
  id: string;
  kind: 'image' | 'video';
  path: string;
  mime: string;
  width: number | null;
  height: number | null;
  aspectRatio: number | null;
  count: number | null;
  size?: number;
  title: string | null;
  handle: string | null;
}

export interface TodoItem {
  content: string;
  status: string;
  priority?: string;
}
