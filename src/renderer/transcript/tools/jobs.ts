/** Background jobs as the chat that started them shows them, until their result stands in its transcript. */
import type { DelegateJob } from '../../../shared/box-services.ts';
import type { BackgroundResultPart, Message } from '../../../shared/transcript.ts';
import { failureText } from '../../rules/failures.ts';
import { keepSame } from '../../rules/keep-same.ts';
import { isBackgroundResultPart, partsOf } from '../../rules/parts.ts';
import type { Place } from '../../rules/place.ts';

/** The statuses of a job that goes on. */
const LIVE: readonly string[] = ['running', 'paused'];

/**
 * Only a failed job passes: one whose launchState still says creating or submitting, or one from a
 * command that has no child session.
 */
const failedBeforeStart = (job: DelegateJob): boolean =>
  job.status === 'failed' &&
  (job.launchState === 'creating' ||
    job.launchState === 'submitting' ||
    (job.origin === 'command' && !job.childSessionID));

/**
 * Both fields must agree: a job with another completion owner is never waited for, even while its
 * delivery is pending.
 */
const awaitsDelivery = (job: DelegateJob): boolean =>
  job.completionOwner === 'brelo' && job.completionDelivery === 'pending';

/**
 * A superseded job belongs to no chat, so it gets no card even while it runs.
 */
const belongsTo = (job: DelegateJob, sessionId: string): boolean =>
  job.parentSessionID === sessionId && !job.supersededBy;

/**
 * Holds for the same jobs that cardOf makes a card for, so the two must change together. It
 * doesn't look at the finished keys.
 */
export const isCardCandidate = (job: DelegateJob, sessionId: string): boolean =>
  belongsTo(job, sessionId) && (LIVE.includes(job.status) || awaitsDelivery(job) || failedBeforeStart(job));

/** What the transcript holds results of already. */
interface FinishedKeys {
  jobIds: Set<string>;
  childIds: Set<string>;
}

export function collectFinishedKeys(messages: Message[] | null | undefined): FinishedKeys {
  // With no messages both sets come out empty, and no job counts as finished.
  const results = (messages ?? []).flatMap(partsOf).filter(isBackgroundResultPart);
  // An empty array in flatMap adds nothing, so a missing id stays out of the sets. Were undefined
  // in childIds, each job without a childSessionID would lose its card.
  return {
    jobIds: new Set(results.flatMap(({ jobId }) => jobId || [])),
    childIds: new Set(results.flatMap(({ childSessionId }) => childSessionId || [])),
  };
}

interface CardBase {
  jobId: string;
  name: string | undefined;
  createdAt: number;
}

export type BackgroundCard = CardBase &
  (
    | { kind: 'running'; paused: boolean }
    /** The box can't tell whether the job has started. */
    | { kind: 'uncertain' }
    | { kind: 'failed'; error: string }
    /** Ended; its result is on the way. */
    | { kind: 'settling' }
  );

/**
 * Gives a list of one card or none, so that flatMap drops the jobs that have nothing to show.
 */
function cardOf(job: DelegateJob): BackgroundCard[] {
  const base: CardBase = { jobId: job.id, name: job.name, createdAt: job.createdAt ?? 0 };
  // An uncertain launch goes before the status: a paused job with that launchState shows as
  // uncertain.
  if (LIVE.includes(job.status)) {
    return job.launchState === 'uncertain'
      ? [{ ...base, kind: 'uncertain' }]
      : [{ ...base, kind: 'running', paused: job.status === 'paused' }];
  }
  // Stands before the check for delivery, so a job that failed at launch shows its error even
  // while its delivery is pending.
  if (failedBeforeStart(job)) {
    return [{ ...base, kind: 'failed', error: job.error || 'It failed before it started' }];
  }
  return awaitsDelivery(job) ? [{ ...base, kind: 'settling' }] : [];
}

/**
 * A match on either key removes a job. The filters make a new array, so the sort leaves the
 * caller's jobs in their order; oldest come first, and a job without a time counts as 0.
 */
export const deriveBackgroundCards = (
  jobs: DelegateJob[],
  sessionId: string,
  finished: FinishedKeys,
): BackgroundCard[] =>
  jobs
    .filter(job => belongsTo(job, sessionId))
    .filter(job => !finished.jobIds.has(job.id) && !finished.childIds.has(job.childSessionID))
    .sort((a, b) => (a.createdAt ?? 0) - (b.createdAt ?? 0))
    .flatMap(cardOf);

/** By the id of the message that the cards stand under. */
export type CardAnchors = Map<string, BackgroundCard[]>;

/** Each card stands under the last row that is older than the job, else under the first. */
export function anchorBackgroundCards(
  cards: BackgroundCard[],
  rows: Message[],
  previous?: CardAnchors | null,
): CardAnchors {
  const anchors: CardAnchors = new Map();
  for (const card of cards) {
    // With rows created at 10, 20 and 30, a card of 25 stands under the second, and one of 5 falls
    // back to the first. A row without a time counts as infinitely late and is passed over.
    const row =
      rows.findLast(({ info }) => (info.time?.created ?? Number.POSITIVE_INFINITY) <= card.createdAt) ??
      rows[0];
    // Without rows there is nothing to stand under, and the card is left out.
    if (row) anchors.set(row.info.id, [...(anchors.get(row.info.id) ?? []), card]);
  }
  // Writing to a key that the map already has adds no entry, so the loop may change the map it
  // walks.
  for (const [id, list] of anchors) anchors.set(id, keepSame(previous?.get(id), list));
  return anchors;
}

type OpenJobResult = { ok: true } | { ok: false; error: string };

const OPEN_FAILED = "Couldn't open the session";

/** Never rejects: the card shows what went wrong. */
export async function openJobSession(
  jobId: string,
  steps: {
    /** Asks the box to show the job's chat, in a new window if need be. */
    open: (jobId: string) => Promise<unknown>;
    select: (place: Place) => Promise<unknown>;
  },
): Promise<OpenJobResult> {
  let reply: { ok?: unknown; error?: unknown; tmuxSession?: unknown; windowIndex?: unknown } | null;
  try {
    // The cast checks nothing, so each field is tested below before it is used.
    reply = (await steps.open(jobId)) as typeof reply;
  } catch (error) {
    return { ok: false, error: failureText(error, OPEN_FAILED) };
  }
  if (reply?.ok === false) return { ok: false, error: String(reply.error || OPEN_FAILED) };
  // A null reply, a missing ok, or an index such as 1.5 or "1" ends here, before select is called.
  if (reply?.ok !== true || typeof reply.tmuxSession !== 'string' || !Number.isInteger(reply.windowIndex)) {
    return { ok: false, error: `${OPEN_FAILED} — the box gave an unexpected answer` };
  }
  try {
    // The await keeps a rejection inside this try, which has a message of its own: by now the box
    // has opened the job.
    await steps.select({ project: reply.tmuxSession, window: reply.windowIndex as number });
    return { ok: true };
  } catch (error) {
    return { ok: false, error: failureText(error, "Couldn't switch to the session") };
  }
}

export const NEEDS_DECISION_LABEL = 'Needs a decision';

export function resultTone(
  state: string | undefined,
  endedBlocked: boolean | undefined,
): 'ok' | 'warn' | 'danger' | 'neutral' {
  // Goes before the state, so a job that completed but ended blocked still warns.
  if (endedBlocked) return 'warn';
  if (state === 'completed' || state === 'done') return 'ok';
  return state === 'failed' ? 'danger' : 'neutral';
}

export function resultStateLabel(state: string | undefined, endedBlocked: boolean | undefined): string {
  if (endedBlocked) return NEEDS_DECISION_LABEL;
  // Other states show as they are, such as "failed"; an empty or missing one reads "finished".
  return state === 'completed' ? 'done' : state || 'finished';
}

/**
 * An empty name counts as none: agent "explore" then gives "explore subagent".
 */
export const resultTitle = ({ name, agent }: BackgroundResultPart): string =>
  name || (agent ? `${agent} subagent` : 'Background session');
