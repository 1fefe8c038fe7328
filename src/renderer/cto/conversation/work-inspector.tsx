import type { CtoConversationState } from '../../../shared/cto.ts';
import { classes } from '../../foundation/kit/classes.ts';
import styles from '../panel.module.css';
import { isUncertainAbort, submissionStatusLabel } from './queue.ts';

const LISTED = 20;

/** The admission queue as the box holds it. */
export function WorkInspector({ queue }: { queue: CtoConversationState | null }) {
  if (!queue) return <small>Queue status unavailable…</small>;
  const { counts, binding, submissions, droppedByPolicy: dropped } = queue;
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls.
    <section className={classes(styles.card, styles.inspector)} aria-label="Work inspector" tabIndex={0}>
      <p>
        {counts.queued.human} human queued · {counts.queued.background} background queued ·{' '}
        {counts.unresolved} active · {counts.terminal} done — generation {binding.generation}
        {dropped.length > 0 && ` · ${dropped.length} dropped by the cap policy`}
      </p>
      {submissions.length === 0 && <small>No submissions yet.</small>}
      {submissions
        .slice(-LISTED)
        .reverse()
        .map(each => (
          <small key={each.id} className={styles.row}>
            <code>{each.id.slice(0, 16)}</code>
            <span>{each.origin}</span>
            <span data-status={isUncertainAbort(each) ? 'warn' : each.status}>
              {submissionStatusLabel(each)}
              {each.unknownMs !== undefined && ` · ${Math.round(each.unknownMs / 1000)}s unknown`}
              {each.staleUnknown && ' · stale'}
            </span>
            {each.messageID && <code>msg {each.messageID.slice(0, 8)}</code>}
          </small>
        ))}
      {dropped.length > 0 && (
        <small data-status="warn">
          Dropped by the admission cap — queued background deliveries the cap policy discarded to admit a
          human send. They were never dispatched (their senders may already have been told “queued”).
        </small>
      )}
      {dropped.map(({ id, origin, createdAt }) => (
        <small key={id} data-status="warn">
          <code>{id.slice(0, 16)}</code> {origin} {new Date(createdAt).toLocaleTimeString()} — never ran
        </small>
      ))}
    </section>
  );
}
