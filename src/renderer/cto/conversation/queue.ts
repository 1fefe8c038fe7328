/** What the box's admission queue means for the one who writes to it. */
import type { CtoConversationState, CtoSubmission } from '../../../shared/cto.ts';

/**
 * The keys also decide what counts as pending: `pendingBubbles` skips a submission whose status
 * isn't among them, so a label added here brings rows with it.
 */
const PENDING_LABELS = new Map([
  ['queued', 'Queued — after the current turn'],
  ['dispatching', 'Sending…'],
  ['accepted', 'Delivered'],
  ['unknown', 'Outcome unknown — reconciling'],
  ['cancel_requested', 'Cancel requested — held until reconciled'],
  ['interrupt_pending', 'Interrupt pending'],
]);

/**
 * None of these has a pending label, so `submissionStatusLabel` would give the bare status for
 * them, such as "failed".
 */
export const isFinished = ({ status }: CtoSubmission): boolean =>
  ['completed', 'interrupted', 'cancelled', 'failed'].includes(status);
const isHold = ({ status }: CtoSubmission) => status === 'interrupt_pending' || status === 'cancel_requested';
const isWaiting = ({ status }: CtoSubmission) => status === 'queued' || status === 'dispatching';

/**
 * All three must match. An abort that was refused isn't uncertain, though it too makes the running
 * turn unstoppable in `summarizeQueue`.
 */
export const isUncertainAbort = ({ status, abortState, abortOutcomeReason }: CtoSubmission): boolean =>
  status === 'interrupt_pending' &&
  abortState === 'uncertain' &&
  abortOutcomeReason === 'abort_outcome_unknown';

/**
 * The uncertain abort is asked about first, since its status would otherwise find the plain
 * "Interrupt pending".
 */
export const submissionStatusLabel = (submission: CtoSubmission): string =>
  isUncertainAbort(submission)
    ? 'Abort outcome unknown — admission held for this session'
    : (PENDING_LABELS.get(submission.status) ?? submission.status);

/**
 * Gives an empty list while there is no queue, so callers need no check of their own.
 */
export const humanSends = (queue: CtoConversationState | null): CtoSubmission[] =>
  queue?.submissions.filter(({ origin }) => origin === 'human') ?? [];

/**
 * Looks only at unfinished human sends, last listed first; `reverse` turns the filtered copy, not
 * the queue's own array. Listed as A queued, B accepted, C interrupt_pending, they give B as
 * `active`, A as `waiting`, and both `canInterrupt` and `held` true.
 */
export function summarizeQueue(queue: CtoConversationState | null) {
  const open = humanSends(queue)
    .filter(each => !isFinished(each))
    .reverse();
  const holds = open.filter(isHold);
  const interruptible = open.filter(each => !isHold(each));
  return {
    active: interruptible.find(each => !isWaiting(each)),
    waiting: interruptible.filter(isWaiting),
    canInterrupt: interruptible.length > 0,
    held: holds.length > 0,
    runningTurnUnstoppable: holds.some(
      each => each.status === 'cancel_requested' || each.abortState === 'refused' || isUncertainAbort(each),
    ),
  };
}

export type QueueSummary = ReturnType<typeof summarizeQueue>;

/**
 * Without a hold, either sign of work is enough for "Working". Under a hold, `running` is asked
 * before `runningTurnUnstoppable`: with no turn running there is nothing to interrupt, and only
 * the waiting sends are worth telling of.
 */
export function queueWords(summary: QueueSummary, running: boolean): { placeholder: string; status: string } {
  if (!summary.held) {
    return running || summary.canInterrupt
      ? { placeholder: 'Queue a message after the current turn…', status: 'Working — sends queue up' }
      : { placeholder: 'Message the CTO…', status: '' };
  }
  if (!running) {
    return {
      placeholder: 'Admission is held — sends queue but dispatch nothing until the hold clears',
      status: 'Admission held — queued sends will not dispatch until the hold clears',
    };
  }
  if (summary.runningTurnUnstoppable) {
    return {
      placeholder: 'Admission is held — the running turn can no longer be interrupted',
      status:
        'Admission held — the running turn can no longer be interrupted; queued sends will not dispatch until the hold clears',
    };
  }
  return {
    placeholder: 'Admission is held — the abort is being applied to the running turn',
    status: 'Admission held — the abort is being applied; queued sends will not dispatch until it settles',
  };
}

interface OwnSend {
  id: string;
  text: string;
}

export interface OwnSends {
  /** The first is on its way, and the others follow it one by one. */
  outgoing: readonly OwnSend[];
  /** They may have arrived or not, and the queue doesn't list them. */
  unknownPending: readonly OwnSend[];
  /**
   * Words by submission id, for the rows that come from the queue; without them a row shows the
   * first twelve characters of its id.
   */
  localTexts: ReadonlyMap<string, string>;
  /**
   * Ids that hide a queue row only while its status is "unknown"; once the status changes to
   * another pending one, the row is back.
   */
  dismissed: ReadonlySet<string>;
}

/**
 * A null text leaves the status alone in the row. `retryable` is set only for sends from
 * `unknownPending`, and brings the buttons to retry and dismiss.
 */
export interface PendingBubble {
  key: string;
  text: string | null;
  status: string;
  unknown?: boolean;
  retryable?: boolean;
}

/** `seen` holds the ids of the messages that the transcript has shown. */
export function pendingBubbles(
  queue: CtoConversationState | null,
  { outgoing, unknownPending, localTexts, dismissed }: OwnSends,
  seen: ReadonlySet<string>,
): PendingBubble[] {
  // These come first, in sending order, and the two loops below leave out the ids already drawn
  // from here.
  const rows: PendingBubble[] = outgoing.map(({ id, text }, at) => ({
    key: id,
    text,
    status: at === 0 ? 'Sending…' : 'Waiting — sent after the one above',
  }));
  for (const each of humanSends(queue)) {
    const { id, status, messageID = '' } = each;
    const uncertain = isUncertainAbort(each);
    // A message that the transcript shows needs no row, unless its abort is uncertain: that hold
    // has to stay in view.
    if (!PENDING_LABELS.has(status) || (seen.has(messageID) && !uncertain)) continue;
    if (outgoing.some(each => each.id === id) || (status === 'unknown' && dismissed.has(id))) continue;
    rows.push({
      key: id,
      text: uncertain ? null : (localTexts.get(id) ?? `Submission ${id.slice(0, 12)}…`),
      status: submissionStatusLabel(each),
      unknown: uncertain || status === 'unknown' || status === 'cancel_requested',
    });
  }
  for (const { id, text } of unknownPending) {
    // A send that the queue has already put in a row keeps that one, without the retry button.
    if (rows.some(({ key }) => key === id)) continue;
    rows.push({ key: id, text, status: 'Outcome unknown — reconciling', unknown: true, retryable: true });
  }
  return rows;
}
