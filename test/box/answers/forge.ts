/** The repositories on the box and their pull requests. */

import { countOf } from '../../../src/renderer/rules/format.ts';
import type { ForgeView, PullRequest } from '../../../src/shared/forge.ts';
import { type BoxCore, type Family, worktreeOf } from '../core.ts';
import { check, openPull, type Pull } from '../forge-state.ts';
import { type BoxState, HOME } from '../state.ts';
import { isSignedIn } from './github.ts';

/**
 * The branch comes from the worktree, the rest from the checkout of its repository. Worktrees of
 * one repository therefore share a single checkout object, with its ahead count, title and files.
 * Undefined when either is unknown.
 */
function branchIn(state: BoxState, cwd: string) {
  const worktree = worktreeOf(state, cwd);
  const checkout = worktree && state.forge.checkouts.get(worktree.repository);
  return checkout && { checkout, branch: worktree.branch };
}

/**
 * Returns the pull request object held in the state, not a copy, which is why forge:merge can
 * close it by setting its state. Without a checkout the comparison of repoKey fails first, so
 * here.branch is not reached.
 */
export function pullOfFolder(state: BoxState, cwd: string): Pull | undefined {
  const here = branchIn(state, cwd);
  return state.forge.pulls.find(
    pull => pull.state === 'open' && pull.repoKey === here?.checkout.repoKey && pull.headRef === here.branch,
  );
}

/**
 * Takes out the fields that are not sent as part of a pull request and puts a count in place of
 * the threads: three threads of which one is resolved give unresolvedThreads 2.
 */
const told = ({ repoKey, files, checks, threads, draft, verdicts, ...pr }: Pull): PullRequest => ({
  ...pr,
  unresolvedThreads: threads.filter(({ resolved }) => !resolved).length,
});

/**
 * The view and the merge both ask this, so the panel and the refusal agree. Any conclusion other
 * than "failure" passes.
 */
const failedChecks = ({ checks }: Pull) => checks.filter(({ conclusion }) => conclusion === 'failure');

function viewOfPull(pull: Pull): ForgeView {
  const total = pull.checks.length;
  const failed = failedChecks(pull).map(({ name }) => name);
  // A pull request without checks has no failures either, so it lands here and can be merged.
  if (failed.length === 0) {
    return {
      panel: 'pr',
      merge: { can: true, mergeable: { text: 'no conflicts', tone: 'ok' } },
      checks: { chip: { label: `${countOf(total, 'check')} passed`, tone: 'ok' } },
    };
  }
  // One failure among three checks reads "1 of 3 checks failed", and the prompt names the failing
  // ones so that an agent can be sent after them.
  return {
    panel: 'pr',
    merge: {
      can: false,
      reason: 'Checks are failing',
      mergeable: { text: 'checks failing', tone: 'danger' },
    },
    checks: {
      chip: { label: `${failed.length} of ${total} checks failed`, tone: 'danger' },
      failuresPrompt: `These checks fail on #${pull.number}: ${failed.join(', ')}. Find out why and fix it.`,
      logsUrl: `${pull.url}/checks`,
    },
  };
}

/**
 * The base branch is tested first, so commits on main do not make it ready to ship.
 */
function shipState(branch: string, ahead: number): ForgeView['ship'] {
  if (branch === 'main')
    return { state: 'on-base', copy: 'This is the base branch. Work on another to open a pull request.' };
  return ahead > 0 ? { state: 'ready' } : { state: 'no-commits', copy: 'Nothing here that main lacks.' };
}

/**
 * The const assertion keeps ok as the literal false, so callers can tell a refusal from a success
 * by its type.
 */
const refused = (message: string) => ({ ok: false as const, error: 'refused', message });

/**
 * A branch moves through these calls in order: ship opens a pull request from the checkout,
 * pull-request then shows its checks, and merge closes it and sets the ahead count to 0. They
 * share state.forge, so each sees what the last one did.
 */
export function forge(core: BoxCore): Family {
  const { state, now } = core;
  return {
    calls: {
      'forge:probe': () => ({
        repos: state.worktrees
          .filter(({ path, repository }) => path === repository)
          .map(({ path, branch }) => ({
            path,
            name: path.replace(/^.*\//, ''),
            branch,
            originUrl: `git@github.com:acme${path.slice(path.lastIndexOf('/'))}.git`,
            lastCommitAt: now() - 3_600_000,
          })),
        cli: { authenticated: true, login: 'dev' },
        homeDir: HOME,
        proposedRoot: `${HOME}/projects`,
      }),
      'forge:status': () => ({ connected: isSignedIn(state), login: 'dev' }),
      'forge:pull-request': ({ cwd }) => {
        const here = branchIn(state, cwd);
        // The fields common to the replies below. Later spreads override pr and checks, so this
        // must come first in each reply.
        const plain = {
          pr: null,
          checks: [],
          branch: here?.branch ?? null,
          base: 'main',
          aheadCount: here?.checkout.ahead ?? 0,
        };
        // With core.old set this is false, and spreading false adds nothing, so the reply has no
        // view field at all.
        const seen = (view: ForgeView) => !core.old && { view };
        // A folder without a checkout is told "no_forge" even when nobody is signed in;
        // "not_connected" is kept for a known checkout.
        if (!here || !isSignedIn(state))
          return { ...plain, ...seen({ panel: 'none' }), error: here ? 'not_connected' : 'no_forge' };
        const pull = pullOfFolder(state, cwd);
        if (pull) return { ...plain, pr: told(pull), checks: pull.checks, ...seen(viewOfPull(pull)) };
        // Reached when no open pull request belongs to the branch. After a merge the ahead count
        // is 0, so another branch than main then shows "no-commits".
        return { ...plain, ...seen({ panel: 'ship', ship: shipState(here.branch, here.checkout.ahead) }) };
      },
      'forge:ship-preview': ({ cwd }) => {
        const here = branchIn(state, cwd);
        // Covers an unknown checkout as well as an ahead count of 0.
        if (!here?.checkout.ahead) return refused('There is nothing to ship.');
        const { title, files } = here.checkout;
        return {
          ok: true,
          head: `dev:${here.branch}`,
          base: 'main',
          fileCount: files.length,
          title,
          body: `${title}.`,
        };
      },
      // The integration check of a new pull request fails.
      'forge:ship': ({ cwd, title }) => {
        const here = branchIn(state, cwd);
        if (!here || pullOfFolder(state, cwd)) return refused('This branch has a pull request already.');
        // Closed and merged pull requests count too, so numbers are not reused: 4 and 9 lead to
        // 10. The 0 gives the first one number 1, since Math.max without arguments is -Infinity.
        const number = Math.max(0, ...state.forge.pulls.map(pull => pull.number)) + 1;
        // The title from the request replaces the checkout's in a copy, so the checkout keeps its
        // own.
        const pull = openPull(state.forge, { ...here.checkout, title }, here.branch, number);
        // With this failure the panel reads "1 of 3 checks failed" and forge:merge refuses.
        pull.checks = [check('integration', 'failure'), check('lint', 'success'), check('unit', 'success')];
        return { ok: true, pr: told(pull), url: pull.url };
      },
      'forge:merge': ({ cwd, number, sha }) => {
        const pull = pullOfFolder(state, cwd);
        // Without an open pull request the left side is undefined, so this refuses that case too
        // and the lines below can rely on pull.
        if (pull?.number !== number) return refused(`#${number} is not open.`);
        // The client sends the commit it was looking at; a different head means that it would
        // merge something it has not seen.
        if (pull.headSha !== sha) return refused('The branch has moved since you looked.');
        if (failedChecks(pull).length > 0) return refused('Checks are failing.');
        pull.state = 'merged';
        // The non-null assertion holds because pullOfFolder finds a pull request only when
        // branchIn finds a checkout.
        branchIn(state, cwd)!.checkout.ahead = 0;
        return { ok: true };
      },
    },
  };
}
