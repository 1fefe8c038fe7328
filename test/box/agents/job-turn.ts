/** Background jobs at work: each runs in a session and a window of its own, and brings its result home. */
import type { DelegateJob, JobView } from '../../../src/shared/box-services.ts';
import { type BoxCore, findWindow, nextIndex } from '../core.ts';
import type { JobScript, Step } from '../script.ts';
import type { ChatSession } from '../state.ts';
import type { Agents, FinishedJob } from './agents.ts';
import { type Turn, workAside } from './reply.ts';

/** Writes a new revision of the job's progress and tells it. */
export function tellJob(
  core: BoxCore,
  job: DelegateJob,
  change: Partial<JobView>,
  more: Partial<DelegateJob> = {},
) {
  const now = core.now();
  // The first revision is 1 and each call adds one, under the epoch of this box's start.
  const rev = { epoch: core.startedAt, n: (job.view?.rev.n ?? 0) + 1 };
  // The order of the spreads matters. The state and start given first hold until the job has a
  // view; after that the old view's values win, then the change. Revision and time come last, so
  // no change can override them.
  job.view = {
    state: 'working',
    startedAt: now,
    ...job.view,
    lastProgressAt: now,
    ...change,
    rev,
    asOf: now,
  };
  // Comes before the frame is put together, so the frame carries the new status.
  Object.assign(job, more);
  const { id, status, activity, view } = job;
  core.send({ kind: 'delegate.updated', payload: { id, status, activity, view } });
}

/** The job's view while it works on one line of its plan. */
const onLine = (plan: string[], at: number): Partial<JobView> => ({
  headline: plan[at] ?? 'Wrapping up',
  steps: {
    done: at,
    total: plan.length,
    ...(plan[at] && { current: plan[at] }),
    items: plan.map((text, i) => ({ text, status: i < at ? 'done' : i === at ? 'current' : 'pending' })),
  },
  bar: at / plan.length,
});

/**
 * Makes a child session, records the job, gives it a window beside the parent's and sets it to
 * work without waiting for it.
 */
export function startJob(agents: Agents, parent: ChatSession, script: JobScript): DelegateJob {
  const { core } = agents;
  const child = core.createSession(parent.directory, { title: script.job, parentId: parent.id });
  const job: DelegateJob = {
    id: core.hexId(),
    name: script.job,
    status: 'running',
    launchState: 'running',
    origin: 'delegate',
    childSessionID: child.id,
    parentSessionID: parent.id,
    supersededBy: null,
    activity: null,
    createdAt: core.now(),
    completionOwner: 'brelo',
    completionDelivery: 'pending',
  };
  core.state.jobs.set(job.id, job);
  // A parent without a window still gets its job; there is just no window to show it in.
  const home = findWindow(core.state, parent.id);
  if (home) {
    home.project.windows.push({
      index: nextIndex(home.project.windows),
      name: script.job,
      active: false,
      paneCurrentPath: parent.directory,
      opencodeSessionId: child.id,
      job: { parentWindowIndex: home.window.index },
    });
    core.projectsChanged();
  }
  // The turn runs up to its first pause within this call, so the job usually has a view by the
  // time the caller gets it.
  agents.run(child.id, workOnJob(agents, job, child, script));
  return job;
}

function* workOnJob(
  agents: Agents,
  job: DelegateJob,
  child: ChatSession,
  { job: name, plan, result }: JobScript,
): Turn {
  const { core } = agents;
  const lines = plan.map(([line]) => line);
  // Each line of the plan becomes a step that tells the progress, followed by the line's own
  // steps. Two lines with two steps each give six steps, and the result is said as the seventh.
  const steps = plan.flatMap(([, own], at): Step[] => [
    { do: () => tellJob(core, job, onLine(lines, at)) },
    ...own,
  ]);
  // Stays false when the turn is stopped or throws, which is how the block below tells the two
  // ends apart.
  let done = false;
  try {
    job.result = yield* workAside(agents, child, name, [...steps, { say: result }]);
    done = true;
  } finally {
    const state = done ? 'completed' : 'stopped';
    // Nothing of a stopped job is left to hand to the parent.
    if (!done) job.completionDelivery = 'none';
    // Past the last line every item counts as done: with three lines, 3 of 3 and a bar of 1.
    // "Done" then replaces the headline "Wrapping up". A stopped job keeps the progress it had.
    tellJob(
      core,
      job,
      { ...(done && { ...onLine(lines, lines.length), headline: 'Done' }), state, endedAt: core.now() },
      { status: state },
    );
    core.tellStatus(child);
  }
  // Not reached when the turn is stopped, so just a completed job wakes its parent. A parent that
  // is at work isn't started a second time.
  const parent = core.state.sessions.get(job.parentSessionID ?? '');
  if (parent) agents.wake(parent);
}

/** The oldest result that the parent has not seen yet; it counts as delivered from now on. */
export function finishedJob(core: BoxCore, parent: ChatSession): FinishedJob | undefined {
  // A Map goes through its entries in the order they were added, so the oldest job comes first.
  // Marking it delivered before returning makes the next call go on to the next job.
  for (const job of core.state.jobs.values()) {
    if (job.parentSessionID !== parent.id || job.status !== 'completed') continue;
    if (job.completionDelivery !== 'pending') continue;
    job.completionDelivery = 'delivered';
    const { id, childSessionID, name = '', result } = job;
    return { jobId: id, childSessionId: childSessionID, state: 'completed', text: String(result), name };
  }
}
