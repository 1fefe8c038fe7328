/*
 * Runs BranchWork against a test box, with the real calls in between, and covers what goes wrong
 * around shipping and merging: the branch changes underneath, or a request or its answer gets
 * lost. Interceptors on a channel decide what is lost. Each test then compares the box's own state
 * with what the store or the toasts tell the user.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { TestBox } from '../../../../test/box/box.ts';
import type { Interceptor } from '../../../../test/box/controls.ts';
import { workday } from '../../../../test/box/fixtures.ts';
import { startPairedPage } from '../../../../test/support/paired-page.ts';
import { useStore } from '../../foundation/store/store.ts';
import { BranchWork } from './branch-work.ts';

const CWD = '/home/dev/projects/lumerant';
let box: TestBox;
let work: BranchWork;

const worktree = () => box.state.worktrees.find(({ path }) => path === CWD)!;
/**
 * Leaves out the first two pull requests in the box's list, so that the rest can be compared as
 * branch and title.
 */
const shipped = () => box.state.forge.pulls.slice(2).map(({ headRef, title }) => `${headRef}: ${title}`);

beforeEach(async () => {
  box = await startPairedPage({ fixture: workday });
  Object.assign(window, { open() {} });
  // The session's idea of the branch is a copy that only refreshBranch brings up to date. A test
  // can thus move the worktree ahead while the session still believes in 'feat/two'.
  let branch = 'feat/two';
  worktree().branch = branch;
  const refreshBranch = async () => (branch = worktree().branch);
  work = new BranchWork(CWD, { sessionId: 's', model: () => null, branch: () => branch, refreshBranch });
  await work.prepare();
});

afterEach(async () => {
  vi.unstubAllGlobals();
  await box.stop();
});

test("a branch that was checked out meanwhile isn't shipped under the old one's title", async () => {
  worktree().branch = 'two';
  box.state.forge.checkouts.get(CWD)!.title = 'Other work';
  // The proposal made in the setup is for 'feat/two'. ship refreshes the branch, finds no proposal
  // for 'two', and starts preparing one instead of shipping.
  await work.ship();
  expect(shipped()).toEqual([]);
  // That preparation isn't awaited by ship, so the test waits for the new proposal before it ships
  // again.
  await vi.waitUntil(() => work.store.getState().proposal?.head === 'two');
  await work.ship();
  expect(shipped()).toEqual(['two: Other work']);
});

test('a pull request whose answer got lost is found, and not asked for again', async () => {
  // The box does ship, but its answer is replaced by null. The first call must find the pull
  // request by looking again, and the second must then stop before it sends anything.
  box.intercept('forge:ship', (_, answer) => answer().then(() => null));
  await work.ship();
  await work.ship();
  expect(work.store.getState().facts.pr?.number).toBe(483);
  expect(box.calls.filter(({ channel }) => channel === 'forge:ship')).toHaveLength(1);
});

const IN_DOUBT = "Couldn't merge #311. No answer from your box. It may have done it all the same.";

test.each<[string, Interceptor, Record<string, unknown>]>([
  ['is told', (_, answer) => answer(), { told: ['Merged #311'], mergeError: null }],
  ['whose answer is lost', (_, answer) => answer().then(() => null), { told: [IN_DOUBT], mergeError: null }],
  [
    'whose request is lost',
    async () => null,
    { told: [], mergeError: 'No answer from your box. It may have done it all the same.' },
  ],
  [
    'whose request is lost while the agent goes to another branch',
    async () => {
      // The branch changes before the answer fails to come, so the look that follows no longer
      // shows #311. The outcome stays in doubt and goes to a toast, as there is no place left to
      // show it.
      worktree().branch = 'two';
      return null;
    },
    { told: [IN_DOUBT], mergeError: null },
  ],
])('a merge %s', async (_, interceptor, expected) => {
  useStore.setState({ appToasts: [] });
  worktree().branch = 'feat/csv';
  box.state.forge.pulls.find(({ number }) => number === 311)!.checks = [];
  box.intercept('forge:merge', interceptor);
  await work.merge((await work.refresh())!.pr!);
  const told = useStore.getState().appToasts.map(({ message }) => message);
  expect({ told, mergeError: work.store.getState().mergeError }).toEqual(expected);
});
