/** The overseeing agent's overview and conversation, as the page holds them once they have been read. */
import type { ModelSelection, PromptAttachment, ResolvedMention } from './chat.ts';

export interface CardOption {
  label: string;
  action: { type: string; payload: Record<string, unknown> };
}

export interface NeedsYouCard {
  id: string;
  variant: string;
  title: string;
  body: string;
  options: CardOption[];
  sourceKind: string;
  sourceId: string | null;
  sessionID: string | null;
  pendingSince: number;
  repeatCount: number;
  why: string;
  evidence: string[];
  cls: string;
  score: number | null;
  /** When the overnight window opens. */
  dueMs: number | null;
}

export interface DigestItem {
  tier: string;
  text: string;
  sub: string;
  refs: string[];
  deep: string;
}

export interface CtoDigest {
  /** The time when it was made. The box is told under this id which items the user opens. */
  id?: string;
  items: DigestItem[];
  heldSuggestions: number;
}

export interface FinishedItem {
  kind: string;
  ts: number | null;
  sessionID: string;
  oneLiner: string;
  name: string;
  status: string;
  branch: string;
  detail: string;
}

export interface HeldSuggestion {
  id: string;
  text: string;
  class: string;
  score: number;
  reason: string;
  ts: number | null;
}

export interface TonightTask {
  id: string;
  name: string;
  prompt: string;
  cls: string;
}

export interface TonightWindow {
  /** "open" while it runs. */
  state: string;
  /** The order that the user set for this window. */
  pinnedOrder: string[];
}

export interface NewTonightTask extends Omit<TonightTask, 'id'> {
  project: string | null;
  value?: number;
  confidence?: number;
  predictedCost?: number;
  refs: unknown[];
}

export type TonightVerb =
  | { action: 'add'; task: NewTonightTask }
  | { action: 'remove'; id: string }
  | { action: 'reorder'; ids: string[] }
  | { action: 'cancel' | 'run-now' };

export interface Verdict {
  subject: { type: 'suggestion' | 'veto-window'; id: string; class?: string };
  verdict: 'accept' | 'dismiss' | 'veto';
  never?: boolean;
}

/** Whether the box went along, and if not, why. */
export interface CtoReply {
  ok: boolean;
  error?: string;
}

export interface CtoSubmission {
  id: string;
  /** "human" for the user's own sends. */
  origin: string;
  status: string;
  messageID?: string;
  abortState?: string;
  abortOutcomeReason?: string;
  unknownMs?: number;
  staleUnknown?: boolean;
}

export interface CtoConversationState {
  /** Oldest first. */
  submissions: CtoSubmission[];
  counts: { queued: { human: number; background: number }; unresolved: number; terminal: number };
  binding: { sessionId: string; generation?: number };
  droppedByPolicy: { id: string; origin: string; createdAt: number }[];
}

export interface CtoSubmitInput {
  /** Made by the client. The box takes a repeated one for a retry. */
  id: string;
  text: string;
  expectedGeneration?: number;
  model?: ModelSelection;
  attachments?: PromptAttachment[];
  mentions?: ResolvedMention[];
  agent?: string;
}

/** One entry of the tool "work_list". */
export interface WorkItem {
  id: string;
  objective?: string;
  state: string;
  waitingReason?: string;
  deliveryTarget?: { kind?: string; baseBranch?: string; releaseTarget?: string; instance?: string };
  spec?: { hash?: string };
}

/** A fact that was observed about a work. Its kind says which of the fields it has. */
export interface WorkClaim {
  kind: string;
  superseded?: boolean;
  specHash?: string;
  observedAt?: number;
  reviewerModel?: string;
  headSha?: string;
  note?: string;
  prNumber?: number;
  artifact?: { identity?: string; version?: string };
  observedSha?: string;
  expectedSha?: string;
  observedVersion?: string;
  expectedVersion?: string;
  checks?: { passed?: boolean }[];
}

export interface OperationReceipt {
  op: string;
  status: string;
  resultCode?: string;
  superseded?: boolean;
}

export interface WorkAttempt {
  stage: string;
  status: string;
  headSha?: string;
  reviewerModel?: string;
  note?: string;
  superseded?: boolean;
}

/** What the tool "work_inspect" knows of one work. Lists begin with their oldest. */
export interface WorkInspection {
  spec?: { hash?: string };
  claims?: WorkClaim[];
  operations?: OperationReceipt[];
  /** The operations that still run. */
  unresolvedReceipts?: { op: string }[];
  attempts?: WorkAttempt[];
  targetLive?: boolean | 'ambiguous';
}
