/** A handoff moves a long conversation into a fresh session. The box owns these records and moves their states. */

export type HandoffHow = 'clear' | 'new-session';
/** The successor is sent the prompt at once, or finds it in its composer. */
export type HandoffDisposition = 'send' | 'draft';
export type HandoffMode = 'auto' | 'suggest' | 'off';

export interface RewriteEstimate {
  modelID?: string;
  estCostUsd?: number | null;
  estTokens?: number | null;
  /** Paid by a subscription: the price is only for comparison. */
  subscription?: boolean;
}

/** What the box tells at every change of a record. */
export interface HandoffEvent {
  id: string;
  fromSessionId: string;
  successorId: string | null;
  /** "requested", "generating", "ready", "starting", "committed", "failed", "cancelled" or "dismissed". */
  state: string;
  how: HandoffHow | null;
  disposition: HandoffDisposition | null;
}

export interface HandoffRecord extends HandoffEvent {
  fromTitle?: string;
  /** "agent", "user", "button", or a word of the box's. */
  trigger: string;
  /** "auto" when the box has raised it by itself. */
  kind?: string;
  /** The prompt, as markdown. */
  text: string;
  reason?: string;
  /** The path "condensed" is the summary model's, from a trimmed transcript. */
  writer?: { path?: string; modelID?: string };
  canRewrite?: boolean;
  rewriteEstimate?: RewriteEstimate;
  createdAt?: number;
  /** The record's version. */
  updatedAt?: number;
}

export interface HandoffSessionInfo {
  /** Those in which the session is the origin or the successor. */
  records: HandoffRecord[];
  links: { replaces?: string; replacedBy?: string; branchedFrom?: string } | null;
  /** What a successor starts with. The preamble goes along with its next message. */
  continuation: { draft?: string; draftRevision?: number; draftConsumed?: boolean; preamble?: string } | null;
  dismissed?: boolean;
  mode?: HandoffMode;
  modeIsDefault?: boolean;
  chain?: { predecessors: { id: string; title: string }[] };
}
