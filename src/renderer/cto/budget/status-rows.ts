/** The budget's status in lines: all of them for the card, the one that matters most for other places. */
import type { BudgetPlan, BudgetStatus, Pauses } from '../../../shared/background-work.ts';
import { nowMs } from '../../foundation/clock.ts';
import { formatUsdShort, type TimeFormat } from './amounts.ts';
import { batchPausedCopy, DEFAULT_SUBJECT, pausedCopy } from './pause-sentences.ts';
import { capitalized, planName } from './plan-names.ts';
import { planUsageText, spentToday } from './spent-words.ts';

export interface BudgetStatusRow {
  id: string;
  tone: 'info' | 'warn';
  text: string;
}

const THRIFTY_GENERIC = 'The CTO is limiting background work to stay inside its budget.';

const WORK_LABELS = new Map([
  ['knowledge-corrections', 'Weekly corrections pass'],
  ['knowledge-tidy', 'Weekly tidy'],
  ['knowledge-trial', 'Skill trial'],
  ['cto-overnight', 'Overnight work'],
  ['cto-backfill', 'History backfill'],
]);

/**
 * An unlisted type such as 'log_scan-daily' reaches capitalized as 'log scan daily', since each
 * run of hyphens and underscores becomes one space. A new work type therefore gets a readable
 * label before it is added to the map.
 */
const workTypeLabel = (type: string) => WORK_LABELS.get(type) ?? capitalized(type.replace(/[-_]+/g, ' '));

const waitingBatchText = (type: string) => `${workTypeLabel(type)} waiting for a quiet moment`;

export const showLevelControl = ({ plans }: BudgetStatus): boolean => plans.length > 0;

/**
 * A plan in fallback is held by the daily dollar cap as well, so the cap matters even without an
 * API-key provider. statusRows asks the same question before it lists the pay-as-you-go pauses.
 */
export const showCapControl = ({ plans, payg }: BudgetStatus): boolean =>
  payg.providers.length > 0 || plans.some(plan => plan.fallback);

const fallbackText = (plan: BudgetPlan, cap: number) =>
  `${planName(plan)} usage unavailable — limited by the ${formatUsdShort(cap)} daily cap until it returns`;

/**
 * Returns an array of one or none, so callers can spread it. Null, undefined and empty text leave
 * no row.
 */
const row = (
  id: string,
  tone: BudgetStatusRow['tone'],
  text: string | null | undefined,
): BudgetStatusRow[] => (text ? [{ id, tone, text }] : []);

/**
 * No plan means pay-as-you-go. The id rests on the adapter alone, so two plans with the same
 * adapter would share their row ids.
 */
const idOf = (plan: BudgetPlan | undefined) => (plan ? `plan-${plan.adapter}` : 'payg');

const fallbackRow = (plan: BudgetPlan, cap: number) =>
  row(`${idOf(plan)}-fallback`, 'warn', fallbackText(plan, cap));

export function statusRows(status: BudgetStatus, now = nowMs(), fmt?: TimeFormat): BudgetStatusRow[] {
  const { dailyCapUsd } = status;
  // The batch wording is also given the ordinary pause, so that it can come back empty when it
  // would repeat it.
  function pauseRows({ paused, batchPaused }: Pauses, plan?: BudgetPlan) {
    const context = { plan, dailyCapUsd, now, fmt };
    return [
      ...row(`${idOf(plan)}-paused`, 'warn', paused && pausedCopy(paused, context)),
      ...row(`${idOf(plan)}-batch`, 'warn', batchPaused && batchPausedCopy(batchPaused, context, paused)),
    ];
  }
  // Plans come first, each with its usage or fallback line followed by its pauses, then
  // pay-as-you-go, then waiting work.
  return [
    ...status.plans.flatMap(plan => [
      ...(plan.fallback
        ? fallbackRow(plan, dailyCapUsd)
        : row(`${idOf(plan)}-usage`, 'info', planUsageText(plan))),
      ...pauseRows(plan, plan),
    ]),
    ...(showCapControl(status) ? pauseRows(status.payg) : []),
    ...status.waitingBatch.flatMap(({ workType }) =>
      row(`waiting-${workType}`, 'info', waitingBatchText(workType)),
    ),
  ];
}

/**
 * Picks one line by rank: a paused plan, a pay-as-you-go pause, a plan whose usage can't be read,
 * then the joined usage. Null means there was nothing to say.
 */
export function summaryLine(
  status: BudgetStatus,
  subject = DEFAULT_SUBJECT,
  now = nowMs(),
  fmt?: TimeFormat,
): BudgetStatusRow | null {
  const { plans, payg, dailyCapUsd } = status;
  const plan = plans.find(each => each.paused);
  const { paused } = plan ?? payg;
  if (paused) {
    const text = pausedCopy(paused, { plan, dailyCapUsd, now, fmt, subject });
    return { id: `${idOf(plan)}-paused`, tone: 'warn', text };
  }
  const unread = plans.find(each => each.fallback);
  const usage = [
    ...plans.map(planUsageText),
    payg.providers.length > 0 && `${spentToday(status)} on API keys`,
  ];
  const rows = unread
    ? fallbackRow(unread, dailyCapUsd)
    : row('usage', 'info', usage.filter(Boolean).join(' · '));
  return rows[0] ?? null;
}

function thriftyReasonText(
  status: BudgetStatus,
  subject: string,
  now: number,
  fmt?: TimeFormat,
): string | null {
  // The undefined entry stands for pay-as-you-go and puts its pause ahead of those of the plans.
  const pauses = [undefined, ...status.plans].flatMap(plan => {
    const { paused } = plan ?? status.payg;
    return paused ? [{ plan, paused }] : [];
  });
  // A reached cap explains the banner best, so a plan's 'level-cap' wins over a pay-as-you-go
  // pause with another reason. Without a cap pause the first one found is used.
  const first = pauses.find(({ paused }) => ['usd-cap', 'level-cap'].includes(paused.reason)) ?? pauses[0];
  if (!first) return null;
  return pausedCopy(first.paused, { plan: first.plan, dailyCapUsd: status.dailyCapUsd, now, fmt, subject });
}

/**
 * The generic sentence also covers 'cap_hit' when the status hasn't loaded or holds no pause.
 */
export const thriftyBannerText = (
  reason: unknown,
  status: BudgetStatus | null | undefined,
  subject = DEFAULT_SUBJECT,
  now = nowMs(),
  fmt?: TimeFormat,
): string =>
  (reason === 'cap_hit' && status && thriftyReasonText(status, subject, now, fmt)) || THRIFTY_GENERIC;
