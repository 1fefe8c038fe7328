/*
 * Shows how far the history backfill has come, or why it stopped. The record arrives untyped, so
 * its numbers are read defensively and clamped before the percentage and the remaining time are
 * worked out from them.
 */
import { Pill } from '../../foundation/kit/labels.tsx';
import { ProgressBar } from '../../foundation/kit/progress.tsx';
import { formatEta } from '../../rules/format.ts';
import { numOrNull, recordOf } from '../../rules/values.ts';
import styles from '../panel.module.css';

/** How far the agent has come with reading the box's history. */
export function BackfillCard({ backfill, now }: { backfill: unknown; now: number }) {
  const record = recordOf(backfill);
  // Nothing is drawn unless a backfill runs or has stopped.
  if (!record.active && !record.stopped) return null;
  const total = Math.max(0, numOrNull(record.total) ?? 0);
  // Kept between 0 and the total. With no total the upper bound is infinity, as a bound of 0 would
  // wipe out the count.
  const done = Math.min(total || Number.POSITIVE_INFINITY, Math.max(0, numOrNull(record.done) ?? 0));
  const percent = total > 0 ? Math.round((100 * done) / total) : 0;
  // Average time per finished session, times the sessions left: 20 of 80 done in 10 minutes is 30
  // seconds each, so 30 minutes remain. Without a start time the elapsed time is 0, and no ETA
  // shows.
  const eta =
    done > 0 && total > done ? ((now - (numOrNull(record.startedAt) || now)) / done) * (total - done) : 0;
  const withoutTotal = done > 0 ? '100%' : '…';
  return (
    <div className={styles.card}>
      <p className={styles.row}>
        <Pill tone="accent">learning</Pill>
        <b>{record.stopped ? 'Backfill stopped' : 'Backfilling history'}</b>
      </p>
      {record.stopped ? (
        <p>
          {record.reason === 'budget'
            ? `Reached the one-time spend cap at ~${numOrNull(record.stoppedAtDepthDays) ?? 'some'} days of history (${done} of ${total} sessions processed).`
            : 'History backfilling was interrupted.'}
        </p>
      ) : (
        <>
          <p className={styles.between}>
            <span>
              Session {done} of {total} · {total > 0 ? `${percent}%` : withoutTotal}
            </span>
            {eta > 0 && <span>ETA {formatEta(eta)}</span>}
          </p>
          <ProgressBar label="Backfilling history" percent={percent} />
        </>
      )}
      <small>Ask-only while learning — I’ll suggest, not act, until there’s a track record.</small>
    </div>
  );
}
