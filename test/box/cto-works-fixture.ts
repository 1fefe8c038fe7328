/** Seven works in hand, one more than gets a card, and one that is done. */
import type { WorkClaim, WorkInspection, WorkItem } from '../../src/shared/cto.ts';

/**
 * Pairs each work with the inspection that backs up its state: claims, attempts and operations
 * tell how far it got towards its delivery target. Small builders make the claims, so that a merge
 * or a publication looks alike in each work. `busyWorks` puts the list together anew on each call.
 */
export type Work = WorkItem & { inspection: WorkInspection };

/**
 * The claims that name a commit all name this one. OTHER_SHA appears only in the review attempt of
 * `csv`, so that review belongs to a different head.
 */
const SHA = '9f2c41d7be03a6c58e1f70b4d92a3c6e5b8017fa';
const OTHER_SHA = '4be81a09c7d25f3e6a90b1c48d7e2f5a3c60d91b';

/**
 * Several works hold this same object, across calls too, so changing it through one of them
 * changes it for all.
 */
const approved: WorkClaim = { kind: 'independent_review_approved', headSha: SHA, reviewerModel: 'sonnet' };
const merged = (prNumber: number): WorkClaim => ({ kind: 'merged_commit_exists', headSha: SHA, prNumber });
const published = (identity: string, version: string): WorkClaim => ({
  kind: 'artifact_published',
  artifact: { identity, version },
});

/**
 * `keys` is the finished one and sits third, so the list isn't sorted by state. `mailer` is failed
 * and its claims disagree: 2.4.0 is published and expected, but 2.3.1 was observed.
 */
export const busyWorks = (): Work[] => [
  {
    id: 'billing',
    objective: 'Move billing to its own service',
    state: 'running',
    deliveryTarget: { kind: 'deployed', instance: 'staging' },
    inspection: {
      targetLive: true,
      claims: [approved, merged(482)],
      unresolvedReceipts: [{ op: 'work.release' }],
    },
  },
  {
    id: 'csv',
    objective: 'Add CSV export',
    state: 'waiting',
    waitingReason: 'capacity',
    deliveryTarget: { kind: 'pr' },
    inspection: {
      targetLive: true,
      attempts: [{ stage: 'review', status: 'changes_requested', headSha: OTHER_SHA }],
    },
  },
  { id: 'keys', objective: 'Rotate the database keys', state: 'completed', inspection: {} },
  {
    id: 'auth',
    objective: 'Put every route of the storefront behind the new session middleware',
    state: 'needs_decision',
    deliveryTarget: { kind: 'merged', baseBranch: 'main' },
    inspection: {
      targetLive: 'ambiguous',
      claims: [approved],
      operations: [{ op: 'work.merge', status: 'failed', resultCode: 'target_changed' }],
    },
  },
  {
    id: 'mailer',
    objective: 'Ship the mail service',
    state: 'failed',
    deliveryTarget: { kind: 'deployed', instance: 'production' },
    inspection: {
      targetLive: false,
      claims: [
        approved,
        merged(471),
        published('mailer', '2.4.0'),
        { kind: 'target_runs_artifact', expectedVersion: '2.4.0', observedVersion: '2.3.1' },
      ],
    },
  },
  {
    id: 'client',
    objective: 'Publish the billing client',
    state: 'paused',
    deliveryTarget: { kind: 'published', releaseTarget: 'the registry' },
    inspection: { targetLive: true, claims: [approved, merged(479), published('billing-client', '1.1.0')] },
  },
  {
    id: 'refunds',
    objective: 'Decide how refunds are booked',
    state: 'ready',
    deliveryTarget: { kind: 'spec' },
    inspection: {},
  },
  {
    id: 'search',
    objective: 'Speed up the order search',
    state: 'waiting',
    waitingReason: 'dependency',
    deliveryTarget: { kind: 'pr' },
    inspection: { targetLive: true },
  },
];
