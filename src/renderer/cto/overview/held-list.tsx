/** The suggestions that stayed below the agent's bar, for the user to judge. */
import { useState } from 'react';
import type { HeldSuggestion } from '../../../shared/cto.ts';
import { boxApi } from '../../foundation/api.ts';
import { Button, LINK_BTN } from '../../foundation/kit/buttons.tsx';
import { Modal } from '../../foundation/kit/dialogs.tsx';
import { MetaBadge } from '../../foundation/kit/labels.tsx';
import { failureText } from '../../rules/failures.ts';
import { heldIn } from '../answers.ts';
import { heldModalShowsError } from '../cto.ts';
import { tellFailure } from '../details/telling.ts';
import { relativeTime } from '../details/wording.ts';
import styles from '../panel.module.css';
import { attempt } from './attempt.ts';
import { ActionButton } from './pieces.tsx';

export function HeldReview({ now }: { now: number }) {
  const [open, setOpen] = useState(false);
  const [rows, setRows] = useState<HeldSuggestion[]>([]);
  const [loadError, setLoadError] = useState<string | null>(null);

  async function openHeld() {
    try {
      setRows(heldIn((await boxApi().ctoHeldList()).rows));
      setLoadError(null);
    } catch (error) {
      setLoadError(failureText(error));
      tellFailure(failureText(error, "Couldn't load held suggestions"));
    }
    setOpen(true);
  }
  async function judge(id: string, verdict: 'accept' | 'dismiss') {
    const done = await attempt(`${verdict} held suggestion`, () => boxApi().ctoHeldVerdict({ id, verdict }));
    if (done) setRows(held => held.filter(row => row.id !== id));
  }

  return (
    <>
      <button type="button" className={LINK_BTN} onClick={openHeld}>
        review →
      </button>
      <Modal open={open} size="lg" label="Held suggestions" onDismiss={() => setOpen(false)}>
        <div className={styles.held}>
          <div className={styles.between}>
            <h2 className={styles.row}>
              <b>Held suggestions</b> <MetaBadge>{rows.length}</MetaBadge>
            </h2>
            <Button tone="ghost" size="sm" onClick={() => setOpen(false)}>
              Close
            </Button>
          </div>
          <p>Suggestions the CTO held back below its bar — accept or dismiss so it learns.</p>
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
          {heldModalShowsError({ loadError, rowCount: rows.length }) ? (
            <p role="alert" className={styles.failure}>
              Couldn’t load held suggestions: {loadError}
              <ActionButton size="sm" act={openHeld}>
                Retry
              </ActionButton>
            </p>
          ) : (
            rows.length === 0 && (
              <p className={styles.between}>
                Nothing held back.
                <ActionButton size="sm" act={openHeld}>
                  Refresh
                </ActionButton>
              </p>
            )
          )}
        </div>
      </Modal>
    </>
  );
}
