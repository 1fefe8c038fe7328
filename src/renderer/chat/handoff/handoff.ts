/** Handing a conversation over to a fresh session: what the box's records allow, and how they are told. */

import type { HandoffRecord } from '../../../shared/box-services.ts';
import type { Part } from '../../../shared/transcript.ts';
import { appendBelow } from '../../composer/writing.ts';
import { messageOf } from '../../rules/failures.ts';
import { formatTokens, formatUsdEstimate } from '../../rules/format.ts';
import { shortModelId } from '../../rules/models.ts';
import { isFiniteNum } from '../../rules/values.ts';

const HANDOFF_MARKER_RE = /<!-- brelo-handoff:([\w-]+) -->/;

/** The handoff tool prints its record's id in a line of its own, which nobody should read. */
export function parseHandoffMarker(output: string): { id: string | null; text: string } {
  const id = HANDOFF_MARKER_RE.exec(output)?.[1] ?? null;
  const lines = output.split('\n').filter(line => !HANDOFF_MARKER_RE.test(line));
  return { id, text: lines.join('\n').trim() };
}

export function handoffIdOfPart(part: Part): string | null {
  const output = part.type === 'tool' && part.state?.output;
  return typeof output === 'string' ? parseHandoffMarker(output).id : null;
}

export const handoffActionsEnabled = ({ state }: Pick<HandoffRecord, 'state'>): boolean => state === 'ready';

export const handoffCanDismiss = ({ state }: Pick<HandoffRecord, 'state'>): boolean =>
  state === 'ready' || state === 'failed';

/** The states that keep a handoff above the composer. */
export const PINNED_STATES: ReadonlySet<string> = new Set([
  'requested',
  'generating',
  'ready',
  'starting',
  'failed',
]);

const SOURCES = new Map([
  ['agent', 'agent'],
  ['user', '/handoff'],
  ['button', 'Hand off button'],
]);

export const describeHandoffSource = ({ trigger, kind }: { trigger?: string; kind?: unknown }): string =>
  SOURCES.get(trigger ?? '') ?? (kind === 'auto' ? 'automatic' : trigger || 'server');

export type HandoffEvent = Pick<
  HandoffRecord,
  'id' | 'fromSessionId' | 'successorId' | 'state' | 'how' | 'disposition'
>;

export const eventOfRecord = (record: HandoffRecord): HandoffEvent => {
  const { id, fromSessionId, successorId, state, how, disposition } = record;
  return { id, fromSessionId, successorId, state, how, disposition };
};

/** Whether the pane that shows the old session goes on with the new one. */
export const shouldSwitchPane = (shownSessionId: string, event: HandoffEvent): boolean =>
  event.state === 'committed' &&
  event.how === 'clear' &&
  Boolean(event.successorId) &&
  event.fromSessionId === shownSessionId;

function newestFor(
  records: readonly HandoffRecord[],
  sessionId: string,
  counts: (record: HandoffRecord) => boolean,
): HandoffRecord | null {
  let newest: HandoffRecord | null = null;
  for (const record of records) {
    if (record.successorId !== sessionId || !counts(record)) continue;
    if (!newest || (record.createdAt ?? 0) >= (newest.createdAt ?? 0)) newest = record;
  }
  return newest;
}

/** The handoff whose text waits as a draft in this session. */
export const draftRecordFor = (records: readonly HandoffRecord[], sessionId: string): HandoffRecord | null =>
  newestFor(records, sessionId, ({ disposition }) => disposition === 'draft');

/** The handoff that this session came from. */
export const creatingRecord = (records: readonly HandoffRecord[], sessionId: string): HandoffRecord | null =>
  newestFor(records, sessionId, ({ state }) => state === 'committed');

/** The handed-over draft goes above what the composer holds already. */
export const placeDraft = (draft: string, composerText: string): string => appendBelow(draft, composerText);

/** What a composer takes along into the next session. */
export interface CarriedComposer<A> {
  text: string;
  attachments: A[];
}

export const carriableAttachments = <A extends { status: string; remotePath?: string }>(
  attachments: readonly A[],
): A[] => attachments.filter(({ status, remotePath }) => status === 'ready' && remotePath);

export const isEmptyCarry = (carried: CarriedComposer<unknown> | null | undefined): boolean =>
  !carried || (!carried.text.trim() && carried.attachments.length === 0);

export const HANDOFF_MODES = ['auto', 'suggest', 'off'] as const;
export type HandoffMode = (typeof HANDOFF_MODES)[number];

export const normalizeHandoffMode = (value: unknown): HandoffMode =>
  HANDOFF_MODES.find(mode => mode === value) ?? 'suggest';

export const nextHandoffMode = (mode: HandoffMode): HandoffMode =>
  HANDOFF_MODES[(HANDOFF_MODES.indexOf(mode) + 1) % HANDOFF_MODES.length]!;

/** In place of the error words that the box uses. A text from here maps to itself. */
export function describeHandoffError(error: unknown): string {
  const text = messageOf(error);
  if (/already_started/i.test(text)) return 'This handoff was already started.';
  if (/\bbusy\b/i.test(text)) return 'The session is busy — wait for it to finish, then try again.';
  if (/not_ready/i.test(text)) return "This handoff isn't ready yet.";
  if (/expired|not.?found|\b404\b/i.test(text)) return 'This handoff has expired.';
  if (text.trim() === 'dismissed') return 'Handoff suggestions were dismissed in this conversation.';
  return text || 'Something went wrong.';
}

export function describeRewriteError(error: unknown): string {
  const text = messageOf(error).trim();
  // A single bare word is a code, not a sentence for the user.
  return /^[a-z_]*$/i.test(text) ? describeHandoffError(error) : text;
}

export interface RewriteEstimate {
  modelID?: string;
  estCostUsd?: number | null;
  estTokens?: number | null;
  /** Paid by a subscription: the price is only for comparison. */
  subscription?: boolean;
}

export function describeRewriteButton(estimate: RewriteEstimate): string {
  const { modelID, estCostUsd, estTokens, subscription } = estimate;
  const label = `Rewrite with ${shortModelId(modelID) || "this conversation's model"}`;
  const cost = formatUsdEstimate(estCostUsd);
  if (cost) return `${label} (≈ ${cost}${subscription ? ' list price' : ''})`;
  return isFiniteNum(estTokens) && estTokens > 0 ? `${label} (≈ ${formatTokens(estTokens)})` : label;
}

/** The note on a handoff that was written without the full history. */
export const describeHandoffWriter = (
  writer: { path?: string; modelID?: string } | null | undefined,
): string | null =>
  writer?.path === 'condensed'
    ? `Written by ${shortModelId(writer.modelID) || 'the Summary model'} from a trimmed transcript — the full history wasn't re-read.`
    : null;
