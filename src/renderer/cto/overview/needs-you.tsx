/** What stops work until the user answers, and tonight's run while it can still be stopped. */
import type { NeedsYouCard } from '../../../shared/cto.ts';
import { boxApi } from '../../foundation/api.ts';
import { Button } from '../../foundation/kit/buttons.tsx';
import { Modal, Question } from '../../foundation/kit/dialogs.tsx';
import { MetaBadge, Tag } from '../../foundation/kit/labels.tsx';
import { raisePageEvent } from '../../foundation/page-events.ts';
import { formatMoment } from '../../rules/format.ts';
import { attempt } from '../attempt.ts';
import { blockerOptions, countdownRemaining, probeSecretKey } from '../cto.ts';
import { relativeTime } from '../details/wording.ts';
import { Section } from '../frame.tsx';
import styles from '../panel.module.css';
import { ActionButton } from './pieces.tsx';
import { goneFrom, type OverviewData, TONIGHT } from './use-overview.ts';

/**
 * The ways out of the cards into the rest of the window, supplied by the caller so that the
 * sections needn't know how panes are switched.
 */
export interface Ways {
  /** False while another pane hides the panel. Its dialogs, which lie over the whole window, then wait. */
  inFront: boolean;
  /**
   * A blocker may name a session that isn't in here; its answer button then shows the ledger entry
   * instead.
   */
  knownSessions: ReadonlySet<string>;
  onOpenSession: (sessionId: string) => void;
  /**
   * True ends the answer there. False sends the user on to the ledger entry, so the press is not
   * lost.
   */
  onOpenSecrets: (key?: string) => boolean;
  onOpenLedger: () => void;
}

/**
 * What both card sections take; each adds its own props to it.
 */
interface CardsProps extends Pick<OverviewData, 'refreshCards'> {
  cards: NeedsYouCard[];
  now: number;
}

/**
 * A start of 0 means none is known and leaves out the "since" part. Used only from two reports on,
 * so the plural fits.
 */
const reported = (times: number, since: number) =>
  `Reported ${times} times${since > 0 ? ` since ${formatMoment(since)}` : ''}`;

/**
 * Lists the blockers. A card with options gets a button for each; one without gets a single
 * "Answer now", which leads to the place where it can be answered.
 */
export function BlockerSection({
  cards,
  now,
  refreshCards,
  ways,
  onShowEntry,
}: CardsProps & { ways: Ways; onShowEntry: (card: NeedsYouCard) => void }) {
  // Tries the most direct place first: the secrets for a probe, then the card's session, and the
  // ledger entry when neither can be opened.
  function answer(card: NeedsYouCard) {
    const { sourceKind, sessionID: sessionId, body } = card;
    // A probe whose secrets don't open falls through. Its kind is in the list below, so it ends at
    // the ledger entry.
    if (sourceKind === 'probe' && ways.onOpenSecrets(probeSecretKey(body) ?? undefined)) return;
    // Any kind outside these three counts as coming from a session, including kinds added later.
    const ofSession = !['probe', 'inbox', 'health'].includes(sourceKind);
    // All three conditions must hold before the session is opened: the right kind, an id, and a
    // session that is known here.
    if (!ofSession || !sessionId || !ways.knownSessions.has(sessionId)) return onShowEntry(card);
    ways.onOpenSession(sessionId);
    raisePageEvent('brelo-scroll-to-question', { sessionId });
  }

  // Carries out one option of a card. The type alone decides the request; the label only gives the
  // wording.
  function choose({ id }: NeedsYouCard, label: string, type: string) {
    const api = boxApi();
    // Only `resume-cto` resumes; every other type dismisses the card, so a new type needs a branch
    // of its own here.
    const [act, words] =
      type === 'resume-cto'
        ? [() => api.ctoResume(), { done: 'CTO resumed.', unknown: 'resume failed' }]
        : [() => api.ctoCardDismiss(id), { done: 'Card dismissed.', unknown: 'dismiss failed' }];
    return attempt(label.toLowerCase(), act, words, goneFrom(refreshCards, id));
  }

  return (
    <Section bare title="Blocker">
      {cards.map(card => {
        const { id, title, body, pendingSince, repeatCount } = card;
        // The labels serve as React keys below, so within one card they must differ.
        const options = blockerOptions(card.options);
        return (
          <div key={id} className={styles.blocker}>
            <div className={styles.grow}>
              <p className={styles.wrap}>
                <b>{title}</b>
                {pendingSince > 0 && <small>{relativeTime(pendingSince, now)}</small>}
                {repeatCount > 1 && (
                  <MetaBadge title={reported(repeatCount, pendingSince)}>×{repeatCount}</MetaBadge>
                )}
              </p>
              {body && <p className={styles.clamped}>{body}</p>}
            </div>
            {options.map(({ label, type }) => (
              <ActionButton
                key={label}
                ariaLabel={`${label}: ${title}`}
                act={() => choose(card, label, type)}
              >
                {label}
              </ActionButton>
            ))}
            {options.length === 0 && (
              <Button tone="primary" ariaLabel={`Answer now: ${title}`} onClick={() => answer(card)}>
                Answer now <span aria-hidden="true">→</span>
              </Button>
            )}
          </div>
        );
      })}
    </Section>
  );
}

/** For a blocker that has no place where it could be answered. */
export const LedgerFallbackModal = ({
  entry,
  ways,
  onClose,
}: {
  /**
   * The blocker's own card. An empty body is replaced by a fixed line, and a missing source id is
   * dropped without leaving a gap.
   */
  entry: NeedsYouCard;
  /**
   * The modal is open only while `inFront` holds. Hiding the panel closes it without calling
   * `onClose`, so it returns with the panel.
   */
  ways: Ways;
  onClose: () => void;
}) => (
  <Modal open={ways.inFront} label="Ledger entry" onDismiss={onClose}>
    <Question
      title={entry.title}
      body={
        <div className={styles.stack}>
          <p>{entry.body || 'No additional detail.'}</p>
          <small>
            Ledger entry (source {[entry.sourceKind, entry.sourceId].filter(Boolean).join(' ')}) — open the
            full Activity ledger to see it in context.
          </small>
        </div>
      }
    >
      <Button tone="default" onClick={onClose}>
        Close
      </Button>
      <Button tone="primary" onClick={ways.onOpenLedger}>
        Open activity ledger
      </Button>
    </Question>
  </Modal>
);

/**
 * Adds tonight's read, the shared `decide` with its list of running decisions, and the way to the
 * plan.
 */
type VetoProps = CardsProps &
  Pick<OverviewData, 'tonight' | 'decide' | 'deciding'> & { onEditPlan: () => void };

/**
 * Shows tonight's run while it can be cancelled, started at once or edited. Cancelling and
 * starting go through `decide` under the same key, as they are two answers to one question.
 */
export function VetoSection({ cards, now, refreshCards, tonight, decide, deciding, onEditPlan }: VetoProps) {
  const veto = (id: string) => {
    // `as const` keeps the literal types; without it `type` and `class` would widen to plain
    // strings.
    const subject = { type: 'veto-window', id, class: 'queue-tonight' } as const;
    const send = () => boxApi().ctoVerdict({ subject, verdict: 'veto' });
    return attempt('cancel tonight', send, {}, goneFrom(refreshCards, id));
  };
  // Counts as done when the reloaded window is open; a reply without a window does not. The cards
  // and tonight's state are then read again whether or not the start worked, and the button's
  // action lasts until both reads end.
  const runNow = () =>
    attempt(
      'start overnight now',
      () => boxApi().ctoTonightAct({ action: 'run-now' }),
      { done: 'Overnight run starting' },
      { reload: () => boxApi().ctoTonightGet(), isDone: ({ window }) => window?.state === 'open' },
    ).then(() => Promise.all([refreshCards(), tonight.refresh()]));
  // One running decision marks both buttons disabled on every card here, so a cancel and a start
  // don't cross. Edit plan stays usable.
  const isDeciding = deciding.includes(TONIGHT);
  return (
    <Section bare title="Overnight">
      {cards.map(({ id, title, body, dueMs }) => {
        // When this is empty or 0, the tag is left out. Otherwise it shows whole minutes and at
        // least 1: 90 seconds left read "~2m", and 20 seconds read "~1m".
        const left = countdownRemaining(dueMs, now);
        return (
          <div key={id} className={styles.card}>
            <p className={styles.wrap}>
              <b>{title}</b>
              {left && (
                <Tag size="sm" title="Time until the overnight window opens">
                  opens in ~{Math.max(1, Math.round(left / 60_000))}m
                </Tag>
              )}
            </p>
            {body && <p>{body}</p>}
            <div className={styles.wrap}>
              <ActionButton ariaDisabled={isDeciding} act={() => decide(TONIGHT, () => veto(id))}>
                Cancel tonight
              </ActionButton>
              <Button tone="ghost" onClick={onEditPlan}>
                Edit plan
              </Button>
              <ActionButton tone="ghost" ariaDisabled={isDeciding} act={() => decide(TONIGHT, runNow)}>
                Run now instead
              </ActionButton>
            </div>
          </div>
        );
      })}
    </Section>
  );
}
