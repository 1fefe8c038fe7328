/** A change to the budget counts only as the box reports it afterwards. */
import type { BudgetLevel, BudgetSettings, BudgetStatus } from '../../../shared/background-work.ts';
import { useStore } from '../../foundation/store/store.ts';
import { isUnanswered } from '../../rules/failures.ts';
import { formatUsd } from './amounts.ts';
import { errText, readBudgetStatus } from './use-background-status.ts';

export const LEVEL_OPTIONS: readonly { id: BudgetLevel; label: string }[] = [
  { id: 'off', label: 'Off' },
  { id: 'light', label: 'Light' },
  { id: 'normal', label: 'Normal' },
];

export const RUN_WHEN_BUSY_LABEL = 'Keep running when my plan is busy';

/**
 * A level that isn't in the list is shown as it came.
 */
export const levelLabel = (level: string): string =>
  LEVEL_OPTIONS.find(({ id }) => id === level)?.label ?? level;

export interface Notice {
  tone: 'ok' | 'error';
  text: string;
}

const done = (text: string): Notice => ({ tone: 'ok', text });

/**
 * Counts as an error, although the request went through, because the box holds something else than
 * was chosen.
 */
const kept = (stored: string, sent: string): Notice => ({
  tone: 'error',
  text: `The box kept ${stored} instead of ${sent}.`,
});

const onOff = (on: unknown) => (on ? 'on' : 'off');

/**
 * Compares what was sent with what the box reports. The first setting found decides the text,
 * which is why a patch should hold one; with neither a level nor runWhenBusy it is taken as the
 * cap.
 */
function noticeFor(
  { level, runWhenBusy, dailyCapUsd = 0 }: Partial<BudgetSettings>,
  stored: BudgetSettings,
): Notice {
  if (level !== undefined) {
    return stored.level === level
      ? done(`Background work on plans set to ${levelLabel(level)}.`)
      : kept(levelLabel(stored.level), levelLabel(level));
  }
  if (runWhenBusy !== undefined) {
    return stored.runWhenBusy === runWhenBusy
      ? done(`Background work will ${runWhenBusy ? 'keep running' : 'wait'} when your plan is busy.`)
      : kept(`"${RUN_WHEN_BUSY_LABEL}" ${onOff(stored.runWhenBusy)}`, onOff(runWhenBusy));
  }
  // Amounts less than half a cent apart are the same to the reader, so 5 and 5.004 agree.
  return Math.abs(stored.dailyCapUsd - dailyCapUsd) < 0.005
    ? done(`API-key daily cap set to ${formatUsd(stored.dailyCapUsd)}.`)
    : kept(formatUsd(stored.dailyCapUsd), formatUsd(dailyCapUsd));
}

/** `patch` holds one setting. */
export async function saveBudget(
  patch: Partial<BudgetSettings>,
  shown: { adopt: (status: BudgetStatus) => Promise<unknown>; refresh: () => Promise<unknown> },
): Promise<Notice> {
  try {
    // Sends only the changed setting, not the whole budget.
    await useStore.getState().saveConfig({ backgroundWork: patch });
  } catch (error) {
    // It may have been stored all the same.
    if (isUnanswered(error)) void shown.refresh();
    return { tone: 'error', text: `Couldn't save: ${errText(error)}` };
  }
  // A failed reading becomes null instead of an error, since the save itself has already succeeded
  // and mustn't be reported as failed.
  const status = await readBudgetStatus().catch(() => null);
  if (!status) {
    void shown.refresh();
    return done("Saved, but couldn't refresh the status. It will update shortly.");
  }
  // Awaited before the notice is returned, so that the notice doesn't come ahead of the status it
  // speaks of.
  await shown.adopt(status);
  return noticeFor(patch, status);
}
