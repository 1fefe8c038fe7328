/** Handing a conversation over to a fresh session: what follows from the box's records. */

import type {
  HandoffEvent,
  HandoffMode,
  HandoffRecord,
  HandoffSessionInfo,
} from '../../../shared/handoff.ts';
import { appendBelow } from '../../composer/writing.ts';
import { messageOf } from '../../rules/failures.ts';

export const isNewer = (record: HandoffRecord, than: HandoffRecord): boolean =>
  (record.updatedAt ?? 0) > (than.updatedAt ?? 0);

/** The states that keep a handoff at the transcript's tail. */
export const PINNED_STATES: ReadonlySet<string> = new Set([
  'requested',
  'generating',
  'ready',
  'starting',
  'failed',
]);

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

/** For a panel that has missed the event, and learns from its link that it was replaced. */
export function eventOfLink(records: readonly HandoffRecord[], from: string, to: string): HandoffEvent {
  const record = records.find(each => each.successorId === to && shouldSwitchPane(from, each));
  if (record) return eventOfRecord(record);
  const id = `link:${from}>${to}`;
  return { id, fromSessionId: from, successorId: to, state: 'committed', how: 'clear', disposition: null };
}

function newestOf(
  records: readonly HandoffRecord[],
  counts: (record: HandoffRecord) => boolean,
): HandoffRecord | null {
  let newest: HandoffRecord | null = null;
  for (const record of records) {
    if (!counts(record)) continue;
    if (!newest || (record.createdAt ?? 0) >= (newest.createdAt ?? 0)) newest = record;
  }
  return newest;
}

/** One at most. The agent's own stand in the transcript, where it asked for them. */
export function selectPinnedHandoffs(records: readonly HandoffRecord[], sessionId: string): HandoffRecord[] {
  const newest = newestOf(records, each => each.fromSessionId === sessionId && each.trigger !== 'agent');
  return newest && PINNED_STATES.has(newest.state) ? [newest] : [];
}

/** The handoff whose text waits as a draft in this session. */
export const draftRecordFor = (records: readonly HandoffRecord[], sessionId: string): HandoffRecord | null =>
  newestOf(records, ({ successorId, disposition }) => successorId === sessionId && disposition === 'draft');

/** The handoff that this session came from. */
export const creatingRecord = (records: readonly HandoffRecord[], sessionId: string): HandoffRecord | null =>
  newestOf(records, ({ successorId, state }) => successorId === sessionId && state === 'committed');

/** Each revision of a draft reaches a composer once, on whichever device. */
export function shouldLoadDraft(
  continuation: HandoffSessionInfo['continuation'],
  loadedRevision: number | null,
): continuation is { draft: string; draftRevision: number } {
  const { draft, draftRevision, draftConsumed } = continuation ?? {};
  if (!draft?.trim() || draftRevision === undefined || draftConsumed) return false;
  return loadedRevision === null || draftRevision > loadedRevision;
}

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

const HANDOFF_MODES: readonly HandoffMode[] = ['auto', 'suggest', 'off'];

export const normalizeHandoffMode = (value: unknown): HandoffMode =>
  HANDOFF_MODES.find(mode => mode === value) ?? 'suggest';

export const nextHandoffMode = (mode: HandoffMode): HandoffMode =>
  HANDOFF_MODES[(HANDOFF_MODES.indexOf(mode) + 1) % HANDOFF_MODES.length]!;

export const isGone = (error: unknown): boolean => /expired|not.?found|\b404\b/i.test(messageOf(error));

/** In place of the error words that the box uses. A text from here maps to itself. */
export function describeHandoffError(error: unknown): string {
  const text = messageOf(error);
  if (/already_started/i.test(text)) return 'This handoff was already started.';
  if (/\bbusy\b/i.test(text)) return 'The session is busy — wait for it to finish, then try again.';
  if (/not_ready/i.test(text)) return "This handoff isn't ready yet.";
  if (isGone(text)) return 'This handoff has expired.';
  if (text.trim() === 'dismissed') return 'Handoff suggestions were dismissed in this conversation.';
  return text || 'Something went wrong.';
}
