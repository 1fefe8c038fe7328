/** Eight routines with their runs, as they stand one Thursday morning. Times are this machine's. */
import type { Routine, RoutineFollowup, RoutineReport, RoutineRun } from '../../../shared/routines.ts';

/** A time of 2025, such as "10-30 09:04:14". */
export const at = (time: string): number => new Date(`2025-${time.replace(' ', 'T')}`).getTime();

/**
 * The moment at which all of these fixtures stand. A date and time without an offset is read as
 * local, so it is 10:01 on the wall in any zone, but a different instant in each.
 */
export const ROUTINES_T0 = at('10-30 10:01');
/**
 * Has no effect on `at`, which goes by the machine's own zone.
 */
export const TZ = 'Europe/Paris';
export const ROUTINES_ACTIVE_SESSION = 'ses_routines_analytics';
export const DIGEST_ID = 'a1b2c3d4';

/**
 * A negative number reaches ahead: -3 gives 10:04.
 */
export const minutesAgo = (minutes: number): number => ROUTINES_T0 - minutes * 60_000;

export const folderOf = (project: string): string => `/home/dev/projects/${project}`;

/**
 * The named keys are required and the rest may be left out, for the builders below to fill in.
 */
type Given<T, Required extends keyof T> = Pick<T, Required> & Partial<T>;

/**
 * Fills in a plain, enabled, read-only routine. `given` is spread last, so whatever it holds wins,
 * even a key that is explicitly undefined. A routine without `nextRunAt` has no next run.
 */
export const routine = (
  given: Given<Routine, 'id' | 'name' | 'cron' | 'directory' | 'projectName'>,
): Routine => ({
  prompt: 'Check the project and report anything that changed.',
  icon: 'calendar-clock',
  access: 'read',
  model: null,
  notify: 'findings',
  rollUp: true,
  enabled: true,
  destination: { type: 'new-session' },
  catchUpHours: 6,
  createdAt: at('10-01 09:00'),
  updatedAt: at('10-01 09:00'),
  createdFrom: null,
  nextRunAt: null,
  memoryUpdatedByRunId: null,
  ...given,
});

/**
 * Copies the names from the routine, so a later change to the routine doesn't reach runs already
 * built. The report's count and revision follow from whether a report is given: 1 with one, 0
 * without. As `given` comes last, it can replace these too, and a null `sessionID` in it removes
 * the one made from the run's id.
 */
export const run = (of: Routine, given: Given<RoutineRun, 'id' | 'seq' | 'status'>): RoutineRun => ({
  routineId: of.id,
  routineName: of.name,
  projectName: of.projectName,
  trigger: 'scheduled',
  queuedAt: ROUTINES_T0,
  startedAt: null,
  endedAt: null,
  sessionID: `ses_run_${given.id}`,
  worktree: null,
  report: null,
  error: null,
  readAt: null,
  notifiedAt: null,
  memoryDiff: null,
  tokens: null,
  question: null,
  foldedInto: null,
  notes: [],
  unreadAtStart: [],
  folds: [],
  keptInSidebar: false,
  reprompted: false,
  reportCount: given.report ? 1 : 0,
  reportRev: given.report ? 1 : 0,
  memoryAtStart: '',
  ...given,
});

/**
 * Shared by the routine, the first message of its run and the call that creates it in the chat, so
 * all three show the same words.
 */
export const DIGEST_PROMPT =
  "Run $posthog-digest for yesterday. Compare its figures to the baselines you remember. Report only changes beyond ±10% or new errors; otherwise say that there's nothing new.";

export const BASELINES = [
  '## Baselines',
  'Signups: 410 to 460 on a weekday; activation 38%.',
  'Errors: about 120 a day, none above 2% of sessions.',
];
export const TO_IGNORE = '- The dip every Sunday, and traffic from the office.';

/**
 * `MEMORY_BEFORE` is found by taking out lines equal to these, so they must not repeat a line that
 * was there earlier.
 */
const MEMORY_ADDED = [
  '- Safari activation fell to 24% on 29 Oct, after v2.14.0;',
  '  mention it again only if it moves.',
];

/**
 * The memory as it is after run 23. The added lines are spread in where they belong, and the
 * earlier text is derived from this one rather than written out again.
 */
const MEMORY_LINES = [
  ...BASELINES,
  '',
  '## Watching',
  '- Signups from the pricing page doubled on 27 Oct,',
  '  most of them from one newsletter.',
  ...MEMORY_ADDED,
  '',
  '## Ignore',
  TO_IGNORE,
];

export const MEMORY_NOW = MEMORY_LINES.join('\n');
/**
 * What run 23 started from. Together with `MEMORY_ADDED` as the run's diff it leads exactly to
 * `MEMORY_NOW`.
 */
const MEMORY_BEFORE = MEMORY_LINES.filter(line => !MEMORY_ADDED.includes(line)).join('\n');

export const findings = (title: string, summary = '', body = ''): RoutineReport => ({
  outcome: 'findings',
  title,
  summary,
  body,
});

/**
 * The outcome has to follow the spread, or the "findings" inside it would win. Summary and body
 * stay empty.
 */
const nothing = (title = 'All metrics within normal range'): RoutineReport => ({
  ...findings(title),
  outcome: 'nothing',
});

/**
 * Used twice, as the report of run 23 and as the input of the `routine_report` call in its
 * transcript.
 */
export const DIGEST_REPORT = findings(
  'Activation on Safari fell from 38% to 24%',
  'The drop began on Wednesday afternoon, right after v2.14.0 went out. Other browsers are unchanged.',
  [
    '- **Where:** 58% leave at the workspace form, against 31% before.',
    '- **Errors:** a new `TypeError` in `onboarding/workspace.tsx`, 212 times, all on Safari.',
    '- **Signups:** 437, within their usual range.',
  ].join('\n'),
);

/**
 * The tuple keeps the list below to a line for each routine. Its last item may be missing, which
 * leaves `nextRunAt` null, as suits a routine that is switched off. `more` is spread last and can
 * replace anything.
 */
const fixture = (
  [id, name, icon, cron, project, next]: [string, string, string, string, string, string?],
  more: Partial<Routine> = {},
): Routine =>
  routine({
    id,
    name,
    icon,
    cron,
    directory: folderOf(project),
    projectName: project,
    nextRunAt: next ? at(next) : null,
    ...more,
  });

/**
 * A function, so that each caller gets new objects to change. The next runs are written out by
 * hand and must be the first that the cron names after 10:01 on the Thursday. "30 9 * * 4" has
 * already passed that day and so moves on to 11-06, while the hourly one comes at 11:00.
 */
export const initialRoutines = (): Routine[] => [
  fixture([DIGEST_ID, 'Daily analytics digest', 'chart', '0 9 * * 1-5', 'tesko', '10-31 09:00'], {
    prompt: DIGEST_PROMPT,
    model: { providerID: 'anthropic', modelID: 'claude-sonnet-5-5', variant: 'medium' },
    createdFrom: { sessionID: ROUTINES_ACTIVE_SESSION },
    memoryUpdatedByRunId: 'run_dg_23',
  }),
  fixture(['b2c3d4e5', 'Weekly bug triage', 'bug', '30 9 * * 4', 'vorrel-ui', '11-06 09:30']),
  fixture(['c3d4e5f6', 'Crash report sweep', 'alert', '0 7 * * *', 'vorrel-ui', '10-31 07:00']),
  fixture(['d4e5f6a7', 'Docs drift check', 'book', '30 8 * * 3', 'vorrel-ui', '11-05 08:30']),
  fixture(['e5f6a7b8', 'Dependency audit', 'package', '0 14 * * 5', 'lumerant', '10-31 14:00'], {
    access: 'edit',
  }),
  fixture(['f6a7b8c9', 'Competitor pricing scan', 'tag', '0 10 * * 4', 'marketing', '11-06 10:00']),
  fixture(['a7b8c9d0', 'Error budget check', 'shield', '0 * * * *', 'tesko', '10-30 11:00'], {
    notify: 'failures',
  }),
  fixture(['b8c9d0e1', 'Release notes draft', 'tag', '0 16 * * 5', 'vorrel-ui'], { enabled: false }),
];

/** By the letters in a run's id. */
const ROUTINE_OF = {
  dg: DIGEST_ID,
  tr: 'b2c3d4e5',
  cr: 'c3d4e5f6',
  dd: 'd4e5f6a7',
  da: 'e5f6a7b8',
  cp: 'f6a7b8c9',
  eb: 'a7b8c9d0',
  rn: 'b8c9d0e1',
};

/**
 * Named once because run 30 lists both audits as folded and as unread, and each is also a run of
 * its own. The ids must equal the ones that `one` builds, such as "run_da_28".
 */
const AUDIT_28 = { id: 'run_da_28', seq: 28, title: 'Two dependencies have security fixes' };
const AUDIT_29 = { id: 'run_da_29', seq: 29, title: 'Three dependencies have security fixes' };
/**
 * Read at 14:09, the minute in which run 30 ended, and pointing to that run.
 */
const FOLDED = { readAt: at('10-24 14:09'), foldedInto: { id: 'run_da_30', seq: 30 } };

/**
 * Expects every routine that `ROUTINE_OF` names to be in the list. If one were missing, building
 * its first run would throw.
 */
export function initialRuns(routines: Routine[]): RoutineRun[] {
  /** `times` is the day, then when it was queued, started, ended and read, as far as it came. */
  const one = (
    code: keyof typeof ROUTINE_OF,
    seq: number,
    status: RoutineRun['status'],
    times: string,
    more: Partial<RoutineRun> = {},
  ) => {
    // "10-30 09:00 09:02 09:04:14" gives the day and three times: queued at 9:00, started at 9:02,
    // ended at 9:04:14. The read time is missing, so the run is unread.
    const [day, ...clock] = times.split(' ');
    // Times are taken by position, so none can be skipped: a run can't have an end without a
    // start. All of them fall on the same day. Only the first has no default, as every run has
    // been queued.
    const [queuedAt, startedAt = null, endedAt = null, readAt = null] = clock.map(time =>
      at(`${day} ${time}`),
    );
    const of = routines.find(({ id }) => id === ROUTINE_OF[code])!;
    // `more` comes last, so the `readAt` in `FOLDED` replaces the null that the missing fourth
    // time left.
    return run(of, { id: `run_${code}_${seq}`, seq, status, queuedAt, startedAt, endedAt, readAt, ...more });
  };
  // Between them the runs show each stage as it stands at 10:01: queued, running, waiting for an
  // answer, done and failed. Queued runs set `sessionID` to null, since `run` would otherwise give
  // them a session before they have started. Entries are grouped by routine and not strictly by
  // time, so a reader of the list can't rely on its order.
  return [
    one('dg', 23, 'done', '10-30 09:00 09:02 09:04:14', {
      report: DIGEST_REPORT,
      sessionID: 'ses_run_digest_thu30',
      notes: ['Waited 2 min in line for a free slot.'],
      notifiedAt: at('10-30 09:04'),
      tokens: 38_200,
      memoryDiff: { added: MEMORY_ADDED },
      memoryAtStart: MEMORY_BEFORE,
    }),
    one('dg', 22, 'done', '10-29 09:00 09:01 09:02:48 09:03', { report: nothing() }),
    one('dg', 21, 'done', '10-28 09:00 09:07 09:09:30 10:00', {
      report: findings('Signups from the pricing page doubled'),
      notes: ['Waited 6 min in line behind "Dependency audit".'],
    }),
    one('dg', 20, 'done', '10-27 09:41 09:41 09:43:02 11:00', {
      trigger: 'catch_up',
      report: findings('Weekend signups were 18% below their baseline'),
      notes: ['Caught up at 9:41: the box was restarting at 9:00.'],
    }),
    one('dg', 19, 'done', '10-24 09:00 09:01 09:02:39 09:05', { report: nothing() }),
    one('dg', 18, 'failed', '10-23 09:00 09:00 09:00:18 11:12', {
      error: 'The analytics service answered 401: its API key was rotated',
      notes: ['Fixed by updating the secret; run again at 11:12.'],
    }),
    one('dg', 17, 'done', '10-22 09:00 09:01 09:02:51 09:05', { report: nothing() }),
    one('tr', 9, 'needs_input', '10-30 09:49 09:49', {
      question:
        '14 bug reports are older than 90 days and have no reproduction. Close them as stale, or keep them at low priority?',
    }),
    one('cr', 40, 'done', '10-30 07:00 07:00 07:02', {
      trigger: 'catch_up',
      report: findings(
        'A new crash when a large file is dropped on the editor',
        'It hit 23 people since yesterday evening. All of them are on v2.14.0.',
      ),
    }),
    one('dd', 12, 'running', '10-30 09:57:19 09:57:19', { trigger: 'manual' }),
    one('da', 30, 'done', '10-24 14:00 14:00 14:09', {
      report: findings(
        'Four dependencies have security fixes, one of them critical',
        'The critical one is in the image resizer. A draft pull request updates all four.',
      ),
      folds: [AUDIT_28, AUDIT_29].map(({ id, seq }) => ({ id, seq })),
      unreadAtStart: [AUDIT_29, AUDIT_28].map(report => ({ ...report, coverage: 'full', rev: 1 })),
    }),
    one('da', 28, 'done', '10-10 14:00 14:00 14:06', { report: findings(AUDIT_28.title), ...FOLDED }),
    one('da', 29, 'done', '10-17 14:00 14:00 14:07', { report: findings(AUDIT_29.title), ...FOLDED }),
    one('da', 31, 'queued', '10-30 10:01', { trigger: 'manual', sessionID: null }),
    one('cp', 8, 'running', '10-30 10:00:09 10:00:09'),
    one('eb', 204, 'done', '10-30 09:00 09:00 09:00:40 09:01', { report: nothing('Within budget') }),
    one('eb', 205, 'queued', '10-30 10:00', { sessionID: null }),
    one('rn', 5, 'failed', '10-24 16:00 16:00 16:00:20 16:30', { error: 'GitHub token expired' }),
  ];
}

/**
 * Must match the chat of the same id in `CHATS`, whose title is repeated here.
 */
const BILLING_CHAT = { sessionID: 'ses_routines_billing', sessionName: 'Deploy new billing service' };

/**
 * The label doubles as the prompt. Repeating and belonging to the billing chat are the defaults,
 * and a caller that wants otherwise has to override them after spreading the result.
 */
const followup = (id: string, label: string, cron: string, nextFireAt: number): RoutineFollowup => ({
  id,
  label,
  prompt: label,
  cron,
  recurring: true,
  nextFireAt,
  routineId: null,
  ...BILLING_CHAT,
});

/**
 * New objects on each call, as with the routines. The third is for a single moment, 17:30 on 30
 * October, so it turns off `recurring`, and it also moves to another chat. Those keys must stay
 * below the spread to take effect.
 */
export const initialFollowups = (): RoutineFollowup[] => [
  followup('fu_deploy', 'Check whether the deploy finished', '*/5 * * * *', minutesAgo(-3)),
  followup('fu_billing', 'Write up what changed in billing this week', '0 17 * * 5', at('10-31 17:00')),
  {
    ...followup('fu_push', 'Remind me to push the release', '30 17 30 10 *', at('10-30 17:30')),
    recurring: false,
    sessionID: 'ses_routines_csv',
    sessionName: 'Add CSV export',
  },
];
