import { useState } from 'react';
import type { CardOption, NeedsYouCard } from '../../../shared/cto.ts';
import { boxApi } from '../../foundation/api.ts';
import { Button } from '../../foundation/kit/buttons.tsx';
import { Modal, Question } from '../../foundation/kit/dialogs.tsx';
import { useAction } from '../../foundation/use-action.ts';
import { textIn } from '../../rules/values.ts';
import { runnableSuggestionOption } from '../cto.ts';
import styles from '../panel.module.css';
import { attempt } from './attempt.ts';
import { ActionButton, Detail } from './pieces.tsx';
import { acceptSuggestion } from './run-suggestion.ts';

export function SuggestionCard({
  card,
  refreshCards,
}: {
  card: NeedsYouCard;
  refreshCards: () => Promise<void>;
}) {
  const { id, title, why, evidence, cls, score } = card;
  const [evidenceOpen, setEvidenceOpen] = useState(false);
  const [asking, setAsking] = useState<CardOption | null>(null);
  const accept = useAction(null, async (option: CardOption) => {
    setAsking(null);
    if (await acceptSuggestion(card, option)) await refreshCards();
  });
  const dismiss = () =>
    attempt(
      'dismiss',
      () => boxApi().ctoVerdict({ subject: { type: 'suggestion', id }, verdict: 'dismiss' }),
      {
        unknown: 'unknown error',
      },
    ).then(refreshCards);
  return (
    <div className={styles.card}>
      <div className={styles.row}>
        <b className={styles.grow}>{title}</b>
        <ActionButton tone="ghost" size="sm" ariaLabel={`Dismiss suggestion: ${title}`} act={dismiss}>
          Dismiss
        </ActionButton>
      </div>
      {why && <p>{why}</p>}
      <div className={styles.wrap}>
        {card.options.filter(runnableSuggestionOption).map((option, index) => (
          <Button
            key={index}
            tone="default"
            ariaDisabled={accept.busy}
            onClick={() => (option.action.type === 'config-change' ? setAsking(option) : accept.run(option))}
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
        <Modal label={`Confirm config change: ${asking.label}`} onDismiss={() => setAsking(null)}>
          <Question
            title="Apply config change?"
            body={
              <div className={styles.stack}>
                <p>“{title}”</p>
                <Detail text={textIn(asking.action.payload.diff, '…')} />
              </div>
            }
          >
            <Button tone="default" onClick={() => setAsking(null)}>
              Cancel
            </Button>
            <Button tone="primary" onClick={() => accept.run(asking)}>
              Apply
            </Button>
          </Question>
        </Modal>
      )}
    </div>
  );
}
