/** What the box's usage forecasts and the providers' windows say about tonight. */
import type { QuotaPayload } from '../../../shared/background-work.ts';
import { isFiniteNum, isNonEmptyText, isObj, listOf, recordOf, textIn } from '../../rules/values.ts';

/**
 * Counted over all providers together, not for each one.
 */
const WINDOW_NOTES_MAX = 6;

const quotaRows = (budget: QuotaPayload | null) => Object.values(recordOf(budget?.quota)).filter(isObj);

/**
 * Takes the largest reserve among the rows that have a window: 0.1 and 0.25 give 0.25. A reserve
 * may be a number or text that starts with one; others turn into NaN and are dropped. Null when
 * none is left.
 */
export function bindingReserveFrac(budget: QuotaPayload | null): number | null {
  const reserves = quotaRows(budget)
    .filter(({ mode }) => mode !== 'windowless')
    .map(({ reserve }) => Number.parseFloat(String(reserve)))
    .filter(isFiniteNum);
  return reserves.length > 0 ? Math.max(...reserves) : null;
}

function formatResetNote(resetsAt: unknown, now: number): string | null {
  if (!isFiniteNum(resetsAt)) return null;
  if (resetsAt <= now) return 'resetting…';
  // Rounded to minutes first, so 59.6 minutes become 60 and read as 1h, not 60m.
  const minutes = Math.round((resetsAt - now) / 60_000);
  return minutes < 60 ? `resets in ${minutes}m` : `resets in ${Math.round(minutes / 60)}h`;
}

/**
 * A window without a label goes by its kind, then by the word window. Without a reset time that
 * part is left out along with its dot.
 */
export const providerWindowNotes = (snapshots: unknown, now: number): string[] =>
  listOf(snapshots)
    .filter(isObj)
    .filter(({ provider }) => isNonEmptyText(provider))
    .flatMap(({ provider, windows }) =>
      listOf(windows)
        .filter(isObj)
        .map(({ label, kind, resetsAt }) =>
          [provider, textIn(label) || textIn(kind) || 'window', formatResetNote(resetsAt, now)]
            .filter(Boolean)
            .join(' · '),
        ),
    )
    .slice(0, WINDOW_NOTES_MAX);

/**
 * The error is a fraction, so 0.12 is written as 12%. Rows without a provider or a figure are
 * skipped.
 */
export const forecastAccuracyRows = (budget: QuotaPayload | null): string[] =>
  quotaRows(budget).flatMap(({ provider, mape14 }) =>
    isNonEmptyText(provider) && isFiniteNum(mape14) ? [`${provider} · ${Math.round(mape14 * 100)}%`] : [],
  );
