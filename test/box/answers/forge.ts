/** The repositories on the box and their pull requests. */
import type { BoxCore, Family } from '../core.ts';
import { HOME } from '../state.ts';

export function forge({ state, now }: BoxCore): Family {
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
      'forge:status': () => ({
        connected: state.pullRequests.size > 0 && !state.settings.forgeDisconnected,
        login: 'dev',
      }),
      'forge:pull-request': ({ cwd }) =>
        state.pullRequests.get(cwd) ?? {
          pr: null,
          checks: [],
          branch: null,
          base: null,
          aheadCount: 0,
          view: { panel: 'none' },
        },
    },
  };
}
