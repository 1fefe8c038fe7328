/** What a run's state means and how it is put, so that every screen agrees. */
import type { RoutineRun, RunStatus } from '../../shared/routines.ts';
import { formatTokenCount } from '../rules/format.ts';
import { agoText, clockHM, runDuration, whenLabel } from './dates.ts';

/** Stands for "About this routine" wherever a run's id could. */
export const ABOUT_ITEM = 'about';

export const WAITING_FOR_ANSWER = 'This run is waiting for your answer.';

/**
 * A run that waits for an answer isn't over, and neither is one with a status not listed here.
 * `isUnreadRun` and `useMarkRead` both rely on that, so such a run is never marked read by being
 * looked at.
 */
export const isTerminal = (status: RunStatus): boolean =>
  ['done', 'failed', 'timed_out', 'cancelled', 'skipped'].includes(status);

export const hasFailed = ({ status }: RoutineRun): boolean => status === 'failed' || status === 'timed_out';

/** What the unread reports before it said has gone away. */
export const isResolvedUpdate = ({ status, report, folds }: RoutineRun): boolean =>
  status === 'done' && report?.outcome === 'nothing' && folds.length > 0;

/**
 * Being over and not yet opened isn't enough: there must be findings, a failure or a resolved
 * update. A cancelled run without a report is therefore not unread, nor is a done one that found
 * nothing and folds no others.
 */
export const isUnreadRun = (run: RoutineRun): boolean =>
  run.readAt === null &&
  isTerminal(run.status) &&
  (run.report?.outcome === 'findings' || hasFailed(run) || isResolvedUpdate(run));

/**
 * Folded into another, a run is quiet even with findings of its own. One that found nothing is
 * quiet unless it folds earlier reports, for then it has news: they are settled.
 */
export const isQuietRun = (run: RoutineRun): boolean =>
  run.foldedInto !== null || (run.report?.outcome === 'nothing' && !isResolvedUpdate(run));

export const hasReportView = (run: RoutineRun): boolean => run.report !== null || hasFailed(run);

/**
 * Takes the first unread run, else the first of all, so the list must come newest first. An empty
 * list leads to the routine itself.
 */
export const defaultRunSelection = (runs: readonly RoutineRun[]): string =>
  (runs.find(isUnreadRun) ?? runs[0])?.id ?? ABOUT_ITEM;

/**
 * A run that never started counts from when it was queued, so there is always a time to show.
 */
export const beginOf = (run: RoutineRun): number => run.startedAt ?? run.queuedAt;

/** When the last thing happened to it. */
export const momentOf = (run: RoutineRun): number => run.endedAt ?? beginOf(run);

export interface OutcomeView {
  tone: 'accent' | 'warn' | 'danger' | 'neutral';
  border?: boolean;
  dot?: 'running' | 'warn' | 'error';
  label: string;
}

/**
 * The quiet look, with a border and no dot, for states that ask nothing of the user.
 */
const outlined = (label: string): OutcomeView => ({ tone: 'neutral', border: true, label });

export const IN_A_CHAT = outlined('In a chat');

/** A run that went well has no pill. */
export function outcomeView({ status }: RoutineRun, place?: number): OutcomeView | null {
  switch (status) {
    case 'done':
      return null;
    case 'running':
      return { tone: 'accent', dot: 'running', label: 'Running' };
    case 'queued':
      // Places count from 1, so 2 gives "Queued · #2", and a missing place just "Queued".
      return { tone: 'warn', dot: 'warn', label: place ? `Queued · #${place}` : 'Queued' };
    case 'needs_input':
      return { tone: 'danger', dot: 'error', label: 'Needs you' };
    case 'failed':
      return { tone: 'danger', dot: 'error', label: 'Failed' };
    case 'timed_out':
      return outlined('Timed out');
    case 'cancelled':
      return outlined('Stopped');
    // Takes 'skipped' and also any status that this code doesn't know.
    default:
      return outlined('Skipped');
  }
}

/** The place in line, from 1, by what `keyOf` takes of a waiting run. Of several, the first counts. */
export const placesInLine = (waiting: readonly RoutineRun[], keyOf: (run: RoutineRun) => string) =>
  new Map(waiting.map((run, at) => [keyOf(run), at + 1] as const).reverse());

export function runListTitle({ report, error, status, question }: RoutineRun): string {
  // With `||` an empty title gives way to the error, and an empty error to the words for the
  // status below.
  const title = report?.title || error;
  if (title) return title;
  if (status === 'needs_input') return question || WAITING_FOR_ANSWER;
  if (status === 'running') return 'Running…';
  if (status === 'queued') return 'Waiting in line';
  return status === 'cancelled' ? 'Stopped before it finished' : 'Finished without a report';
}

export function runSentence({ status, notes }: RoutineRun): string {
  if (status === 'cancelled') return 'This run was stopped before it finished.';
  // The first note serves as the reason; only a run without notes gets the general sentence.
  if (status === 'skipped') return notes[0] ?? 'This run was skipped.';
  return 'This run finished without filing a report.';
}

export const foldedIntoLine = ({ foldedInto }: RoutineRun): string | null =>
  foldedInto && `Folded into #${foldedInto.seq}`;

/**
 * Four folds are all shown. Five show three and leave 2 as `more`, so the rest is never a single
 * one that could have stood there itself.
 */
export function replacesRefs({ folds }: RoutineRun) {
  const shown = folds.length > 4 ? folds.slice(0, 3) : folds;
  return { shown, more: folds.length - shown.length };
}

/**
 * Drops empty strings along with false, null and undefined, so callers can write a condition in
 * place of a part and no stray dot is left.
 */
export const dotted = (...parts: (string | false | null | undefined)[]): string =>
  parts.filter(Boolean).join(' · ');

/**
 * Null unless the run has both begun and ended; `runElapsed` is the one that also counts while it
 * goes on.
 */
const durationOf = ({ startedAt, endedAt }: RoutineRun): string | null =>
  startedAt !== null && endedAt !== null ? runDuration(endedAt - startedAt) : null;

/**
 * Counts up to `now` while there is no end, and stands at zero before the start.
 */
export const runElapsed = ({ startedAt, endedAt }: RoutineRun, now: number): string =>
  runDuration(startedAt === null ? 0 : (endedAt ?? now) - startedAt);

export const startedText = ({ startedAt }: RoutineRun): string | null =>
  startedAt === null ? null : `started ${clockHM(startedAt)}`;

/** "2m 12s · 18k tokens", as far as they are known. */
export const runFigures = (run: RoutineRun): string =>
  dotted(durationOf(run), run.tokens !== null && `${formatTokenCount(run.tokens)} tokens`);

/**
 * The age is taken from the start, or from the queueing if there was none, while `when` is taken
 * from the end if there is one. A run from 9:00 to 9:02 is thus dated 9:02 once done.
 */
export function lastRunDetail(run: RoutineRun, now: number): string {
  const age = agoText(beginOf(run), now);
  const when = whenLabel(momentOf(run), now);
  const byHand = run.trigger === 'manual';
  switch (run.status) {
    case 'needs_input':
      return `Waiting for your answer · ${age}`;
    case 'running':
      return `${byHand ? 'You pressed Run now ·' : 'Started'} ${age} ago`;
    case 'queued':
      return `${byHand ? 'You pressed Run now · queued' : 'Waiting since'} ${clockHM(run.queuedAt)}`;
    case 'done':
      // For a caught-up run these words take the place of the duration.
      return dotted(when, run.trigger === 'catch_up' ? 'caught up' : durationOf(run));
    default:
      // Only a failure adds its error; a stopped or skipped run shows just the time.
      return dotted(when, hasFailed(run) && run.error);
  }
}

export function triggerLabel(trigger: RoutineRun['trigger']): string {
  if (trigger === 'manual') return 'Manual run';
  if (trigger === 'catch_up') return 'Catch-up run';
  // Whatever isn't named here is put as scheduled.
  return trigger === 'ai' ? 'Webhook run' : 'Scheduled run';
}
