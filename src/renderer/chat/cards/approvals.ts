/** The user's word on a background job that waits to start, and what the box made of it. */
import type { PermissionRule } from '../../../shared/box-services.ts';
import { isNonEmptyText, recordOf } from '../../rules/values.ts';

export type ApprovalDecision = 'approve' | 'decline';

/** "unavailable": nobody waits for the decision any more. "unconfirmed": it may have arrived or not. */
export type ApprovalOutcome = 'done' | 'refused' | 'unavailable' | 'unconfirmed';

export function classifyApprovalReply(reply: unknown): ApprovalOutcome {
  const { ok, error } = recordOf(reply);
  if (ok === true) return 'done';
  if (ok !== false) return 'unconfirmed';
  return isNonEmptyText(error) ? 'refused' : 'unavailable';
}

export const APPROVAL_FEEDBACK_COPY = {
  declineUnavailable:
    'This approval is no longer available. Check background jobs to see whether it was already started.',
  approveUnavailable:
    'This approval is no longer available. Check background jobs before trying to start it again.',
  declineUnconfirmed:
    'Couldn’t confirm that the background job was declined. Check background jobs before trying again.',
  approveUnconfirmed:
    'Couldn’t confirm that the background job was started. Check background jobs before trying again.',
};

/** Whoever holds rules has its own, so that editing them changes nobody else's. Anything but a list is no rules. */
export const copyTools = (tools: readonly PermissionRule[] | undefined): PermissionRule[] =>
  Array.isArray(tools) ? tools.map(({ permission, pattern }) => ({ permission, pattern })) : [];
