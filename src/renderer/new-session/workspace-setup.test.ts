/*
 * Checks a repository row's second line: the branch alone with a remote, otherwise also the
 * home-relative path and a note.
 */
import { expect, test } from 'vitest';
import { describeRepoRow } from './workspace-setup.ts';

test('a repository is told by its branch, and by its place when it has no remote', () => {
  const remote = { path: '/home/u/api', branch: 'main', originUrl: 'git@x' };
  expect(describeRepoRow(remote, '/home/u')).toBe('⎇ main');
  expect(describeRepoRow({ path: '/home/u/api' }, '/home/u')).toBe('no branch · ~/api · no remote');
});
