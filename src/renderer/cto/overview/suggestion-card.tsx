/*
 * Shows one suggestion and carries the user's answer to the box. Accepting and dismissing both run
 * through `decide` under the card's id, and the parent gives that back as `busy`, which disables
 * the buttons. A config change first goes through a dialog that prints the patch, and its Apply
 * joins the same `accept` as the other options. The card doesn't remove itself: it goes when the
 * parent's list no longer has it.
 */
import { memo, useState } from 'react';
import type { CardOption, NeedsYouCard } from '../../../shared/cto.ts';
import { boxApi } from '../../foundation/api.ts';
import { Button } from '../../foundation/kit/buttons.tsx';
import { Modal, Question } from '../../foundation/kit/dialogs.tsx';
import { signsWrittenOut } from '../../rules/direction-signs.ts';
import { attempt } from '../attempt.ts';
import { runnableSuggestionOption } from '../cto.ts';
import styles from '../panel.module.css';
import { Detail } from './pieces.tsx';
import { acceptSuggestion, configPatchIn } from './run-suggestion.ts';
import { goneFrom, type OverviewData } from './use-overview.ts';

interface SuggestionProps extends Pick<OverviewData, 'decide' | 'refreshCards'> {
  card: NeedsYouCard;
  /** A decision on it is under way. */
  busy: boolean;
  inFront: boolean;
}

/**
 * Memoised, so that the parent's regular redraws for the ages skip a card whose props have kept
 * their identity.
 */
export const SuggestionCard = memo(function SuggestionCard({
  card,
  busy,
  inFront,
  decide,
  refreshCards,
}: SuggestionProps) {
  const { id, why, evidence, cls, score } = card;
  const title = signsWrittenOut(card.title);
  const [evidenceOpen, setEvidenceOpen] = useState(false);
  // The config change that awaits a yes; null means no dialog.
  const [asking, setAsking] = useState<CardOption | null>(null);
  const accept = (option: CardOption) =>
    decide(id, async () => {
      // Stands inside the callback, so the dialog closes when `decide` runs the work and not at
      // the press itself.
      setAsking(null);
      await acceptSuggestion(card, option, refreshCards);
    });
  const dismiss = () =>
    decide(id, async () => {
      // `goneFrom` reads the cards again, by which `attempt` can tell whether the box has heard
      // the verdict.
      const send = () => boxApi().ctoVerdict({ subject: { type: 'suggestion', id }, verdict: 'dismiss' });
      await attempt('dismiss', send, { unknown: 'unknown error' }, goneFrom(refreshCards, id));
    });
  // The score is compared with null, so 0 is still shown, as `0%`, and 0.874 as `87%`. The dialog
  // hides while the dashboard isn't in front, but `asking` stays, so it returns with the same
  // option.
  return (
    <div className={styles.card}>
      <div className={styles.row}>
        <b className={styles.grow}>{title}</b>
        <Button
          tone="ghost"
          size="sm"
          hook={styles.flushEnd}
          ariaLabel={`Dismiss suggestion: ${title}`}
          ariaDisabled={busy}
          onClick={dismiss}
        >
          Dismiss
        </Button>
      </div>
      {why && <p>{why}</p>}
      <div className={styles.wrap}>
        {card.options.filter(runnableSuggestionOption).map((option, index) => (
          <Button
            key={index}
            tone="default"
            ariaDisabled={busy}
            onClick={() => (option.action.type === 'config-change' ? setAsking(option) : accept(option))}
          >
            {option.label}
          </Button>
        ))}
      </div>
      <div className={styles.between}>
        {evidence.length > 0 && (
          <button
            type="button"
            className={styles.quiet}
            aria-expanded={evidenceOpen}
            onClick={() => setEvidenceOpen(!evidenceOpen)}
          >
            evidence {evidenceOpen ? '▾' : '▸'} ({evidence.length})
          </button>
        )}
        {cls && score !== null && (
          <small>
            {cls} · {Math.round(score * 100)}%
          </small>
        )}
      </div>
      {evidenceOpen && <Detail text={evidence.join('\n')} />}
      {asking && (
        <Modal
          open={inFront}
          label={`Confirm config change: ${asking.label}`}
          onDismiss={() => setAsking(null)}
        >
          <Question
            title="Apply config change?"
            body={
              <div className={styles.stack}>
                <p>“{title}”</p>
                <Detail
                  text={signsWrittenOut(JSON.stringify(configPatchIn(asking.action.payload), null, 2))}
                />
              </div>
            }
          >
            <Button tone="default" onClick={() => setAsking(null)}>
              Cancel
            </Button>
            <Button tone="primary" onClick={() => accept(asking)}>
              Apply
            </Button>
          </Question>
        </Modal>
      )}
    </div>
  );
});
