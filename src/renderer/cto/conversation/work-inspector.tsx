/*
 * Shows the counts, the latest submissions and the dropped deliveries of one queue snapshot. It
 * keeps no state and fetches nothing: what is on screen follows from the `queue` prop, with the
 * wording of a status and the test for an uncertain abort taken from the queue's rules.
 */
import type { CtoConversationState, CtoSubmission } from '../../../shared/cto.ts';
import { classes } from '../../foundation/kit/classes.ts';
import { formatClockTime } from '../../rules/format.ts';
import styles from './conversation.module.css';
import { isUncertainAbort, submissionStatusLabel } from './queue.ts';

/**
 * Applies to the rows only. The counts above them are the queue's own and aren't cut.
 */
const LISTED = 20;

/**
 * A status that isn't named here gets no tone.
 */
const TONES = new Map([
  ['completed', styles.ok],
  ['failed', styles.danger],
  ['unknown', styles.warn],
]);

/**
 * The full text is also the title, since the column may cut it. Ids are shortened for display
 * only.
 */
function SubmissionRow({ submission }: { submission: CtoSubmission }) {
  const { id, origin, status, unknownMs, staleUnknown, messageID } = submission;
  // Parts that don't apply are false or undefined and are filtered out before joining. `unknownMs`
  // is compared with undefined so that 0 still shows: 0 gives "0s unknown", and 12400 gives "12s
  // unknown".
  const text = [
    submissionStatusLabel(submission),
    unknownMs !== undefined && `${Math.round(unknownMs / 1000)}s unknown`,
    staleUnknown && 'stale',
  ]
    .filter(Boolean)
    .join(' · ');
  // An uncertain abort warns whatever its status, so it is asked before the map.
  const tone = isUncertainAbort(submission) ? styles.warn : TONES.get(status);
  return (
    <div className={styles.entry}>
      <code>{id.slice(0, 16)}</code>
      <span>{origin}</span>
      <span className={classes(styles.cut, tone)} title={text}>
        {text}
      </span>
      {messageID && (
        <span>
          msg <code>{messageID.slice(0, 8)}</code>
        </span>
      )}
    </div>
  );
}

/** The admission queue as the box holds it. */
export function WorkInspector({ queue }: { queue: CtoConversationState | null }) {
  // Null means that there is no snapshot, which differs from a queue without submissions.
  if (!queue) return <p className={styles.aside}>Queue status unavailable…</p>;
  const { counts, binding, submissions, droppedByPolicy: dropped } = queue;
  // The end of the list is taken and then reversed, so the last submission stands on top. `slice`
  // has already made a copy, so `reverse` doesn't touch the queue. A dropped entry shows its time
  // only when `createdAt` is above 0.
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls.
    <section className={styles.inspector} aria-label="Work inspector" tabIndex={0}>
      <p className={styles.counts}>
        {counts.queued.human} human queued · {counts.queued.background} background queued ·{' '}
        {counts.unresolved} active · {counts.terminal} done — generation {binding.generation}
        {dropped.length > 0 && ` · ${dropped.length} dropped by the cap policy`}
      </p>
      {submissions.length === 0 && <p>No submissions yet.</p>}
      {submissions
        .slice(-LISTED)
        .reverse()
        .map(each => (
          <SubmissionRow key={each.id} submission={each} />
        ))}
      {dropped.length > 0 && (
        <p className={styles.warn}>
          Dropped by the admission cap — queued background deliveries the cap policy discarded to admit a
          human send. They were never dispatched (their senders may already have been told “queued”).
        </p>
      )}
      {dropped.map(({ id, origin, createdAt }) => (
        <div key={id} className={classes(styles.entry, styles.warn)}>
          <code>{id.slice(0, 16)}</code>
          <span>{origin}</span>
          <span>{createdAt > 0 && `${formatClockTime(createdAt)} — `}never ran</span>
        </div>
      ))}
    </section>
  );
}
