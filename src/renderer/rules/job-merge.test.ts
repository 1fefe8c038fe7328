/*
 * Replays short scripts of lists and events against a held state, then checks which revision
 * survived, with what status, activity and clock skew. The state that one step leaves is what the
 * next one meets, so the order within a row matters. Events also report an outcome, and only
 * "patched" replaces the held state. The last test covers which jobs a list removes and that
 * unchanged ones stay the same objects.
 */
import { expect, test } from 'vitest';
import type { DelegateJob, DelegateUpdate } from '../../shared/box-services.ts';
import { type HeldJobs, mergeJobList, patchJobFromEvent } from './job-merge.ts';

/**
 * "L" is a whole list with one job, "E" an event. What follows is the revision of the job's view
 * ("2.7" is epoch 2, number 7; "-" is none, "?" a broken one), then its status and activity.
 * The box's clock tells 100 and the revision's number; the page's starts at 0 and gains 10 a step.
 */
function parse(step: string) {
  const [head = '', status = '', activity = ''] = step.split(' ');
  const [epoch, n] = head.slice(1).split('.').map(Number);
  // The broken view has neither n nor asOf, so usableView turns it down.
  const view = head.endsWith('?')
    ? { rev: { epoch: 1 } }
    : { rev: { epoch, n }, asOf: 100 + n!, state: 'working' };
  // For "-" the job gets no view key at all; the view of NaN numbers built above is dropped here.
  return { isList: head.startsWith('L'), id: 'j', status, activity, ...(!head.endsWith('-') && { view }) };
}

// The skew is asOf less the page's time at the step that brought the view: 1.5 at step 0 gives 105
// - 0, 2.1 at step 1 gives 101 - 10 = 91. In the fifth row the late list 1.6 still brings its
// activity "c", while view 1.7 and its skew of 97 stay.
test.each([
  [['L1.5 run a'], '1.5 run a +105', ''],
  [['L1.5 run a', 'L1.4 done b'], '1.5 done b +105', ''],
  [['L1.5 run a', 'L1.5 run b'], '1.5 run b +105', ''],
  [['L1.5 run a', 'L2.1 run b'], '2.1 run b +91', ''],
  [['L1.5 run a', 'E1.7 run b', 'L1.6 run c'], '1.7 run c +97', 'patched'],
  [['L1.5 run a', 'E1.4 run a'], '1.5 run a +105', 'same'],
  [['L1.5 run a', 'E1.4 run b'], '1.5 run b +105', 'patched'],
  [['L1.5 run a', 'E1.6 done a'], '1.5 run a +105', 'refetch'],
  [['L1.5 run a', 'E? run a'], '1.5 run a +105', 'refetch'],
  [['E1.1 run a'], 'none', 'refetch'],
  [['L- run a', 'E1.1 run a'], '1.1 run a +91', 'patched'],
  [['L? run a'], '- run a', ''],
])('%j gives %s', (steps, expected, outcomes) => {
  let held: HeldJobs = { jobs: {}, skews: {} };
  const kinds: string[] = [];
  for (const [index, { isList, ...job }] of steps.map(parse).entries()) {
    const now = index * 10;
    if (isList) {
      held = mergeJobList(held, [{ ...job, childSessionID: 'child' } as unknown as DelegateJob], now);
      continue;
    }
    const patch = patchJobFromEvent(held, job as unknown as DelegateUpdate, now);
    kinds.push(patch.kind);
    if (patch.kind === 'patched') held = patch.state;
  }
  const job = held.jobs.child;
  const rev = job?.view?.rev;
  const skew = held.skews.j === undefined ? '' : ` +${held.skews.j}`;
  expect(job ? `${rev ? `${rev.epoch}.${rev.n}` : '-'} ${job.status} ${job.activity}${skew}` : 'none').toBe(
    expected,
  );
  expect(kinds.join(' ')).toBe(outcomes);
});

test('a list drops what it lacks, what was replaced and what has no session, and keeps equal jobs as they are', () => {
  const job = (id: string, more = {}) => ({ id, status: 'run', childSessionID: `s-${id}`, ...more });
  const first = mergeJobList({ jobs: {}, skews: {} }, [job('a'), job('b')], 0);
  const second = mergeJobList(
    first,
    [job('b'), job('c', { supersededBy: 'd' }), job('e', { childSessionID: '' })],
    0,
  );
  expect(Object.keys(second.jobs)).toEqual(['s-b']);
  // Identity is the point here: job('b') builds a new object for each list, and the merge has to
  // hand back the held one.
  expect(second.jobs['s-b']).toBe(first.jobs['s-b']);
  expect(mergeJobList(second, [job('b')], 0)).toBe(second);
});
