/** Why background work waits, and until when. A figure that is missing never breaks a sentence. */
import type { BudgetPause, BudgetPlan } from '../../../shared/background-work.ts';
import { isFiniteNum } from '../../rules/values.ts';
import { formatElapsed, formatPct, formatResumes, formatUsd, type TimeFormat } from './amounts.ts';
import { findWindow, ownWindow, planName, thisWindow, windowNoun } from './plan-names.ts';

export const DEFAULT_SUBJECT = 'Background work';

export interface PauseContext {
  /** None for the API keys. */
  plan?: BudgetPlan;
  /**
   * In dollars, and written only in the sentence for usd-cap.
   */
  dailyCapUsd: number;
  /**
   * In milliseconds, like the reset and resume times it is compared with.
   */
  now: number;
  fmt?: TimeFormat;
  subject?: string;
  /**
   * Set when the subject is a plural, such as Larger jobs, so that verbs and pronouns agree.
   */
  plural?: boolean;
}

/**
 * Both sets need the same keys, as pausedCopy takes its words from either one.
 */
const ONE = { is: 'is', has: 'has', its: 'its', it: 'it', It: 'It', resumes: 'resumes', doesnt: "doesn't" };
const MANY = {
  is: 'are',
  has: 'have',
  its: 'their',
  it: 'they',
  It: 'They',
  resumes: 'resume',
  doesnt: "don't",
};

/**
 * Picks the sentence by the reason. The small functions inside build its parts, and each leaves
 * out or replaces a figure it doesn't have. Clauses that may be missing bring their own leading
 * space, so nothing is left dangling without them.
 */
export function pausedCopy(pause: BudgetPause, context: PauseContext): string {
  const { plan, dailyCapUsd, now, fmt, subject = DEFAULT_SUBJECT } = context;
  const { is, has, its, it, It, resumes, doesnt } = context.plural ? MANY : ONE;
  const { resumesAt } = pause;
  const window = findWindow(plan, pause.windowKey);
  const noun = windowNoun(window);
  const own = ownWindow(window, plan);
  const when = (at: number) => formatResumes(at, now, fmt);
  const atReset = (at: number) => `${when(at)} when ${noun === 'week' ? 'the week' : 'that window'} resets`;
  const resetClause = (at: unknown) => (isFiniteNum(at) ? ` ${It} ${resumes} ${atReset(at)}.` : '');
  // The figure sent with the pause goes first, then the window's own. Undefined when neither is a
  // finite number.
  const reasonValue = (windows: unknown) => [pause.value, windows].find(isFiniteNum);

  function pace(): string {
    const projected = reasonValue(window?.projectedPct);
    if (projected === undefined) return 'on pace to use too much of it';
    // Exactly 100 still gets the wording with a percentage; only more than that is more than the
    // whole.
    if (projected > 100) return `on pace for more than the whole ${noun}`;
    return `on pace to end at ${formatPct(projected)}`;
  }

  function usage(): string {
    // Without a used share the sentence speaks of the window instead, as in: your 5-hour window is
    // on pace to end at 90%.
    if (!window || !isFiniteNum(window.pct)) return `${own} is ${pace()}.`;
    const start = window.windowStart;
    // A start that is missing or still ahead can't give an elapsed time, so the text says so far.
    const since = isFiniteNum(start) && start < now ? `in ${formatElapsed(now - start)}` : 'so far';
    return `you've used ${formatPct(window.pct)} ${since}, ${pace()}.`;
  }

  function outlook(): string {
    const reset = [window?.resetsAt].find(isFiniteNum);
    // Work can resume before the reset if usage slows. A lead of a minute or less counts as the
    // same moment, and then only the reset is told.
    const early = isFiniteNum(resumesAt) && (reset === undefined || reset - resumesAt > 60_000);
    if (!early) return resetClause(reset ?? resumesAt);
    // With a resume at 15:00 and a reset at 18:00 today this reads: It resumes at 15:00 if your
    // usage slows, or at 18:00 when that window resets.
    const latest = reset === undefined ? '' : `, or ${atReset(reset)}`;
    return ` ${It} ${resumes} ${when(resumesAt)} if your usage slows${latest}.`;
  }

  switch (pause.reason) {
    case 'off':
      return 'Background work is off for your plans.';
    case 'level-cap': {
      // For level-cap the pause's value is the share allowed, with the window's cap behind it.
      const share = reasonValue(window?.cap);
      const figure = share === undefined ? '' : ` (${formatPct(share)})`;
      return `${subject} ${has} used ${its} share of ${own}${figure}.${resetClause(resumesAt)}`;
    }
    case 'window-busy': {
      // For window-busy the same value means the share already used.
      const used = reasonValue(window?.pct);
      const state = used === undefined ? 'busy' : `${formatPct(used)} used`;
      const name = plan ? planName(plan) : 'your plan';
      return `${subject} ${is} waiting while you're using ${name} heavily: ${own} is ${state}.${resetClause(resumesAt)}`;
    }
    case 'projected-high':
      return `${subject} ${is} waiting so ${it} ${doesnt} use up ${own}: ${usage()}${outlook()}`;
    case 'exhausted': {
      const back = isFiniteNum(resumesAt) ? when(resumesAt) : 'when it resets';
      // ownWindow begins with a small your, which has to be raised at the start of a sentence.
      return `${own.replace('your', 'Your')} is used up. ${subject} ${resumes} ${back}.`;
    }
    case 'usd-cap': {
      const back = isFiniteNum(resumesAt) ? ` ${It} ${resumes} ${when(resumesAt)}.` : '';
      return `${subject} reached today's ${formatUsd(dailyCapUsd)} API-key limit.${back}`;
    }
    case 'unavailable':
      return `${subject} ${is} waiting: the budget couldn't be read. ${It} will retry.`;
    // A reason not listed above still gets a plain sentence.
    default:
      return `${subject} ${is} paused.`;
  }
}

/** Null when the main pause already says it. */
export function batchPausedCopy(
  pause: BudgetPause,
  context: PauseContext,
  main: BudgetPause | null | undefined,
): string | null {
  // Only the reasons are compared. The same reason with another window or figure counts as already
  // said.
  if (main?.reason === pause.reason) return null;
  const used = (what: string) =>
    `Larger jobs paused — they've used their share of ${what}; capture continues.`;
  if (pause.reason === 'usd-cap') return used("today's API-key cap");
  // Only the two caps have their own wording for larger jobs. Other reasons reuse the main
  // sentences in the plural.
  if (pause.reason !== 'level-cap')
    return pausedCopy(pause, { ...context, subject: 'Larger jobs', plural: true });
  const figure = isFiniteNum(pause.value) ? ` (${formatPct(pause.value)})` : '';
  return used(thisWindow(findWindow(context.plan, pause.windowKey)) + figure);
}
