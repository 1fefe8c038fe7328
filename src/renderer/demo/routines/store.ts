/**
 * The books that a box keeps of its routines, in memory. It runs nothing and tells nobody of a change. Records are
 * replaced and never changed, so an answer stays what it was.
 */
import type {
  ConvertPreview,
  MoveToChatTarget,
  Routine,
  RoutineDetail,
  RoutineFollowup,
  RoutineInput,
  RoutineQuery,
  RoutineRun,
  RoutineRunDetail,
  RoutineStats,
  RoutinesSummary,
  ScheduledJob,
} from '../../../shared/routines.ts';
import { hasFailed, isResolvedUpdate, momentOf } from '../../routines/runs.ts';
import { routinesSessionList } from './chats.ts';
import {
  at,
  routine as buildRoutine,
  run as buildRun,
  DIGEST_ID,
  folderOf,
  initialFollowups,
  initialRoutines,
  initialRuns,
  MEMORY_NOW,
  ROUTINES_ACTIVE_SESSION,
  ROUTINES_T0,
  TZ,
} from './fixtures.ts';

/**
 * Only reported in the summary. runNow queues a run without looking at it.
 */
export const CONCURRENCY = 2;
/**
 * Caps the list of findings in a summary; the unread count beside it covers the ones cut off too.
 */
const FINDINGS_LISTED = 20;
const PAGE_SIZE = 30;

/** What the store keeps, and what it has to know of the box around it. */
export interface RoutinesWorld {
  /**
   * The store pushes to these lists, writes into them and reassigns them on this very object, so
   * two stores given one world share their changes.
   */
  routines: Routine[];
  runs: RoutineRun[];
  followups: RoutineFollowup[];
  /** These two by routine id. Stats are for a routine with more of a past than its runs tell. */
  memory: Map<string, string>;
  /**
   * Without an entry here, get() works the figures out from the runs that are kept.
   */
  stats: Map<string, RoutineStats>;
  /**
   * The last number minted, shared by routine and run ids.
   */
  ids: number;
  now(): number;
  nextOf(cron: string): number | null;
  chatTitle(sessionId: string): string | null;
}

/** The demo's clock stands still, so every next run is on the day after. */
function nextOf(cron: string): number {
  const [minute, hour] = cron.trim().split(/\s+/).map(Number);
  const tomorrow = at('10-31 09:00');
  return Number.isInteger(minute) && Number.isInteger(hour)
    ? new Date(tomorrow).setHours(hour!, minute)
    : tomorrow;
}

/**
 * The runs are built from the same routines that the world then holds.
 */
export function demoWorld(): RoutinesWorld {
  const routines = initialRoutines();
  return {
    routines,
    runs: initialRuns(routines),
    followups: initialFollowups(),
    memory: new Map([[DIGEST_ID, MEMORY_NOW]]),
    stats: new Map([[DIGEST_ID, { runCount: 23, firstRunAt: at('10-01 09:00'), avgTokens: 41_000 }]]),
    ids: 0,
    now: () => ROUTINES_T0,
    nextOf,
    chatTitle: sessionId => routinesSessionList.find(({ id }) => id === sessionId)?.title ?? null,
  };
}

/**
 * One answer for whichever follow-up is asked about. A test pins the length of the instructions at
 * 229 characters.
 */
const PREVIEW: ConvertPreview = {
  instructions:
    "Write up what changed in the billing service over the last seven days: merged pull requests that touch it, migrations that were run, and webhook failures seen by the error tracker. Compare these with the previous week's write-up.",
  memory: [
    '- Billing lives in services/billing and deploys on every',
    '  merge to main.',
    '- Watch the retry fix for failed webhooks, which went out',
    '  on 28 Oct.',
    '- Last write-up: 6 pull requests, 1 migration, 3 failures.',
  ].join('\n'),
  rewritten: true,
};

/**
 * What update() lets through. Other keys, such as id, destination or nextRunAt, are dropped
 * without an error.
 */
const EDITABLE = [
  'name',
  'prompt',
  'icon',
  'directory',
  'cron',
  'access',
  'model',
  'notify',
  'rollUp',
  'enabled',
];

const isFinding = (run: RoutineRun): boolean =>
  hasFailed(run) || (run.status === 'done' && run.report?.outcome === 'findings') || isResolvedUpdate(run);

export const isUnread = (run: RoutineRun): boolean => run.readAt === null && isFinding(run);

/**
 * Sorts a copy, so the world's lists keep their order. Entries with equal keys stay in the order
 * they came in.
 */
const sortedBy = <T>(list: T[], key: (entry: T) => number): T[] => list.toSorted((a, b) => key(a) - key(b));

const newestFirst = (runs: RoutineRun[]) => sortedBy(runs, run => -momentOf(run));

function found<T extends { id: string }>(list: T[], id: string, what: string): T {
  const entry = list.find(each => each.id === id);
  if (!entry) throw new Error(`No ${what} with that id`);
  return entry;
}

/** Puts a changed copy in the entry's place. */
export function amend<T extends { id: string }>(list: T[], id: string, patch: Partial<T>): T {
  // The id must be in the list. The callers here have taken it from there or looked it up before.
  const place = list.findIndex(each => each.id === id);
  const changed = { ...list[place]!, ...patch };
  list[place] = changed;
  return changed;
}

/**
 * The default is evaluated at each call, so a store made without an argument gets a newly built
 * world.
 */
export function createRoutinesStore(world = demoWorld()) {
  const routineOf = (id: string) => found(world.routines, id, 'routine');
  // Highest seq first: runNow takes the first entry for the latest run, and runGet reads
  // neighbours off this order.
  const runsOf = (id: string) =>
    sortedBy(
      world.runs.filter(({ routineId }) => routineId === id),
      run => -run.seq,
    );
  const inStatus = (wanted: RoutineRun['status']) => world.runs.filter(({ status }) => status === wanted);
  // Counts in hexadecimal: with a length of 8, the tenth id is "0000000a".
  const mint = (length: number) => {
    world.ids += 1;
    return world.ids.toString(16).padStart(length, '0');
  };
  /** Every change may move the next run. */
  const change = (id: string, patch: Partial<Routine>): Routine => {
    // An unknown id throws here, before anything is written. The patch is laid over the routine
    // first, so the next run follows from the new values.
    const { enabled, destination, cron } = { ...routineOf(id), ...patch };
    const nextRunAt = enabled && destination.type === 'new-session' ? world.nextOf(cron) : null;
    // nextRunAt comes after the patch and wins over one that the patch may carry. It is null for a
    // disabled routine and for one that lives in a chat.
    return amend(world.routines, id, { ...patch, nextRunAt });
  };

  async function create({ memory = '', ...input }: RoutineInput): Promise<Routine> {
    const id = mint(8);
    // Fields given as null or undefined are left out, so buildRoutine sees them as absent.
    const given = Object.entries(input).filter(([, value]) => value !== null && value !== undefined);
    // The project's name is the last non-empty part of the directory: "/home/dev/shop/" gives
    // "shop", and "/" gives null.
    world.routines.push(
      buildRoutine({
        ...(Object.fromEntries(given) as typeof input),
        id,
        projectName: input.directory.split('/').findLast(Boolean) ?? null,
        createdAt: world.now(),
        updatedAt: world.now(),
      }),
    );
    world.memory.set(id, memory);
    // An empty patch, just to have the next run worked out. This needs the routine to be in the
    // list already.
    return change(id, {});
  }

  return {
    create,

    async summary(): Promise<RoutinesSummary> {
      const unread = newestFirst(world.runs.filter(isUnread));
      const needs = newestFirst(inStatus('needs_input'));
      // The run queued last, which need not be the one with the highest seq. On a tie the higher
      // seq wins, as runsOf puts it first.
      const lastRunOf = (id: string) => sortedBy(runsOf(id), run => -run.queuedAt)[0] ?? null;
      // The list of routines is copied because amend writes into the world's own array and would
      // change an answer already given.
      return {
        findings: unread.slice(0, FINDINGS_LISTED),
        unread: unread.length,
        needs,
        needsYou: needs.length,
        concurrency: CONCURRENCY,
        routines: [...world.routines],
        lastRuns: Object.fromEntries(world.routines.map(({ id }) => [id, lastRunOf(id)])),
        running: sortedBy(inStatus('running'), run => run.startedAt ?? 0),
        waiting: sortedBy(inStatus('queued'), run => run.queuedAt),
        followups: sortedBy(world.followups, followup => followup.nextFireAt ?? Number.MAX_SAFE_INTEGER),
        orphaned: [],
        tz: TZ,
        now: world.now(),
      };
    },

    async get(id: string, { beforeSeq, findingsOnly }: RoutineQuery = {}): Promise<RoutineDetail> {
      const routine = routineOf(id);
      const all = runsOf(id);
      // The filters come before the cut, so a page holds up to 30 runs that match. Findings folded
      // into another run are left out when only findings are asked for.
      const runs = all
        .filter(run => !findingsOnly || (isFinding(run) && run.foldedInto === null))
        .filter(run => beforeSeq === undefined || run.seq < beforeSeq)
        .slice(0, PAGE_SIZE);
      const stats = world.stats.get(id) ?? {
        runCount: all.length,
        firstRunAt: sortedBy(all, run => run.queuedAt)[0]?.queuedAt ?? null,
        avgTokens: null,
      };
      // Compares with the stats and not with the runs kept: the digest has 23 in its stats and 7
      // here, so this is true.
      const hasMore = beforeSeq === undefined && !findingsOnly && stats.runCount > runs.length;
      return { routine, memory: world.memory.get(id) ?? '', runs, hasMore, stats };
    },

    async update(id: string, patch: Partial<RoutineInput>): Promise<Routine> {
      // Only undefined is dropped. Unlike in create(), a null goes through and replaces the old
      // value.
      const taken = Object.entries(patch).filter(
        ([key, value]) => EDITABLE.includes(key) && value !== undefined,
      );
      return change(id, { ...Object.fromEntries(taken), updatedAt: world.now() });
    },

    async delete(id: string) {
      // An unknown id removes nothing and gets the same answer.
      world.routines = world.routines.filter(routine => routine.id !== id);
      world.runs = world.runs.filter(({ routineId }) => routineId !== id);
      return { deleted: true };
    },

    async runNow(id: string, trigger: RoutineRun['trigger'] = 'manual') {
      const routine = routineOf(id);
      // A run in needs_input does not count as live, so its routine can be queued again.
      const live = world.runs.find(
        ({ routineId, status }) => routineId === id && (status === 'queued' || status === 'running'),
      );
      if (live) return { run: live, alreadyQueued: true };
      // A routine without runs starts at seq 1.
      const run = buildRun(routine, {
        id: mint(10),
        seq: (runsOf(id)[0]?.seq ?? 0) + 1,
        status: 'queued',
        trigger,
        queuedAt: world.now(),
        sessionID: null,
      });
      world.runs.push(run);
      return { run, alreadyQueued: false };
    },

    async runGet(runId: string): Promise<RoutineRunDetail> {
      const run = found(world.runs, runId, 'run');
      const runs = runsOf(run.routineId);
      // Found by identity, which works because runsOf passes on the very objects in world.runs.
      // The entry after it is the older run; at either end the neighbour's id is null.
      const place = runs.indexOf(run);
      return {
        run,
        routine: routineOf(run.routineId),
        prevRunId: runs[place + 1]?.id ?? null,
        nextRunId: runs[place - 1]?.id ?? null,
      };
    },

    async markRead(ids: string[] | 'all') {
      // "all" takes unread findings, whereas a list of ids takes any run not yet read, finding or
      // not. Ids that match no run are ignored, and updated counts only the runs changed.
      const read = world.runs.filter(run =>
        ids === 'all' ? isUnread(run) : run.readAt === null && ids.includes(run.id),
      );
      for (const { id } of read) amend(world.runs, id, { readAt: world.now() });
      return { updated: read.length };
    },

    async memorySet(id: string, text: string) {
      // Looked up first, so that an unknown id throws and leaves no memory behind.
      world.memory.set(routineOf(id).id, text);
      return { ok: true };
    },

    keepInSidebar: (_runId: string): Promise<never> =>
      Promise.reject(new Error('Not available in the demo.')),

    async convertPreview(followupId: string): Promise<ConvertPreview> {
      found(world.followups, followupId, 'follow-up');
      return PREVIEW;
    },

    convertCommit(followupId: string, input: RoutineInput): Promise<Routine> {
      // The follow-up goes before the routine is made. An id that is not there removes nothing,
      // and the routine is created all the same.
      world.followups = world.followups.filter(({ id }) => id !== followupId);
      return create(input);
    },

    async moveToChat(id: string, target: MoveToChatTarget) {
      // Read before change() below sets the routine's nextRunAt to null; the follow-up needs the
      // old time.
      const { name, prompt, cron, enabled, createdFrom, nextRunAt } = routineOf(id);
      // A given session wins, then the one the routine was created from, then the active one.
      const sessionID =
        target.type === 'session' ? target.sessionID : (createdFrom?.sessionID ?? ROUTINES_ACTIVE_SESSION);
      const followup: RoutineFollowup = {
        id: `fu_${id}`,
        prompt,
        label: name,
        cron,
        recurring: true,
        sessionID,
        sessionName: world.chatTitle(sessionID),
        nextFireAt: nextRunAt,
        routineId: id,
      };
      world.followups.push(followup);
      // Keeps the enabled state for moveBack, which restores it even if the routine was switched
      // on or off in between.
      const destination = {
        type: 'session',
        sessionID,
        followupId: followup.id,
        enabledBeforeMove: enabled,
      } as const;
      return { routine: change(id, { destination }), followup };
    },

    async moveBack(id: string): Promise<Routine> {
      const { destination, enabled } = routineOf(id);
      world.followups = world.followups.filter(({ routineId }) => routineId !== id);
      // A routine that was not in a chat keeps its enabled state. change() works out the next run
      // again.
      return change(id, {
        destination: { type: 'new-session' },
        enabled: destination.type === 'session' ? destination.enabledBeforeMove : enabled,
      });
    },

    // No session id, or an empty one, lists the jobs of every session. The routineId key is left
    // out altogether for a follow-up without a routine.
    scheduleList: async (sessionId?: string): Promise<ScheduledJob[]> =>
      world.followups
        .filter(({ sessionID }) => !sessionId || sessionID === sessionId)
        .map(({ id, cron, prompt, recurring, label, sessionID, routineId }) => ({
          id,
          cron,
          prompt,
          recurring,
          label,
          kind: 'prompt',
          sessionID,
          directory: folderOf('vorrel-ui'),
          createdAt: world.now(),
          lastFiredMinute: null,
          ...(routineId && { routineId }),
        })),
  };
}
