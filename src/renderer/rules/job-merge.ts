/**
 * Background jobs arrive as whole lists and as single updates, late and out of order. Merged here, a
 * job's progress never goes back to what the box wrote earlier.
 */
import type { DelegateJob, DelegateUpdate, JobView } from '../../shared/box-services.ts';
import { keepSame } from './keep-same.ts';
import { isFiniteNum, isObj } from './values.ts';

export interface HeldJobs {
  /** By the job's own chat session id. */
  jobs: Record<string, DelegateJob>;
  /** By job id: the box's clock less the page's when the held view was taken. */
  skews: Record<string, number>;
}

type Rev = JobView['rev'];

function isNewerRev(held: Rev | undefined, next: Rev | undefined): boolean {
  if (!next) return false;
  if (!held) return true;
  return next.epoch === held.epoch ? next.n > held.n : next.epoch > held.epoch;
}

/** The view, if it can be put in order and told the time of. */
function usableView(view: unknown): JobView | null {
  if (!isObj(view) || !isObj(view.rev)) return null;
  const sound = isFiniteNum(view.rev.epoch) && isFiniteNum(view.rev.n) && isFiniteNum(view.asOf);
  return sound ? (view as unknown as JobView) : null;
}

function withoutView({ view: _, ...job }: DelegateJob): DelegateJob {
  return job as DelegateJob;
}

export function findJobById(jobs: HeldJobs['jobs'], id: string): DelegateJob | null {
  return (id && Object.values(jobs).find(job => job.id === id)) || null;
}

export function mergeJobList(held: HeldJobs, list: DelegateJob[], now: number): HeldJobs {
  const heldById = new Map(Object.values(held.jobs).map(job => [job.id, job]));
  const merged: HeldJobs = { jobs: {}, skews: {} };
  for (const job of list) {
    if (!job.childSessionID || job.supersededBy) continue;
    const old = heldById.get(job.id);
    const view = usableView(job.view);
    const skew = held.skews[job.id];
    if (!view) {
      merged.jobs[job.childSessionID] = 'view' in job ? withoutView(job) : job;
    } else if (old?.view && !isNewerRev(old.view.rev, view.rev)) {
      merged.jobs[job.childSessionID] = { ...job, view: old.view };
      if (skew !== undefined) merged.skews[job.id] = skew;
    } else {
      merged.jobs[job.childSessionID] = job;
      merged.skews[job.id] = view.asOf - now;
    }
  }
  return keepSame(held, merged);
}

type JobPatch = { kind: 'refetch' } | { kind: 'same' } | { kind: 'patched'; state: HeldJobs };

/** An update brings progress only. What it can't tell, a new list has to: an unknown job, a new status. */
export function patchJobFromEvent(held: HeldJobs, update: DelegateUpdate, now: number): JobPatch {
  const view = usableView(update.view);
  const job = findJobById(held.jobs, update.id);
  if (!view || !job || job.status !== update.status) return { kind: 'refetch' };
  const isNews = isNewerRev(job.view?.rev, view.rev);
  const activity = typeof update.activity === 'string' ? update.activity : job.activity;
  if (!isNews && activity === job.activity) return { kind: 'same' };
  const patched = { ...job, activity, ...(isNews && { view }) };
  return {
    kind: 'patched',
    state: {
      jobs: { ...held.jobs, [job.childSessionID]: patched },
      skews: isNews ? { ...held.skews, [job.id]: view.asOf - now } : held.skews,
    },
  };
}
