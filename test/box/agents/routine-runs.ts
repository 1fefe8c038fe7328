/** Routines at work: a run waits for a slot, gets a session and an agent, asks, reports and is folded. */
import { run as buildRun, findings } from '../../../src/renderer/demo/routines/fixtures.ts';
import {
  amend,
  CONCURRENCY,
  createRoutinesStore,
  isUnread,
} from '../../../src/renderer/demo/routines/store.ts';
import { isTerminal } from '../../../src/renderer/routines/runs.ts';
import type { Routine, RoutineReport, RoutineRun } from '../../../src/shared/routines.ts';
import type { BoxCore } from '../core.ts';
import { bash, read, type Step, type ToolCall } from '../script.ts';
import type { Agents } from './agents.ts';
import type { Turn } from './reply.ts';
import { work } from './turn.ts';

/**
 * Sends an empty payload: the event says that something about routines changed, not what.
 */
export const tellRoutines = (core: BoxCore) => core.send({ kind: 'routines.updated', payload: {} });

/** The step that ends a run well. `remember` is added to the routine's memory. */
export const fileReport = (report: RoutineReport, remember: string[] = []): ToolCall => ({
  call: 'routine_report',
  title: 'Report filed',
  input: { ...report, remember },
  output: 'Report filed.',
});

/**
 * Stands in when no script is queued for a run, see startWaiting. The number goes into the
 * remembered line, so run 7 adds "- Run 7 saw everything up to 9f3a1c2." to the routine's memory.
 */
export const usualRun = (seq: number): Step[] => [
  read('README.md'),
  bash('git log --oneline --since=yesterday', '9f3a1c2 Check the postcode while typing\n', { takes: 4000 }),
  { say: 'One change went out since the last run, and it touches the checkout.\n' },
  fileReport(
    findings(
      'One change touches the checkout',
      'The postcode is now checked while it is typed.',
      'Commit `9f3a1c2` changes **the address form**. Its tests pass, but none of them covers Safari.',
    ),
    [`- Run ${seq} saw everything up to 9f3a1c2.`],
  ),
];

/**
 * Keeps just the run's id and looks its record up in the state at each access, so no step works on
 * a stale copy. start books the script, file stores the report when its step has played, and end
 * settles the status.
 */
class Run {
  private readonly agents: Agents;
  private readonly id: string;

  constructor(agents: Agents, id: string) {
    this.agents = agents;
    this.id = id;
  }

  private get world() {
    return this.agents.core.state.routines;
  }

  private get record(): RoutineRun {
    // The run must be on the books before it is started; the lookup has no branch for an unknown
    // id.
    return this.world.runs.find(({ id }) => id === this.id)!;
  }

  private get routine(): Routine {
    return this.world.routines.find(({ id }) => id === this.record.routineId)!;
  }

  /**
   * For changes that may free a slot. Only runs with status running count towards the limit, so
   * one that turns to needs_input or ends can let a queued run in; hence startWaiting comes last,
   * after the new status is stored.
   */
  private change(patch: Partial<RoutineRun>) {
    amend(this.world.runs, this.id, patch);
    tellRoutines(this.agents.core);
    startWaiting(this.agents);
  }

  private notify(body: string) {
    const payload = { title: this.routine.name, body, tag: this.id, routineRunId: this.id };
    this.agents.core.send({ kind: 'desktopNotify', payload });
  }

  start(steps: Step[]) {
    const { agents, world, routine, record } = this;
    const { core } = agents;
    const session = core.createSession(routine.directory, { title: routine.name });
    // Without rollUp the list stays empty, and file will then fold nothing.
    const unread = world.runs.filter(run => routine.rollUp && run.routineId === routine.id && isUnread(run));
    // The status turns to running before start returns. startWaiting relies on that: it calls
    // itself right afterwards and must neither find this run queued again nor miss it in the
    // count. Memory and unread runs are noted as they are now, because both can change while the
    // run works.
    amend(world.runs, this.id, {
      status: 'running',
      sessionID: session.id,
      startedAt: record.startedAt ?? core.now(),
      memoryAtStart: world.memory.get(routine.id) ?? '',
      worktree: routine.access === 'edit' ? { branch: `routine/${routine.id}-${record.seq}` } : null,
      unreadAtStart: unread.map(({ id, seq, report, error }) => ({
        id,
        seq,
        title: report?.title ?? error ?? '',
      })),
    });
    tellRoutines(core);
    // The script goes to the front, ahead of what is already queued for later prompts. A step may
    // become several here: a question turns into three. The closing step is reached only if the
    // script plays to its end.
    agents.next.unshift([
      ...steps.flatMap(step => this.booked(step)),
      { do: () => this.end({ status: 'done' }) },
    ]);
    const prompt = {
      sessionId: session.id,
      text: routine.prompt,
      attachments: [],
      messageID: core.id('msg'),
    };
    // Not awaited: start returns while the turn may still be going on.
    void agents.run(session.id, this.untilStopped(work(agents, session, prompt)));
  }

  /**
   * The finally block also runs when the turn is closed early or throws. A run that already has a
   * terminal status is left as it is; otherwise it would stay open for good.
   */
  private *untilStopped(turn: Turn): Turn {
    try {
      yield* turn;
    } finally {
      // No other run begins on a box that is shutting down.
      if (!isTerminal(this.record.status)) {
        amend(this.world.runs, this.id, { status: 'cancelled', endedAt: this.world.now() });
        tellRoutines(this.agents.core);
      }
    }
  }

  /** The step, with what it means for the run's record. */
  private booked(step: Step): Step[] {
    // Wraps a step in two others: the record asks for input and a notification goes out before it,
    // and the record is back to running with no question after it.
    const waitingFor = (question: string): Step[] => [
      {
        do: () => {
          this.change({ status: 'needs_input', question });
          this.notify(question);
        },
      },
      step,
      { do: () => this.change({ status: 'running', question: null }) },
    ];
    // A form may hold several questions, but the record and the notification carry the first one.
    if ('ask' in step) return waitingFor(step.ask[0]!.question);
    // The record is closed before the failing step plays, so it already holds the status and the
    // error if the turn breaks off there.
    if ('fail' in step) return [{ do: () => this.end({ status: 'failed', error: step.fail }) }, step];
    if (!('call' in step)) return [step];
    if (step.needs) return waitingFor(`Allow ${step.title}?`);
    if (step.call !== 'routine_report') return [step];
    // fileReport put the lines to remember next to the report's own fields; here they part again,
    // since they go to the routine's memory and not into the report.
    const { remember, ...report } = step.input as unknown as RoutineReport & { remember: string[] };
    return [step, { do: () => this.file(report, remember) }];
  }

  private file(report: RoutineReport, added: string[]) {
    const { world, routine, id } = this;
    const { seq, unreadAtStart } = this.record;
    // Folds what was unread at the start and still is. If runs 3 and 4 were unread then and 4 has
    // been read since, only 3 is folded; a run that finished in the meantime stays unread, as this
    // report could not take it into account.
    const folded = world.runs.filter(
      run => isUnread(run) && unreadAtStart.some(unread => unread.id === run.id),
    );
    for (const run of folded) amend(world.runs, run.id, { readAt: world.now(), foldedInto: { id, seq } });
    if (added.length > 0) {
      // The filter drops a missing or empty memory, so the first entry doesn't begin with a blank
      // line. "- a" and an added "- b" become two lines.
      world.memory.set(routine.id, [world.memory.get(routine.id), ...added].filter(Boolean).join('\n'));
      amend(world.routines, routine.id, { memoryUpdatedByRunId: id });
    }
    amend(world.runs, id, {
      report,
      memoryDiff: { added },
      folds: folded.map(run => ({ id: run.id, seq: run.seq })),
    });
  }

  private end(ending: Pick<RoutineRun, 'status'> & Partial<RoutineRun>) {
    // The ending is laid over the record because the record itself is patched last; status and
    // error must already be the new ones for the decision below.
    const { report, error, status, sessionID } = { ...this.record, ...ending };
    const failed = status === 'failed';
    // A failure is told under "findings" too. A run that is done and whose report has another
    // outcome stays silent there, and under "failures" as well.
    const tells = {
      always: true,
      never: false,
      failures: failed,
      findings: failed || report?.outcome === 'findings',
    }[this.routine.notify];
    const now = this.world.now();
    const tokens = this.agents.core.session(sessionID!).context?.totalInput ?? null;
    if (tells) this.notify(report?.title ?? error ?? 'Finished');
    // Comes after the notification, because it may start the next queued run at once. One reading
    // of the clock serves both times.
    this.change({ ...ending, endedAt: now, notifiedAt: tells ? now : null, tokens });
  }
}

export const startRun = (agents: Agents, runId: string, steps: Step[]) => new Run(agents, runId).start(steps);

/** Gives the free slots to those that have waited longest. A run takes the script that is meant for the next prompt. */
export function startWaiting(agents: Agents) {
  const { runs } = agents.core.state.routines;
  const [next] = runs.filter(({ status }) => status === 'queued').toSorted((a, b) => a.queuedAt - b.queuedAt);
  // Tests for at least the limit, not for equality: a run that goes on after an answer becomes
  // running without asking for a slot.
  if (!next || runs.filter(({ status }) => status === 'running').length >= CONCURRENCY) return;
  startRun(agents, next.id, agents.next.shift() ?? usualRun(next.seq));
  // Goes on until nothing is queued or the slots are full. It comes to an end because each start
  // takes one run out of the queue.
  startWaiting(agents);
}

/** Puts a run on the books without playing it. */
export function bookRun(core: BoxCore, routine: Routine, given: Parameters<typeof buildRun>[1]): RoutineRun {
  const run = buildRun(routine, given);
  core.state.routines.runs.push(run);
  return run;
}

/** Starts whatever is due by now: routines get in line, and a chat's scheduled prompts go to its agent. */
export async function fireDue(agents: Agents) {
  const { core } = agents;
  const world = core.state.routines;
  const isDue = (time: number | null) => time !== null && time <= world.now();
  for (const { id, cron } of world.routines.filter(({ nextRunAt }) => isDue(nextRunAt))) {
    // Moved on before the await, so that another call in the meantime no longer finds the old time
    // due.
    amend(world.routines, id, { nextRunAt: world.nextOf(cron) });
    await createRoutinesStore(world).runNow(id, 'scheduled');
    tellRoutines(core);
  }
  for (const { id, cron, prompt, sessionID, recurring } of world.followups.filter(each =>
    isDue(each.nextFireAt),
  )) {
    const chat = core.state.sessions.get(sessionID);
    // Skipped before its time is touched: the prompt stays due and gets another chance at the next
    // call.
    if (!chat || chat.running) continue;
    if (recurring) amend(world.followups, id, { nextFireAt: world.nextOf(cron) });
    else world.followups = world.followups.filter(each => each.id !== id);
    agents.ask(chat, prompt, [{ say: 'Nothing has changed since the last time.\n' }]);
  }
  // Once at the end, when all due routines are in line, so the longest wait decides and not the
  // order of the loop.
  startWaiting(agents);
}
