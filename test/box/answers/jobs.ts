/** Background jobs as clients list, start, approve and stop them. */
import type { DelegateJob } from '../../../src/shared/box-services.ts';
import type { Agents } from '../agents/agents.ts';
import { type Family, findWindow } from '../core.ts';
import type { Step } from '../script.ts';

/** What a job does whose script nobody wrote. */
const plainWork: [string, Step[]][] = [
  ['Read the code', [{ wait: 3000 }]],
  ['Make the change', [{ wait: 5000 }]],
  ['Run the tests', [{ wait: 4000 }]],
];

/**
 * Jobs live in state.jobs and run in a session of their own, linked to the one that asked by
 * parentSessionID. Both ways to begin one, a direct start and an approval, go through the same
 * start helper, and work on a running session is left to the agents.
 */
export function jobs(agents: Agents): Family {
  const { core } = agents;
  const { state } = core;
  // The map is keyed by job id, so finding a job by its session takes a walk through the values.
  const jobOf = (sessionId: string) =>
    [...state.jobs.values()].find(({ childSessionID }) => childSessionID === sessionId);
  // The default lets callers pass on the missing session id of an unknown job or of a job without
  // a parent.
  const place = (sessionId = '') => {
    const found = findWindow(state, sessionId);
    return found && { project: found.project.tmuxSession, windowIndex: found.window.index };
  };
  const stopJob = (job: DelegateJob) => agents.stop(core.session(job.childSessionID));
  // The job's name comes from the prompt's first line, less any leading # signs, cut to 60
  // characters: "# Fix the login" followed by more lines gives "Fix the login". split returns at
  // least one element, so the assertion holds.
  const start = (sessionId: string, prompt: string) =>
    agents.startJob(core.session(sessionId), {
      job: prompt.replace(/^#\s*/, '').split('\n')[0]!.slice(0, 60),
      plan: plainWork,
      result: 'It is done, and the tests pass.',
    });
  // Looks up and removes in one step, so an approval can be answered once. For an unknown id
  // nothing is removed and undefined comes back.
  const takeApproval = (id: string) => {
    const approval = state.approvals.find(each => each.id === id);
    state.approvals = state.approvals.filter(each => each !== approval);
    return approval;
  };

  return {
    calls: {
      'delegate:list': sessionId =>
        [...state.jobs.values()].filter(job => !sessionId || job.parentSessionID === sessionId),
      'delegate:start': ({ prompt, sessionID }) => {
        start(sessionID, prompt);
        return { ok: true };
      },
      'delegate:open-session': ({ jobId }) => {
        // Clients reach a job's session through its window, so a session that has lost its window
        // is reported as gone.
        const at = place(state.jobs.get(jobId)?.childSessionID);
        if (!at) return { ok: false, error: 'The session of this job is gone.' };
        return { ok: true, tmuxSession: at.project, windowIndex: at.windowIndex };
      },
      'delegate:stop': id => {
        const job = state.jobs.get(id);
        // An unknown id fails this test too, since its status is undefined.
        if (job?.status !== 'running') return { ok: false, error: 'This job is not running.' };
        stopJob(job);
        return { ok: true };
      },
      'delegate:pending-approvals': wanted =>
        state.approvals
          .filter(({ sessionId }) => sessionId === wanted)
          .map(({ sessionId: _, ...shown }) => shown),
      'delegate:approve': ({ id }) => {
        const approval = takeApproval(id);
        // A second approval, or one after a decline, stops here, so the work is not started twice.
        // The prompt stored with the approval is what runs, not something sent by the client.
        if (!approval) return { ok: false, error: 'Nobody waits for this approval any more.' };
        start(approval.sessionId, approval.prompt);
        return { ok: true };
      },
      'delegate:decline': id => ({ ok: takeApproval(id) !== undefined }),
      'delegate:job-for-session': ({ sessionId }) => {
        const job = jobOf(sessionId);
        // The session is read-only while its job runs. A session that belongs to no job takes the
        // same way out, and so does one whose job has ended.
        if (job?.status !== 'running') return { readOnly: false };
        // The parent may have no window any more. The job is still described, with null in place
        // of the link.
        const parent = place(job.parentSessionID);
        return {
          readOnly: true,
          job: {
            id: job.id,
            headline: job.name ?? 'Background job',
            parentLine: `Started from ${state.sessions.get(job.parentSessionID ?? '')?.title ?? 'another session'}`,
            statusLine: job.view?.headline ?? 'Working',
            parent: parent ?? null,
            stoppable: true,
          },
        };
      },
    },
  };
}
