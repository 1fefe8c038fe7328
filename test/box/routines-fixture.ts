/** The demo's routines on a box that runs them, moved to today. */
import {
  analyticsChatMessages,
  routineRunMessages,
  routinesExtraModels,
  routinesSessionList,
} from '../../src/renderer/demo/routines/chats.ts';
import {
  routine as buildRoutine,
  findings,
  folderOf,
  ROUTINES_ACTIVE_SESSION,
  ROUTINES_T0,
} from '../../src/renderer/demo/routines/fixtures.ts';
import { daysSinceDemo } from '../../src/renderer/demo/routines/moved-world.ts';
import { amend, demoWorld } from '../../src/renderer/demo/routines/store.ts';
import { DAY_MS, daysLater } from '../../src/renderer/routines/dates.ts';
import { isTerminal } from '../../src/renderer/routines/runs.ts';
import type { Routine, RoutineRun } from '../../src/shared/routines.ts';
import type { Agents } from './agents/agents.ts';
import { bookRun, fileReport, startRun, usualRun } from './agents/routine-runs.ts';
import { showInSidebar } from './answers/routines.ts';
import { bash, read, type Step } from './script.ts';

/**
 * Fills a box with the demo's routines, follow-ups, runs and chats, with their times moved up to
 * now, and then plays the runs through the box's agents. `withRoutines` replaces the lists in the
 * shared routines state first and only then adds its own troubled routines, which would otherwise
 * be lost. After that it goes through the runs: finished ones get a chat that looks back, those
 * under way start with a script that fits their status, and queued ones are left waiting.
 * `manyRoutines` stands apart and only books finished runs, without any agent at work.
 */
const HOUR = 3_600_000;
const BILLING_CHAT = 'ses_routines_billing';

/** A finished run moves by whole days and keeps its time of day; one that goes on keeps its age. */
function movedToToday(run: RoutineRun): RoutineRun {
  const now = Date.now();
  // A live run that was queued 10 minutes before ROUTINES_T0 is now queued 10 minutes ago. A
  // finished one goes through `daysLater` instead.
  const move = (time: number) =>
    isTerminal(run.status) ? daysLater(time, daysSinceDemo(now)) : time + now - ROUTINES_T0;
  // Null stays null, so a run that hasn't started, ended or been read doesn't get a time by the
  // move.
  const moved = (time: number | null) => time && move(time);
  return {
    ...run,
    queuedAt: move(run.queuedAt),
    startedAt: moved(run.startedAt),
    endedAt: moved(run.endedAt),
    readAt: moved(run.readAt),
    notifiedAt: moved(run.notifiedAt),
  };
}

function addRoutine(
  { core }: Agents,
  id: string,
  name: string,
  cron: string,
  more: Partial<Routine> = {},
): Routine {
  const world = core.state.routines;
  const place = { directory: folderOf('lumerant'), projectName: 'lumerant' };
  // `more` comes last, so it can replace the time worked out from the cron, even with null.
  const routine = buildRoutine({ id, name, cron, ...place, nextRunAt: world.nextOf(cron), ...more });
  world.routines.push(routine);
  return routine;
}

function addChats({ core }: Agents) {
  const { state } = core;
  state.models.push(...routinesExtraModels);
  for (const { id, title, directory } of routinesSessionList) {
    state.folders.add(directory);
    // Only the active session gets messages; the others start empty.
    core.createSession(directory, {
      id,
      title,
      messages: id === ROUTINES_ACTIVE_SESSION ? analyticsChatMessages() : [],
    });
    showInSidebar(core, id);
  }
  const prompt = 'Tell finance that staging is up';
  state.schedules.push({
    id: 'sch_finance',
    kind: 'notify',
    cron: '0 16 * * *',
    recurring: false,
    prompt,
    sessionID: BILLING_CHAT,
  });
  const hook = (id: string, label: string) => ({
    id,
    label,
    url: `https://build-box.internal/hook/${id}`,
    sessionID: BILLING_CHAT,
  });
  state.webhooks.push(
    { ...hook('3f9a1c', 'Release pipeline finished'), lastDeliveredAt: Date.now() - HOUR, deliveries: 4 },
    { ...hook('b72e04', 'Backfill progress'), unsigned: true },
  );
}

/** Three more unread reports, a run that wants a permission, and a routine whose chat is gone. */
function addTroubles(agents: Agents) {
  const { core } = agents;
  const backup = addRoutine(agents, 'c9d0e1f2', "Restore last night's backup", '0 6 * * *', {
    icon: 'shield',
    rollUp: false,
  });
  // Laid over a finished run below. The second has no status of its own and so stays "done".
  const endings: Partial<RoutineRun>[] = [
    { status: 'timed_out' },
    { report: findings('The restore took twice as long as usual', '41 minutes instead of 19.') },
    { status: 'failed', error: 'The snapshot could not be mounted' },
  ];
  for (const [at, ending] of endings.entries()) {
    // The oldest comes first: `at` 0 is three days ago, `at` 2 is yesterday. Each run lasts a
    // quarter of an hour.
    const queuedAt = Date.now() - (3 - at) * DAY_MS;
    const times = { queuedAt, startedAt: queuedAt, endedAt: queuedAt + HOUR / 4 };
    bookRun(core, backup, { id: `run_bk_${at + 1}`, seq: at + 1, status: 'done', ...times, ...ending });
  }
  const updates = addRoutine(agents, 'd0e1f2a3', 'Dependency updates', '30 9 * * 1,4', {
    icon: 'package',
    access: 'edit',
  });
  // No question is given here, and that is what makes `stepsOf` choose the step that needs a
  // permission.
  const queuedAt = Date.now() - HOUR / 2;
  bookRun(core, updates, { id: 'run_du_1', seq: 1, status: 'needs_input', queuedAt, startedAt: queuedAt });
  // Nothing here creates the session that it points to, and null takes away its next run.
  addRoutine(agents, 'e1f2a3b4', 'Watch the backfill', '*/30 * * * *', {
    nextRunAt: null,
    destination: { type: 'session', sessionID: 'ses_gone', followupId: 'fu_gone', enabledBeforeMove: true },
  });
}

/**
 * Meant for runs under way. A running one reads a file and then holds until "routines" is
 * released; one without a question stops at the permission for bash; one with a question waits for
 * the answer, repeats it and files its report.
 */
function stepsOf({ status, question, seq }: RoutineRun): Step[] {
  if (status === 'running') return [read('docs/index.md'), { hold: 'routines' }, ...usualRun(seq)];
  if (!question)
    return [
      bash('npm install stripe@19', 'added 1 package\n', { needs: { permission: 'bash' } }),
      ...usualRun(seq),
    ];
  return [
    {
      ask: [{ header: 'Old reports', question, options: [{ label: 'Close them' }, { label: 'Keep them' }] }],
    },
    { say: answer => `Noted: ${answer}.\n` },
    fileReport(findings('14 old bug reports are settled', 'Six new ones have an owner.')),
  ];
}

/** Eleven routines: two run until "routines" is released, two wait in line, two ask, and six reports are unread. */
export function withRoutines(agents: Agents) {
  const { core } = agents;
  const world = core.state.routines;
  const demo = demoWorld();
  addChats(agents);
  // A routine that is switched off has no next run; for the others it is worked out afresh from
  // the cron and not moved from the demo's date.
  world.routines = demo.routines.map(each => ({
    ...each,
    nextRunAt: each.enabled ? world.nextOf(each.cron) : null,
  }));
  world.followups = demo.followups.map(each => ({ ...each, nextFireAt: world.nextOf(each.cron) }));
  world.runs = demo.runs.map(movedToToday);
  world.memory = demo.memory;
  addTroubles(agents);

  // Those that ask come last, when both slots are taken: the room that they leave goes to nobody.
  for (const run of world.runs.toSorted(
    (a, b) => Number(a.status === 'needs_input') - Number(b.status === 'needs_input'),
  )) {
    if (run.status === 'queued') continue;
    // Set to the run's start while its chat is made, and back to null before the next run, so that
    // no run leaves its time behind for what follows.
    core.past = run.startedAt;
    if (!isTerminal(run.status)) startRun(agents, run.id, stepsOf(run));
    else {
      // Each started run needs its routine in the list: without it this line throws.
      const { directory, name, prompt } = world.routines.find(({ id }) => id === run.routineId)!;
      const session = core.createSession(directory, { id: run.sessionID!, title: name });
      // This one run has a transcript ready; the others get theirs from a short script that ends
      // in the run's report, or in giving up if there is none.
      if (run.id === 'run_dg_23') session.messages = routineRunMessages();
      else
        agents.ask(session, prompt, [
          read('README.md'),
          run.report ? fileReport(run.report) : { say: 'I can’t go on.\n' },
        ]);
      // The run's own count wins, then what the session has used, then null.
      amend(world.runs, run.id, { tokens: run.tokens ?? session.context?.totalInput ?? null });
    }
    core.past = null;
  }
}

/** So many routines, each with one run behind it. */
export const manyRoutines = (count: number) => (agents: Agents) => {
  for (let n = 0; n < count; n += 1) {
    // The id is "f" and seven hex digits: n = 10 gives f000000a. The minute wraps after 59, so n =
    // 61 runs at 9:01 like n = 1.
    const routine = addRoutine(
      agents,
      `f${n.toString(16).padStart(7, '0')}`,
      `Routine ${n + 1}`,
      `${n % 60} 9 * * *`,
    );
    const queuedAt = Date.now() - DAY_MS;
    // Queued a day ago, done after 90 seconds and read an hour after queueing, so none of them
    // counts as unread.
    const times = { queuedAt, startedAt: queuedAt, endedAt: queuedAt + 90_000, readAt: queuedAt + HOUR };
    bookRun(agents.core, routine, { id: `run_many_${n}`, seq: 1, status: 'done', sessionID: null, ...times });
  }
};
