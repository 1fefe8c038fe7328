/*
 * Tells in a line or two how the background work budget stands, for use outside its card. The
 * caller passes in the loading state, and linesOf turns it into an error with an optional retry, a
 * reading note, or a summary with a link to the settings. The component adds the frame and the
 * label.
 */
import { LINK_BTN } from '../../foundation/kit/buttons.tsx';
import styles from './budget.module.css';
import { ChangeBudgetLink } from './budget-link.tsx';
import { shareLine } from './spent-words.ts';
import { summaryLine } from './status-rows.ts';
import type { BudgetLoadState } from './use-background-status.ts';

export const READING_BUDGET = 'Reading the background work budget…';
export const BUDGET_UNREAD = "Couldn't read the background work budget: ";

interface StatusLineProps {
  state: BudgetLoadState;
  onRetry?: () => void;
  /**
   * Adds a line on what these kinds of work used today, if they used anything.
   */
  share?: { workTypes: readonly string[]; noun: string };
  label?: string;
  subject?: string;
}

export function BackgroundStatusLine(props: StatusLineProps) {
  const lines = linesOf(props);
  // When there are no lines the label is left out too, so no heading stands over nothing.
  return (
    lines && (
      <div className={styles.lines}>
        {props.label && <div className={styles.name}>{props.label}</div>}
        {lines}
      </div>
    )
  );
}

function linesOf({ state, onRetry, share, subject }: StatusLineProps) {
  if (state.kind === 'error') {
    return (
      <p role="alert" className={styles.error}>
        {BUDGET_UNREAD + state.message}{' '}
        {onRetry && (
          <button type="button" className={LINK_BTN} onClick={() => onRetry()}>
            Retry
          </button>
        )}
      </p>
    );
  }
  // An unsupported box gives false here, which draws nothing.
  if (state.kind !== 'ok') return state.kind === 'loading' && <p className={styles.info}>{READING_BUDGET}</p>;
  const { status } = state;
  const summary = summaryLine(status, subject);
  const shared = share && shareLine(status, share.workTypes, share.noun);
  // Silent only when there is nothing to tell and no plan or API key is connected. With an account
  // but no summary, the text below says the work is within its budget.
  if (!summary && !shared && status.plans.length + status.payg.providers.length === 0) return null;
  return (
    <>
      <p className={styles[summary?.tone ?? 'info']}>
        {summary?.text ?? 'Background work is within its budget.'} <ChangeBudgetLink />
      </p>
      {shared && <p className={styles.help}>{shared}</p>}
    </>
  );
}
