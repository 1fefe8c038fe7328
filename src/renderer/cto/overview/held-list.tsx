/** The suggestions that stayed below the agent's bar, for the user to judge. */
import { useState } from 'react';
import type { HeldSuggestion } from '../../../shared/cto.ts';
import { boxApi } from '../../foundation/api.ts';
import { Button } from '../../foundation/kit/buttons.tsx';
import { Modal } from '../../foundation/kit/dialogs.tsx';
import { MetaBadge } from '../../foundation/kit/labels.tsx';
import { failureText } from '../../rules/failures.ts';
import { attempt } from '../attempt.ts';
import { heldModalShowsError } from '../cto.ts';
import { tellFailure } from '../details/telling.ts';
import { relativeTime } from '../details/wording.ts';
import styles from '../panel.module.css';
import { ActionButton } from './pieces.tsx';

/**
 * Keeps the held list's state apart from the modal, whose props are this hook's result plus `now`.
 * Whoever calls the hook can thus open the list from elsewhere in the page.
 */
export function useHeldList() {
  const [open, setOpen] = useState(false);
  const [rows, setRows] = useState<HeldSuggestion[]>([]);
  const [loadError, setLoadError] = useState<string | null>(null);

  // Lets a failure through to its caller and changes no state then, so the rows from the last good
  // read stay. The rows are also returned, because `judge` has to test the fresh list before the
  // next render.
  async function read() {
    const list = await boxApi().ctoHeldList();
    setRows(list.rows);
    setLoadError(null);
    return list.rows;
  }
  // Ends normally even when the read fails, having told the failure twice: in the modal and in a
  // toast.
  const refresh = () =>
    read().catch(error => {
      // No "Couldn't load" here, as the modal puts those words before the reason itself; the toast
      // below stands alone and needs them.
      setLoadError(failureText(error));
      tellFailure(failureText(error, "Couldn't load held suggestions"));
    });
  // Opens after the read has settled, so the modal doesn't first claim that nothing is held. A
  // failed read opens it too, with the error and a Retry.
  const openHeld = () => refresh().then(() => setOpen(true));
  // Sends one verdict and takes the row out once it is done.
  async function judge(id: string, verdict: 'accept' | 'dismiss') {
    // `isDone` holds when the freshly read list no longer has this id; an empty list passes as
    // well.
    const done = await attempt(
      `${verdict} held suggestion`,
      () => boxApi().ctoHeldVerdict({ id, verdict }),
      { thrown: `${verdict} the held suggestion` },
      { reload: read, isDone: held => held.every(row => row.id !== id) },
    );
    // Filters the rows as they are by now, not as they were at the press, so a row judged or a
    // list read in the meantime isn't undone.
    if (done) setRows(held => held.filter(row => row.id !== id));
  }
  return { open, rows, loadError, openHeld, refresh, judge, close: () => setOpen(false) };
}

/**
 * Draws what the hook holds and keeps no state of its own, so closing and reopening loses no rows.
 */
export function HeldListModal({
  open,
  rows,
  loadError,
  refresh,
  judge,
  close,
  now,
}: ReturnType<typeof useHeldList> & { now: number }) {
  // Decided from the error together with the row count, since rows from an earlier read may still
  // be there to judge.
  const failed = heldModalShowsError({ loadError, rowCount: rows.length });
  // A score of 0.456 shows as 46%. A row without a time is taken as of now and reads "<1m". When
  // the list is empty because the read failed, "Nothing held back." is left out, as it would not
  // be known.
  return (
    <Modal open={open} tall size="lg" label="Held suggestions" onDismiss={close} ignoresEscape>
      <div className={styles.held}>
        <div className={styles.between}>
          <h2 className={styles.row}>
            <b>Held suggestions</b> <MetaBadge>{rows.length}</MetaBadge>
          </h2>
          <Button tone="ghost" size="sm" onClick={close}>
            Close
          </Button>
        </div>
        <p>Suggestions the CTO held back below its bar — accept or dismiss so it learns.</p>
        <div className={styles.heldRows}>
          {rows.map(row => (
            <div key={row.id} className={styles.pending}>
              <div className={styles.grow}>
                <p>{row.text}</p>
                <small>
                  {row.class} · {Math.round(row.score * 100)}% · {row.reason} ·{' '}
                  {relativeTime(row.ts ?? now, now)}
                </small>
              </div>
              <ActionButton size="sm" act={() => judge(row.id, 'accept')}>
                Accept
              </ActionButton>
              <ActionButton size="sm" tone="ghost" act={() => judge(row.id, 'dismiss')}>
                Dismiss
              </ActionButton>
            </div>
          ))}
        </div>
        {failed && (
          <p role="alert" className={styles.failure}>
            Couldn’t load held suggestions: {loadError}
            <ActionButton size="sm" act={refresh}>
              Retry
            </ActionButton>
          </p>
        )}
        {rows.length === 0 && (
          <p className={styles.between}>
            <span>{!failed && 'Nothing held back.'}</span>
            <ActionButton size="sm" act={refresh}>
              Refresh
            </ActionButton>
          </p>
        )}
      </div>
    </Modal>
  );
}
