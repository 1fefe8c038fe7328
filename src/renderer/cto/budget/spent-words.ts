/** What background work has spent, in words: of a plan, of the API keys' cap, and by kind of work. */
import type { BudgetPlan, BudgetStatus } from '../../../shared/background-work.ts';
import { countOf, formatTokens } from '../../rules/format.ts';
import { isFiniteNum } from '../../rules/values.ts';
import { formatPct, formatUsd } from './amounts.ts';
import { isWeeklyWindow, planName, thisWindow, windowNoun } from './plan-names.ts';

/**
 * These lists are matched exactly against the workType of each entry in shareLine; a type that is
 * missing from its list isn't counted.
 */
export const KNOWLEDGE_WORK_TYPES = [
  'knowledge-capture',
  'curator-notes',
  'curator-rules',
  'curator-skills',
  'knowledge-corrections',
  'knowledge-tidy',
  'knowledge-trial',
];
export const CTO_WORK_TYPES = ['cto-ambient', 'cto-overnight', 'cto-backfill'];

/**
 * Puts the weekly windows first and keeps the given order otherwise. toSorted works on a copy, so
 * the plan held in the status isn't reordered. Null when the plan has no windows.
 */
export function planUsageText(plan: BudgetPlan): string | null {
  const shares = plan.windows
    .toSorted((a, b) => Number(isWeeklyWindow(b)) - Number(isWeeklyWindow(a)))
    .map(window => {
      // Gives text such as: Background work used 3% of your Claude week · 8% of this 5-hour
      // window.
      const phrase = isWeeklyWindow(window)
        ? `your ${planName(plan)} ${windowNoun(window)}`
        : thisWindow(window);
      return `${formatPct(window.bgPct)} of ${phrase}`;
    });
  return shares.length > 0 ? `Background work used ${shares.join(' · ')}` : null;
}

export const spentToday = ({ payg, dailyCapUsd }: BudgetStatus) =>
  `${formatUsd(payg.usdToday)} of ${formatUsd(dailyCapUsd)} today`;

export const paygUsageText = (status: BudgetStatus): string =>
  `${spentToday(status)} · ${formatUsd(status.payg.usdMonth)} this month`;

export function shareLine(
  { byWork }: BudgetStatus,
  workTypes: readonly string[],
  noun: string,
): string | null {
  // Entries without a finite figure are skipped, as one of them would turn the whole sum into NaN.
  const sum = (field: 'calls' | 'tokens') =>
    byWork
      .filter(work => workTypes.includes(work.workType) && isFiniteNum(work[field]))
      .reduce((total, work) => total + work[field], 0);
  const [calls, tokens] = [sum('calls'), sum('tokens')];
  // One non-zero sum is enough: 3 calls with 0 tokens still give a line.
  return calls || tokens ? `${noun} today: ${countOf(calls, 'call')} · ${formatTokens(tokens)}` : null;
}
