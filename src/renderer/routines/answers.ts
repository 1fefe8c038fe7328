/** The box's answers as whole records: it may leave out what is null, and a newer or older one may send other shapes. */
import type {
  Routine,
  RoutineDetail,
  RoutineFollowup,
  RoutineRun,
  RoutineRunDetail,
  RoutinesSummary,
} from '../../shared/routines.ts';
import { sessionSelectionFromRecord } from '../models/session-choice.ts';
import {
  isNonEmptyText,
  isObj,
  listOf,
  numOrNull,
  recordOf,
  strOrNull,
  textIn,
  textsIn,
} from '../rules/values.ts';
import { ownTimeZone } from './dates.ts';

type Fields = Record<string, unknown>;

const UNREADABLE = "Your box's answer couldn't be read";

/**
 * The one test that both ways of reading share: `withId` throws when it fails, `each` drops the
 * entry.
 */
const hasId = (value: unknown): value is Fields & { id: string } => isObj(value) && isNonEmptyText(value.id);

/**
 * For an answer that is one record: without an id the whole reading fails, since there is nothing
 * sensible to fall back on.
 */
function withId(value: unknown) {
  if (!hasId(value)) throw new Error(UNREADABLE);
  return value;
}

/**
 * Entries without an id are dropped before `read` sees them. So `routineIn` and `runIn`, which
 * throw on a missing id, can't lose a whole list over one bad entry.
 */
const each = <T>(list: unknown, read: (entry: Fields) => T): T[] => listOf(list).filter(hasId).map(read);

/**
 * A `seq` that is missing or no number becomes 0. `runIn` spreads this into the run itself and
 * uses it for the runs that one refers to.
 */
const refIn = ({ id, seq }: Fields) => ({ id: textIn(id), seq: numOrNull(seq) ?? 0 });

/**
 * Builds the routine field by field, so a field not named here doesn't get through; only
 * `destination` is spread and keeps whatever else it holds.
 */
export function routineIn(answer: unknown): Routine {
  const given = withId(answer);
  const origin = strOrNull(recordOf(given.createdFrom).sessionID);
  // What a left-out flag means differs by field: `rollUp` is on unless it is exactly false,
  // `enabled` is off unless it is exactly true, and `access` is 'read' for anything but 'edit'. In
  // `destination` the default type stands first, so that a type the box sends replaces it.
  return {
    id: given.id,
    name: textIn(given.name),
    prompt: textIn(given.prompt),
    icon: textIn(given.icon, 'calendar-clock'),
    cron: textIn(given.cron),
    directory: textIn(given.directory),
    projectName: typeof given.projectName === 'string' ? given.projectName : null,
    access: given.access === 'edit' ? 'edit' : 'read',
    model: sessionSelectionFromRecord(given.model),
    notify: textIn(given.notify, 'findings') as Routine['notify'],
    rollUp: given.rollUp !== false,
    enabled: given.enabled === true,
    destination: { type: 'new-session', ...recordOf(given.destination) },
    catchUpHours: numOrNull(given.catchUpHours) ?? 0,
    createdFrom: origin ? { sessionID: origin } : null,
    nextRunAt: numOrNull(given.nextRunAt),
    memoryUpdatedByRunId: strOrNull(given.memoryUpdatedByRunId),
  };
}

export function runIn(answer: unknown): RoutineRun {
  const given = withId(answer);
  // Both `report` and `memoryDiff` become null unless they are objects. Within a report only the
  // exact outcome 'nothing' counts as such; any other value, or none, is read as 'findings', so a
  // report isn't passed over by mistake.
  const { report, memoryDiff, foldedInto } = given;
  // An empty branch counts as none, so `worktree` is either null or has a branch with a name.
  const branch = strOrNull(recordOf(given.worktree).branch);
  return {
    ...refIn(given),
    routineId: textIn(given.routineId),
    routineName: textIn(given.routineName),
    projectName: strOrNull(given.projectName),
    status: textIn(given.status) as RoutineRun['status'],
    trigger: textIn(given.trigger) as RoutineRun['trigger'],
    queuedAt: numOrNull(given.queuedAt) ?? 0,
    startedAt: numOrNull(given.startedAt),
    endedAt: numOrNull(given.endedAt),
    sessionID: strOrNull(given.sessionID),
    worktree: branch ? { branch } : null,
    report: isObj(report)
      ? {
          outcome: report.outcome === 'nothing' ? 'nothing' : 'findings',
          title: textIn(report.title),
          summary: textIn(report.summary),
          body: textIn(report.body),
        }
      : null,
    error: strOrNull(given.error),
    notes: textsIn(given.notes),
    readAt: numOrNull(given.readAt),
    notifiedAt: numOrNull(given.notifiedAt),
    memoryAtStart: textIn(given.memoryAtStart),
    memoryDiff: isObj(memoryDiff) ? { added: textsIn(memoryDiff.added) } : null,
    tokens: numOrNull(given.tokens),
    question: strOrNull(given.question),
    unreadAtStart: each(given.unreadAtStart, entry => ({ ...refIn(entry), title: textIn(entry.title) })),
    folds: each(given.folds, refIn),
    foldedInto: hasId(foldedInto) ? refIn(foldedInto) : null,
  };
}

/**
 * Doesn't check the id itself: it is called through `each`, which has done so.
 */
const followupIn = (given: Fields): RoutineFollowup => ({
  id: textIn(given.id),
  prompt: textIn(given.prompt),
  label: textIn(given.label),
  cron: textIn(given.cron),
  recurring: given.recurring === true,
  sessionID: textIn(given.sessionID),
  sessionName: strOrNull(given.sessionName),
  nextFireAt: numOrNull(given.nextFireAt),
  routineId: strOrNull(given.routineId),
});

export function summaryIn(answer: unknown): RoutinesSummary {
  // `routines` is the one list that must be there. Without this check an unreadable answer would
  // look like a box that has no routines.
  if (!isObj(answer) || !Array.isArray(answer.routines)) throw new Error(UNREADABLE);
  // Filtered before `runIn`, which would throw and take the whole summary with it: of `{ a: null,
  // b: { id: 'r1' } }` only `b` is left, under its own key.
  const lastRuns = Object.entries(recordOf(answer.lastRuns)).filter(([, run]) => hasId(run));
  return {
    needsYou: numOrNull(answer.needsYou) ?? 0,
    unread: numOrNull(answer.unread) ?? 0,
    concurrency: numOrNull(answer.concurrency) ?? 0,
    routines: each(answer.routines, routineIn),
    lastRuns: Object.fromEntries(lastRuns.map(([id, run]) => [id, runIn(run)])),
    needs: each(answer.needs, runIn),
    findings: each(answer.findings, runIn),
    running: each(answer.running, runIn),
    waiting: each(answer.waiting, runIn),
    followups: each(answer.followups, followupIn),
    orphaned: each(answer.orphaned, routineIn),
    tz: strOrNull(answer.tz) ?? ownTimeZone(),
  };
}

/**
 * The routine must have an id or the whole detail fails, while runs without one are merely left
 * out.
 */
export function detailIn(answer: unknown): RoutineDetail {
  const given = recordOf(answer);
  const stats = recordOf(given.stats);
  // Read ahead of the result because its length stands in for a missing `runCount`: three readable
  // runs and no count give 3, even where `hasMore` says that there are others.
  const runs = each(given.runs, runIn);
  return {
    routine: routineIn(given.routine),
    memory: textIn(given.memory),
    runs,
    hasMore: given.hasMore === true,
    stats: {
      runCount: numOrNull(stats.runCount) ?? runs.length,
      firstRunAt: numOrNull(stats.firstRunAt),
      avgTokens: numOrNull(stats.avgTokens),
    },
  };
}

/**
 * Both the run and its routine need an id here; the neighbours' ids may be null.
 */
export function runDetailIn(answer: unknown): RoutineRunDetail {
  const given = recordOf(answer);
  return {
    run: runIn(given.run),
    routine: routineIn(given.routine),
    prevRunId: strOrNull(given.prevRunId),
    nextRunId: strOrNull(given.nextRunId),
  };
}
