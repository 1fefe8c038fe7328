/** What passes between the client and the chat engine beside the transcript itself. */
import type { ModelRef } from './config.ts';

export interface ModelSelection extends ModelRef {
  variant?: string;
}

export interface PromptAttachment {
  /** The box path of an uploaded file. */
  remotePath: string;
  mime: string;
  filename: string;
}

/** An agent named in a prompt, with the place where it is named. */
export interface ResolvedMention {
  name: string;
  source: { value: string; start: number; end: number };
}

export type Delivery = 'steer' | 'queue';

export interface PromptOptions {
  delivery?: Delivery;
  /** The id that the page's own copy of the message already carries. */
  messageID?: string;
  /** True only for prompts that the app writes itself. */
  appGenerated?: boolean;
}

export interface PromptRequest extends PromptOptions {
  sessionId: string;
  text: string;
  model?: ModelSelection;
  attachments?: PromptAttachment[];
  mentions?: ResolvedMention[];
  agent?: string;
}

export interface InboxItem {
  id: string;
  text: string;
  delivery: Delivery;
  attachmentCount: number;
}

/** Messages that wait for the agent. `rev` grows within an epoch. */
export interface InboxSnapshot {
  epoch: string;
  rev: number;
  items: InboxItem[];
}

export interface PermissionRequest {
  id: string;
  sessionID: string;
  permission: string;
  metadata?: { filepath?: string; command?: string; [other: string]: unknown };
  /** What it is about, in the engine's own words: addresses, paths, commands. */
  patterns?: string[];
  /** What an "always" answer would allow from now on. */
  always?: string[];
}

export interface QuestionPrompt {
  header: string;
  question: string;
  multiple?: boolean;
  options: { label: string; description?: string }[];
}

/** What the agent means to do, once the user says yes. */
export interface PlanProposal {
  title: string;
  text: string;
  /** How many steps it has, and how many files it touches. */
  steps?: number;
  files?: number;
  /** Where the plan is published. */
  pageUrl?: string;
}

export interface QuestionRequest {
  id: string;
  /** The box's own id, which replies name. */
  requestId?: string;
  sessionID: string;
  questions: QuestionPrompt[];
  tool?: { messageID?: string; callID?: string };
  /** The question is whether to carry this out. */
  plan?: PlanProposal;
}

export interface ProviderModel {
  providerID: string;
  id: string;
  name: string;
  limit?: { context?: number; output?: number };
  capabilities?: Record<string, unknown>;
  cost?: Record<string, unknown>;
  enabled?: boolean;
  /** "deprecated" for one that is on its way out. */
  status?: string;
  family?: string;
  /** The efforts that the model can be asked for. */
  variants?: { id: string }[];
  [other: string]: unknown;
}

export interface ModelPrefs {
  sessions: Record<string, ModelSelection>;
  recents: ModelSelection[];
}

/** The models to choose from, by their keys "<provider>/<model>", as the box groups and orders them. */
export interface ModelsPickerResult {
  groups: { provider: string; keys: string[] }[];
  /** Shown, but not to be picked: deprecated models that the user hasn't asked for. */
  locked: string[];
  selectable: string[];
  /** Those that may work on a delegated task. */
  delegateGroups: { provider: string; keys: string[] }[];
  [other: string]: unknown;
}

export interface EngineSession {
  id: string;
  title: string;
  time?: { updated?: number };
  cost?: number;
}

/** How full the session's context is, as the box computed it. */
export interface ContextPayload {
  freshInput: number;
  cacheRead: number;
  cacheWrite: number;
  totalInput: number;
  /** Null when the model's window is not known. */
  pct: number | null;
  hasLimit: boolean;
  segments?: { kind: 'fresh' | 'cacheWrite' | 'cacheRead'; pct?: number; tokens?: number }[];
  limit?: number | null;
  model?: unknown;
  basis?: unknown;
}

/** The state of the session's prompt cache, as the box computed it. */
export interface CachePayload {
  /** When the cache goes cold. */
  staleAt: number;
  lastCompleted?: number;
  staleTokens?: number;
  ttlMs?: number;
}

export interface SlashCommand {
  name: string;
  description?: string;
  /** Always runs in a background session of its own. */
  background?: boolean;
}

export interface AgentInfo {
  name: string;
  mode?: string;
  description?: string;
}

export interface SearchHit {
  messageId: string;
  role: string;
  pre: string;
  match: string;
  post: string;
  timeCreated?: number;
}

export interface SearchGroup {
  sessionId: string;
  label: string;
  /** Marks the conversation that the search started from. */
  isCurrent: boolean;
  hits: SearchHit[];
}

export interface SearchReply {
  supported: boolean;
  /** Missing from boxes that can't group their hits yet. */
  groups?: SearchGroup[];
  degraded?: boolean;
  truncated?: boolean;
}
