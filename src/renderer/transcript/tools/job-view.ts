/** A background job's progress as texts. "box" is the box's clock: every time in a view was taken by it. */
import type { DelegateJob, JobView } from '../../../shared/box-services.ts';
import { countOf, formatTimerDuration, formatTokens, formatUsdEstimate } from '../../rules/format.ts';

/** A running job that shows no progress for this long is called quiet. */
const QUIET_SHOW_MS = 3 * 60_000;
/** The time left is news only when it is short. */
const TIME_LEFT_SHOW_MS = 30 * 60_000;
/**
 * For this long after a plan has grown, the card's tooltip and the details say so.
 */
const PLAN_GREW_WINDOW_MS = 2 * 60_000;

const STEP_MARK = { done: '✓', current: '▸', pending: '○' } as const;

/**
 * Page time plus the skew gives the box's time: a skew of 5000 puts the box five seconds ahead.
 * With no skew known, the page's clock is taken as it is.
 */
export const boxNow = (pageNow: number, skew: number | undefined): number => pageNow + (skew ?? 0);

/**
 * An ended job is measured up to its end, so its time stands still. The floor of 0 covers a start
 * that lies ahead of `box`, which a skew that is slightly off can bring about.
 */
export const elapsedMs = (view: JobView, box: number): number | null =>
  view.startedAt == null ? null : Math.max(0, (view.endedAt ?? box) - view.startedAt);

/**
 * Both must hold: a view with an end time isn't running, whatever its state says. Quiet time, time
 * left and the card's tick rate all depend on this.
 */
export const isRunningView = (view: JobView): boolean =>
  view.endedAt == null && (view.state === 'working' || view.state === 'needs-decision');

function quietMs(view: JobView, box: number): number | null {
  if (!isRunningView(view) || view.lastProgressAt == null) return null;
  const quiet = box - view.lastProgressAt;
  // The limit counts as quiet: 180,000 ms is returned, 179,999 gives null. A last progress ahead
  // of `box` comes out negative and so gives null too.
  return quiet >= QUIET_SHOW_MS ? quiet : null;
}

function timeLeftMs(view: JobView, box: number): number | null {
  if (!isRunningView(view) || view.ceilingAt == null) return null;
  const left = Math.max(0, view.ceilingAt - box);
  // Here the limit itself is left out: exactly 30 minutes gives null. A ceiling already passed
  // gives 0, which is still shown.
  return left < TIME_LEFT_SHOW_MS ? left : null;
}

const toolAgeMs = (view: JobView, box: number): number | null =>
  view.live ? Math.max(0, box - view.live.startedAt) : null;

function planGrewActive(view: JobView, box: number): boolean {
  const grewAt = view.steps?.grewAt;
  // The window runs from the growth itself up to, but not including, two minutes later. A growth
  // time ahead of `box` doesn't count yet.
  return grewAt != null && box >= grewAt && box - grewAt < PLAN_GREW_WINDOW_MS;
}

/** The first line that says something, on one line and no longer than it may be. */
export function plainLine(value: unknown, max = 120): string {
  // Takes `unknown`, so a missing or odd field in a view ends as an empty text and not as an
  // exception.
  if (typeof value !== 'string') return '';
  const lines = value.split(/\r?\n/).map(line => line.replace(/\s+/g, ' ').trim());
  const line = lines.find(Boolean) ?? '';
  // The ellipsis counts towards `max`, so the result is at most `max` long.
  return line.length > max ? `${line.slice(0, max - 1)}…` : line;
}

export const stepsChip = (view: JobView | null | undefined): string | null =>
  view?.steps && view.steps.total > 0 ? `${view.steps.done}/${view.steps.total}` : null;

function stepsChipTitle(view: JobView, box: number): string {
  if (!view.steps) return '';
  const { done, total, current } = view.steps;
  const now = plainLine(current);
  // Parts that don't apply are false or empty and get filtered out, so no separator is left
  // dangling.
  return [`${done} of ${total} steps done`, now && `now: ${now}`, planGrewActive(view, box) && 'plan grew']
    .filter(Boolean)
    .join(' · ');
}

/**
 * Null means no steps at all, and the card then draws no progress, even if `bar` is set. Otherwise
 * `bar` wins over done/total, and the result is held between 0 and 1: a bar of 1.4 gives 1, a
 * total of 0 gives 0, and so does a value that isn't finite.
 */
export function barFraction({ steps, bar }: JobView): number | null {
  if (!steps) return null;
  const fraction = bar ?? (steps.total ? steps.done / steps.total : 0);
  return Number.isFinite(fraction) ? Math.min(1, Math.max(0, fraction)) : 0;
}

const timeLeftLabel = (ms: number): string => `time left ${formatTimerDuration(ms)}`;

/**
 * quietMs passes on nothing under three minutes, so the floor of 3 matters just for other callers.
 */
export const quietLabel = (ms: number): string => `Quiet for ${Math.max(3, Math.floor(ms / 60_000))} min`;

/**
 * A time ahead of the box's clock gives a negative age, which reads "just now" like anything under
 * ten seconds.
 */
export const relativeAgo = (ms: number): string =>
  Number.isFinite(ms) && ms >= 10_000 ? `${formatTimerDuration(ms)} ago` : 'just now';

function filesLabel(files: JobView['files']): string | null {
  if (!files) return null;
  // Files that are reported without a number differ from no report at all, which shows nothing.
  if (files.changed == null) return 'Files changed: unknown';
  return `${countOf(files.changed, 'file')} changed`;
}

function usageLabel(usage: JobView['usage']): string | null {
  if (!usage) return null;
  const cost = formatUsdEstimate(usage.costUsd);
  // The plus sign marks a cost that is only partly known: 1200 tokens and 0.5 dollars give "1.2k
  // tokens · $0.50+". Without a cost text the tokens stand alone.
  return formatTokens(usage.tokens) + (cost ? ` · ${cost}${usage.costPartial ? '+' : ''}` : '');
}

const duration = (ms: number | null): string | null => (ms === null ? null : formatTimerDuration(ms));

export const runCardView = (view: JobView, box: number) => ({
  headline: plainLine(view.headline),
  needsDecision: view.state === 'needs-decision',
  chip: stepsChip(view),
  chipTitle: stepsChipTitle(view, box),
  bar: barFraction(view),
  elapsed: duration(elapsedMs(view, box)),
});

const markOf = (status: string): string => STEP_MARK[status as keyof typeof STEP_MARK] ?? STEP_MARK.pending;

/**
 * Everything in the details of a card, worked out for one moment: `box` is passed to each helper,
 * so ages and limits agree with each other. Null, or an empty list, tells the card to leave that
 * part out. Steps count as reported by the job only when their source says so and the total is
 * above 0.
 */
export function detailsModel(view: JobView, box: number) {
  const { steps, live, milestones = [] } = view;
  const quiet = quietMs(view, box);
  const left = timeLeftMs(view, box);
  return {
    items: (steps?.items ?? []).map(({ text, status }) => ({
      text: plainLine(text),
      status,
      mark: markOf(status),
    })),
    reportedLine:
      steps?.source === 'reported' && steps.total > 0
        ? `${steps.done} of ${steps.total} steps done (reported by the job)`
        : null,
    milestones: milestones.map(({ text, at }) => ({
      text: plainLine(text, 160),
      ago: relativeAgo(box - at),
    })),
    tool: live
      ? {
          label: plainLine(live.target ? `${live.tool}: ${live.target}` : live.tool),
          age: duration(toolAgeMs(view, box)),
        }
      : null,
    quiet: quiet === null ? null : quietLabel(quiet),
    files: filesLabel(view.files),
    usage: usageLabel(view.usage),
    timeLeft: left === null ? null : timeLeftLabel(left),
    planGrew: planGrewActive(view, box),
  };
}

/** The small line under a job's row in the sidebar. */
export const jobRowHint = (job: DelegateJob): string | null =>
  plainLine(job.view?.headline) || job.activity || null;
