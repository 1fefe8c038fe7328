/*
 * Feeds small pieces of evidence to `deriveWorkCard` and checks the stage that comes out. The work
 * itself stays the same but for its delivery target, so each result is due to the claims, receipts
 * and attempts of its case. `toMatchObject` compares only the fields that a case names.
 */
import { expect, test } from 'vitest';
import type { WorkClaim, WorkInspection } from '../../../shared/cto.ts';
import { deriveWorkCard } from './work-stages.ts';

/**
 * The hash is that of the work in `cardOf`, so a claim counts unless `more` gives it another hash
 * or marks it superseded.
 */
const claim = (kind: string) => (more?: Partial<WorkClaim>) => ({ kind, specHash: 'h', ...more });
const review = claim('independent_review_approved');
const release = claim('artifact_published');
const runs = claim('target_runs_artifact');
const acceptance = claim('acceptance_checks_passed');

/**
 * Something to be deployed needs a release and a verification as well, so no stage is passed over
 * by default.
 */
const cardOf = (inspection: WorkInspection, kind = 'deployed') =>
  deriveWorkCard({ id: 'w', state: 'running', spec: { hash: 'h' }, deliveryTarget: { kind } }, inspection);

// Two cases hang on details. Of the three approvals, `a` has no time and counts as 0, while `b`
// and `c` tie at 2 and keep their order, so `b` wins. An expected version without an observed one
// is no mismatch, and an empty list of checks holds no failure, so that work is verified.
test.each<[string, WorkInspection, object]>([
  [
    'a superseded approval',
    { claims: [review({ superseded: true })], attempts: [{ stage: 'review', status: 'approved' }] },
    { review: { status: 'reviewing', detail: expect.stringContaining('re-review is pending') } },
  ],
  [
    'the approval of another spec',
    { claims: [review({ specHash: 'old' })] },
    { review: { status: 'not-started' } },
  ],
  [
    'the newest claims, the first of them',
    {
      claims: [
        review({ note: 'a' }),
        review({ note: 'b', observedAt: 2 }),
        review({ note: 'c', observedAt: 2 }),
      ],
    },
    { review: { detail: 'b' } },
  ],
  [
    'a merge that passed after it had failed',
    { operations: ['failed', 'ok'].map(status => ({ op: 'work.merge', status })) },
    { merge: { status: 'running' } },
  ],
  [
    'a failed merge without a code',
    { operations: [{ op: 'work.merge', status: 'failed' }] },
    { merge: { status: 'blocked', detail: 'the merge failed (unknown reason)' } },
  ],
  [
    'a release alone',
    { claims: [release({ artifact: { identity: 'app', version: '2' } })] },
    { release: { note: 'app@2' }, verify: { detail: 'published — not yet verified on the target' } },
  ],
  ['passed checks alone', { claims: [acceptance()] }, { verify: { status: 'pending' } }],
  [
    'one version of two, and no checks',
    { claims: [runs({ expectedVersion: '2' }), acceptance({ checks: [] })] },
    { verify: { status: 'verified' } },
  ],
  [
    'passed checks on another commit',
    { claims: [runs({ expectedSha: 'a', observedSha: 'b' }), acceptance()] },
    { verify: { status: 'failed' } },
  ],
  [
    'one failed check',
    { claims: [runs(), acceptance({ checks: [{ passed: true }, { passed: false }] })] },
    { verify: { status: 'failed' } },
  ],
])('%s', (_, inspection, card) => expect(cardOf(inspection)).toMatchObject(card));

// With no evidence at all, the target alone decides.
test('a pull request needs nothing after its review', () => {
  const { merge, release, verify } = cardOf({}, 'pr');
  expect([merge.status, release.status, verify.status]).toEqual(Array(3).fill('not-needed'));
});
