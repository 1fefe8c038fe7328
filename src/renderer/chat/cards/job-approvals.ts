/**
 * Background jobs that wait for the user's leave to start. The box is asked for them again and again, so two counters
 * keep its late answers from undoing what has happened since.
 */
import { useEffect, useMemo } from 'react';
import { createStore } from 'zustand/vanilla';
import type { DelegateApproval, PermissionRule } from '../../../shared/box-services.ts';
import type { Stop } from '../../../shared/bridge.ts';
import { boxApi } from '../../foundation/api.ts';
import { ofBox } from '../../foundation/box-left.ts';
import { laterInSight } from '../../foundation/in-sight.ts';
import { isSomebodyInMidText } from '../../foundation/kit/take-focus.ts';
import { useStore } from '../../foundation/store/store.ts';
import { forgetWriting, takeWriting } from '../../foundation/writing.ts';
import { BoxLeftError } from '../../rules/failures.ts';
import { isNonEmptyText } from '../../rules/values.ts';
import {
  APPROVAL_FEEDBACK_COPY,
  type ApprovalDecision,
  type ApprovalOutcome,
  classifyApprovalReply,
  copyTools,
} from './approvals.ts';

const POLL_MS = 3000;

/** Where the access is held that the user gives a job instead of what it asks for. */
export const accessPlace = (approvalId: string): string => `access of job ${approvalId}`;

/** By approval: its decision is on the way, or the rules that the user has given it, for when it shows again. */
export type Decisions = ReadonlyMap<string, 'inflight' | PermissionRule[]>;

/** Its chat may have left the window meanwhile. */
const decisions = ofBox(new Map<string, 'inflight' | PermissionRule[]>());

/** The card that shows stays as it is, with what the user has changed on it. */
function nextPendingApproval({
  current,
  polled,
  decisions,
}: {
  current: DelegateApproval | null;
  polled: readonly DelegateApproval[];
  decisions: Decisions;
}): DelegateApproval | null {
  const next = polled.find(({ id }) => decisions.get(id) !== 'inflight');
  if (!next) return null;
  if (next.id === current?.id) return current;
  const sent = decisions.get(next.id);
  return Array.isArray(sent) ? { ...next, tools: copyTools(sent) } : next;
}

/** Never fails. Says what the card can't, because it is gone. */
async function settleApprovalDecision(
  decision: ApprovalDecision,
  send: () => Promise<unknown>,
): Promise<ApprovalOutcome> {
  const outcome = await send().then(classifyApprovalReply, error =>
    error instanceof BoxLeftError ? 'done' : 'unconfirmed',
  );
  const { pushAppToast } = useStore.getState();
  if (outcome === 'unavailable') {
    const tone = decision === 'approve' ? 'error' : undefined;
    pushAppToast({ tone, message: APPROVAL_FEEDBACK_COPY[`${decision}Unavailable`] });
  } else if (outcome === 'unconfirmed') {
    pushAppToast({ tone: 'error', message: APPROVAL_FEEDBACK_COPY[`${decision}Unconfirmed`] });
  }
  return outcome;
}

interface ApprovalFields {
  approval: DelegateApproval | null;
  error: string | null;
}

export class JobApprovals {
  readonly store = createStore<ApprovalFields>(() => ({ approval: null, error: null }));

  private lastShown: string | undefined;
  /** Goes up when a decision begins and when it has settled. */
  private epoch = 0;
  /** Goes up when the polling begins and when it ends. */
  private generation = 0;

  constructor(
    private readonly sessionId: string,
    private readonly isBeingEdited = () => false,
  ) {}

  /** Asks the box now, and again and again from then on. Returns a function that stops it. */
  start(): () => void {
    const generation = ++this.generation;
    let stop: Stop | undefined;
    const poll = async () => {
      await this.poll();
      if (this.generation === generation) stop = laterInSight(poll, POLL_MS);
    };
    void poll();
    return () => {
      stop?.();
      this.generation += 1;
      this.store.setState({ approval: null });
    };
  }

  async decide(
    decision: ApprovalDecision,
    approval: DelegateApproval,
    rules: PermissionRule[],
  ): Promise<void> {
    const { id } = approval;
    if (decisions.get(id) === 'inflight') return;
    const tools = copyTools(rules);
    const { generation } = this;
    decisions.set(id, 'inflight');
    this.epoch += 1;
    this.store.setState({ approval: null, error: null });

    let refusal: string | null = null;
    const outcome = await settleApprovalDecision(decision, async () => {
      if (decision === 'decline') return boxApi().delegateDecline(id);
      const reply = await boxApi().delegateApprove(id, copyTools(tools));
      if (reply?.ok === false && isNonEmptyText(reply.error)) refusal = reply.error;
      return reply;
    });
    this.epoch += 1;
    if (outcome === 'done' || outcome === 'unavailable') {
      decisions.delete(id);
      forgetWriting(accessPlace(id));
      return;
    }
    decisions.set(id, tools);
    // Else a poll brings it back.
    if (this.generation !== generation || this.store.getState().approval) return;
    const unreached = decision === 'approve' ? "Couldn't reach your box — try again" : null;
    this.show({ ...approval, tools: copyTools(tools) });
    this.store.setState({ error: outcome === 'refused' ? refusal : unreached });
  }

  private async poll(): Promise<void> {
    const { epoch, generation, lastShown } = this;
    const polled = await boxApi()
      .delegatePendingApprovals(this.sessionId)
      .catch(() => null);
    if (this.epoch !== epoch || this.generation !== generation || !Array.isArray(polled)) return;
    const asked = new Set(polled.map(({ id }) => id));
    // The rest of a rule that is being typed would go to the agent. The next poll takes the card away.
    const { approval } = this.store.getState();
    if (approval && !asked.has(approval.id) && this.isBeingEdited()) return;
    // Another device has decided, or the box is starting and asks again in a moment.
    if (lastShown && !asked.has(lastShown) && decisions.get(lastShown) !== 'inflight') {
      const edited = takeWriting<PermissionRule[]>(accessPlace(lastShown));
      if (edited) decisions.set(lastShown, edited);
    }
    this.show(nextPendingApproval({ current: this.store.getState().approval, polled, decisions }));
  }

  private show(approval: DelegateApproval | null): void {
    if (approval && approval.id !== this.lastShown) this.store.setState({ error: null });
    this.lastShown = approval?.id ?? this.lastShown;
    this.store.setState({ approval });
  }
}

const isRuleBeingTyped = (): boolean =>
  isSomebodyInMidText(false) && document.activeElement!.closest('[data-job-rules]') !== null;

/** Only the chat that shows asks, and only where jobs need leave. */
export function useJobApprovals(sessionId: string, isActive: boolean): JobApprovals {
  const approvals = useMemo(() => new JobApprovals(sessionId, isRuleBeingTyped), [sessionId]);
  const chatAutoAllow = useStore(state => state.chatAutoAllow);
  const asks = isActive && !chatAutoAllow;
  useEffect(() => (asks ? approvals.start() : undefined), [approvals, asks]);
  return approvals;
}
