/** The overseeing agent's overview and conversation, as the page holds them once they have been read. */
import type { BoxArgs } from './box-calls.ts';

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

export type CtoSubmitInput = BoxArgs<'cto:conversation-submit'>[0];
