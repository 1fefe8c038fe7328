/** Where a work stands, stage by stage, from the evidence that the box holds of it. */
import type {
  OperationReceipt,
  WorkAttempt,
  WorkClaim,
  WorkInspection,
  WorkItem,
} from '../../../shared/cto.ts';
import { listOf, numOrNull, recordOf, recordsIn, textIn } from '../../rules/values.ts';

/** A record as it has come from the box: any of its fields may be missing, or of another kind. */
export type Unchecked<Fields> = { [Name in keyof Fields]?: unknown };

/**
 * `status` picks the word and the tone of a row; the other fields are extra text, and an empty
 * string counts the same as a missing one.
 */
export interface Stage {
  status:
    | 'not-needed'
    | 'not-started'
    | 'pending'
    | 'reviewing'
    | 'running'
    | 'blocked'
    | 'failed'
    | 'approved'
    | 'merged'
    | 'published'
    | 'verified';
  detail?: string;
  sha?: string;
  note?: string;
}

/** The states that get a card. */
export const STATE_LABELS = new Map<unknown, string>([
  ['ready', 'Ready'],
  ['running', 'Running'],
  ['waiting', 'Parked'],
  ['paused', 'Paused'],
  ['needs_decision', 'Needs a decision'],
  ['failed', 'Failed'],
]);

/**
 * Used only while the work's state is `waiting`; `deriveWorkCard` has a general text for a reason
 * that isn't listed.
 */
const WAITING_REASON_DETAIL = new Map<unknown, string>([
  ['dependency', 'parked behind a dependency'],
  ['capacity', 'parked — no free worker slot right now'],
  ['provider', 'parked — waiting on a provider'],
  ['external', 'parked — waiting on something outside this project (CI, review service, a human)'],
  ['reconcile', 'parked — waiting to be reconciled'],
]);

/**
 * A live target has an empty text, which differs from a value that isn't listed: that one is
 * reported as unknown.
 */
const LIVENESS = new Map<unknown, string>([
  [true, ''],
  [false, "the work's target session is not live right now"],
  [
    'ambiguous',
    "ambiguous: more than one session matches the work's target — identify it before acting on this work",
  ],
]);

/**
 * A code that isn't listed is quoted in the general text of `mergeStage`.
 */
const MERGE_REFUSALS = new Map<unknown, string>([
  [
    'target_changed',
    'the head moved between the gate read and the merge (matching-head precondition) — re-review is required',
  ],
  ['policy_blocked', 'the merge gate refused this work (required checks or policy not satisfied)'],
]);

const REVIEWING: Stage = { status: 'reviewing', detail: 'an independent review is running' };

/**
 * The place is added only when it is a text that isn't empty: `merged` with the base branch `main`
 * reads "merged into main", and without one just "merged".
 */
function targetLabel({
  kind,
  baseBranch,
  releaseTarget,
  instance,
}: Unchecked<NonNullable<WorkItem['deliveryTarget']>>): string {
  const at = (word: string, place: unknown) => (textIn(place) ? `${kind} ${word} ${place}` : `${kind}`);
  if (kind === 'spec') return 'a settled spec document';
  if (kind === 'pr') return 'a pull request';
  if (kind === 'merged') return at('into', baseBranch);
  if (kind === 'published') return at('to', releaseTarget);
  return kind === 'deployed' ? at('to', instance) : 'unspecified target';
}

/**
 * Gathers the lookups that the four stages share, so that they agree on which evidence counts.
 * Nothing is computed until a stage asks, and fields of the wrong kind are read as missing.
 */
function evidenceOf(work: Unchecked<WorkItem>, inspection: Unchecked<WorkInspection>) {
  // The work's own hash goes before that of the inspection. If neither has one, claims aren't
  // compared by spec at all.
  const hash = textIn(recordOf(work.spec).hash) || textIn(recordOf(inspection.spec).hash);
  // Superseded claims, receipts and attempts are dropped here. The unresolved receipts don't pass
  // through this filter.
  const standing = (list: unknown) => recordsIn(list).filter(({ superseded }) => !superseded);
  // A claim without a usable time sorts as the oldest.
  const time = ({ observedAt }: Unchecked<WorkClaim>) => numOrNull(observedAt) ?? 0;
  const target = textIn(recordOf(work.deliveryTarget).kind);
  return {
    target,
    needsRelease: target === 'published' || target === 'deployed',
    // The newest claim of the kind that was made for the current spec; an approval of an older
    // spec doesn't count. Claims with the same time keep the order of the list. `filter` has made
    // a new array, so sorting in place leaves the inspection as it was.
    liveClaim: (kind: string): Unchecked<WorkClaim> | undefined =>
      standing(inspection.claims)
        .filter(claim => claim.kind === kind && (!hash || claim.specHash === hash))
        .sort((a, b) => time(b) - time(a))[0],
    // The last in the order of the list, not by time, so it relies on later receipts coming later.
    // After `failed` and then `ok`, the `ok` one counts.
    latestReceipt: (op: string): Unchecked<OperationReceipt> | undefined =>
      standing(inspection.operations).findLast(each => each.op === op),
    // An operation that has begun and whose outcome isn't settled. Stages ask this before they
    // look at receipts or attempts, so a retry shows as running rather than as the failure before
    // it.
    unresolvedOp: (op: string) => recordsIn(inspection.unresolvedReceipts).some(each => each.op === op),
    latestAttempt: (stage: string): Unchecked<WorkAttempt> | undefined =>
      standing(inspection.attempts).findLast(each => each.stage === stage),
  };
}

type Evidence = ReturnType<typeof evidenceOf>;

const codeOf = ({ resultCode }: Unchecked<OperationReceipt>) => textIn(resultCode) || 'unknown reason';

/**
 * A live approval decides first, then a review under way, then the last attempt. An attempt alone
 * never gives `approved`.
 */
function reviewStage({ liveClaim, unresolvedOp, latestAttempt }: Evidence): Stage {
  // Claims and attempts name the reviewed head and the reviewer in the same fields, so one reader
  // serves both.
  const by = ({ headSha, reviewerModel }: Unchecked<WorkClaim | WorkAttempt>) => ({
    sha: textIn(headSha),
    note: textIn(reviewerModel) && `reviewer ${reviewerModel}`,
  });
  const claim = liveClaim('independent_review_approved');
  if (claim) return { status: 'approved', detail: textIn(claim.note), ...by(claim) };
  if (unresolvedOp('work.review')) return REVIEWING;
  const attempt = latestAttempt('review');
  if (!attempt) return { status: 'not-started' };
  // The attempt's own note goes before the general reason.
  const blocked = (why: string): Stage => ({
    status: 'blocked',
    detail: textIn(attempt.note) || why,
    ...by(attempt),
  });
  switch (attempt.status) {
    case 'failed':
    case 'stopped':
    case 'missing':
      return blocked('the review attempt did not complete');
    case 'changes_requested':
      return blocked('the reviewer requested changes');
    // Reached only when no live claim backs the approval, for example because it was superseded or
    // belongs to another spec.
    case 'approved':
      return {
        status: 'reviewing',
        detail: 'an earlier approval was invalidated — re-review is pending',
        ...by(attempt),
      };
    case 'dispatching':
    case 'running':
      return { ...REVIEWING, ...by(attempt) };
    // A status not known here counts as not started, but the head and the reviewer still show.
    default:
      return { status: 'not-started', ...by(attempt) };
  }
}

/**
 * Goes from the strongest evidence to the weakest: the recorded commit, a gate under way, the last
 * receipt, and only then what the target asks for.
 */
function mergeStage({ liveClaim, unresolvedOp, latestReceipt, target, needsRelease }: Evidence): Stage {
  const claim = liveClaim('merged_commit_exists');
  if (claim)
    return {
      status: 'merged',
      sha: textIn(claim.headSha),
      note: claim.prNumber ? `PR #${claim.prNumber}` : '',
    };
  if (unresolvedOp('work.merge')) return { status: 'running', detail: 'the merge gate is running' };
  const receipt = latestReceipt('work.merge');
  // `policy_blocked` gets its own sentence, another code is quoted in brackets, and a missing one
  // reads "unknown reason".
  if (receipt?.status === 'failed') {
    return {
      status: 'blocked',
      detail: MERGE_REFUSALS.get(receipt.resultCode) ?? `the merge failed (${codeOf(receipt)})`,
    };
  }
  // A receipt that hasn't failed isn't enough for `merged`: that takes the claim of the commit.
  if (receipt)
    return { status: 'running', detail: 'the merge gate passed — the merge commit is not recorded yet' };
  // Asked after the evidence, so a work meant to end at a pull request still shows a merge that
  // did happen.
  if (target === 'spec' || target === 'pr') return { status: 'not-needed' };
  return {
    status: 'pending',
    detail: target === 'merged' || needsRelease ? 'waiting for the merge gate' : '',
  };
}

/**
 * The claim goes before the receipt here too, so a failed release doesn't hide an artifact that is
 * recorded as published.
 */
function releaseStage({ liveClaim, unresolvedOp, latestReceipt, needsRelease }: Evidence): Stage {
  const claim = liveClaim('artifact_published');
  const receipt = latestReceipt('work.release');
  // Not needed only if the target doesn't ask for it and there is no claim or receipt of one
  // either.
  if (!needsRelease && !claim && !receipt) return { status: 'not-needed' };
  if (claim) {
    const { identity, version } = recordOf(claim.artifact);
    // Identity `app` and version `2` give "app@2"; if one is missing, the other stands without the
    // sign.
    const note = [identity, version].filter(Boolean).join('@');
    return {
      status: 'published',
      detail: 'the pipeline reported the artifact published (pipeline claim)',
      note,
    };
  }
  if (unresolvedOp('work.release')) return { status: 'running', detail: 'the release pipeline is running' };
  if (!receipt) return { status: 'pending' };
  return receipt.status === 'failed'
    ? { status: 'failed', detail: `the release failed (${codeOf(receipt)})` }
    : {
        status: 'running',
        detail: 'the release pipeline passed — the published artifact is not recorded yet',
      };
}

/**
 * Verified takes two claims: that the target runs the artifact, and that the acceptance checks
 * were recorded. Receipts and operations under way matter only while the first is missing.
 */
function verifyStage({ liveClaim, unresolvedOp, latestReceipt, needsRelease }: Evidence): Stage {
  const runs = liveClaim('target_runs_artifact');
  const acceptance = liveClaim('acceptance_checks_passed');
  const receipt = latestReceipt('work.verify');
  if (!needsRelease && !runs && !acceptance && !receipt) return { status: 'not-needed' };
  if (runs) {
    // Both values must be there to differ. An expected version that nobody has observed yet is no
    // mismatch.
    const differ = (a: unknown, b: unknown) => a && b && a !== b;
    // Comes before the checks, because checks that passed against another commit or version prove
    // nothing about this one.
    if (differ(runs.observedSha, runs.expectedSha) || differ(runs.observedVersion, runs.expectedVersion)) {
      return { status: 'failed', detail: 'the artifact the target runs does not match the published one' };
    }
    if (!acceptance) {
      return {
        status: 'pending',
        detail: 'the target is running the artifact — acceptance checks not recorded yet',
      };
    }
    // Only an explicit `false` fails the stage: an empty list, or a check without a result,
    // doesn't.
    return listOf(acceptance.checks).some(check => recordOf(check).passed === false)
      ? { status: 'failed', detail: 'acceptance checks on the target did not all pass' }
      : { status: 'verified' };
  }
  if (unresolvedOp('work.verify'))
    return { status: 'running', detail: 'verification on the target is running' };
  if (receipt?.status === 'failed')
    return { status: 'failed', detail: `verification failed (${codeOf(receipt)})` };
  // Passed checks alone end up here or below, as pending at best, since nothing says what the
  // target runs.
  if (liveClaim('artifact_published'))
    return { status: 'pending', detail: 'published — not yet verified on the target' };
  return receipt
    ? { status: 'running', detail: 'verification passed — the observation is not recorded yet' }
    : { status: 'pending' };
}

/**
 * Turns unchecked records into a card that can be shown as it is. Without an inspection the stages
 * rest on the target alone: for `merged` the review is not started, the merge pending, and release
 * and verify not needed.
 */
export function deriveWorkCard(work: Unchecked<WorkItem>, inspection: Unchecked<WorkInspection> = {}) {
  const evidence = evidenceOf(work, inspection);
  // Only `false` and `ambiguous` put the target in doubt. An unknown liveness has its text but no
  // warning.
  const { targetLive } = inspection;
  return {
    workId: textIn(work.id),
    title: textIn(work.objective).trim() || textIn(work.id),
    state: textIn(work.state),
    waitingReasonDetail:
      work.state === 'waiting'
        ? (WAITING_REASON_DETAIL.get(work.waitingReason) ?? 'parked (reason recorded on the work)')
        : '',
    deliveryTargetLabel: targetLabel(recordOf(work.deliveryTarget)),
    targetInDoubt: targetLive === false || targetLive === 'ambiguous',
    targetLiveDetail: LIVENESS.get(targetLive) ?? 'target liveness is unknown (its source could not be read)',
    review: reviewStage(evidence),
    merge: mergeStage(evidence),
    release: releaseStage(evidence),
    verify: verifyStage(evidence),
  };
}

/**
 * Taken from the function, so a field added there reaches the components without a second list to
 * keep.
 */
export type WorkCard = ReturnType<typeof deriveWorkCard>;
