/*
 * Pins down the pure path functions behind the folder picker with tables of typed text and
 * expected results. No box is asked: the rows that a listing would bring are built by hand.
 */
import { expect, test } from 'vitest';
import {
  breadcrumbs,
  chosenFolder,
  completePath,
  gitStateLabel,
  listedFolder,
  parentPath,
  visibleFolders,
  worktreeName,
} from './folder-paths.ts';

// A trailing slash changes which folder is listed but not which one is chosen, and "~" is left for
// the box to resolve.
test.each([
  ['/a/b', '/a', '/a', '/a/b'],
  ['/a/b/', '/a/b', '/a/b', '/a/b'],
  ['/a', '/', '/', '/a'],
  ['/', '/', '/', '/'],
  ['~', '~', '~', '~'],
  ['~/', '~/', '~', '~'],
  ['', '', '', ''],
])('"%s" lies in "%s", lists "%s" and chooses "%s"', (path, parent, listed, chosen) => {
  expect([parentPath(path), listedFolder(path), chosenFolder(path)]).toEqual([parent, listed, chosen]);
});

test('each crumb leads one folder further', () => {
  // Doubled and trailing slashes leave empty names, which make no crumb.
  expect(breadcrumbs('/home//dev/')).toEqual(['/', '/home', '/home/dev']);
  expect(breadcrumbs('~')).toEqual(['~']);
  expect(breadcrumbs(' ')).toEqual([]);
});

/**
 * Rows as the box would list them for /home/dev, whatever path is being typed.
 */
const inDev = (...names: string[]) =>
  names.map(name => ({ name, path: `/home/dev/${name}`, hidden: name.startsWith('.') }));

// A single match is completed with its slash, several only as far as they agree, and null means
// that nothing could be added. Case counts.
test.each([
  ['/home/dev/pro', ['projects', 'src'], '/home/dev/projects/'],
  ['/home/dev/p', ['projects', 'proofs'], '/home/dev/pro'],
  ['/home/dev/', ['projects', 'proofs'], '/home/dev/pro'],
  ['/home/dev/pro', ['projects', 'proofs'], null],
  ['/home/dev/', ['a', 'b'], null],
  ['/home/dev/P', ['projects'], null],
  ['/home/dev/', ['.cache', 'src'], '/home/dev/src/'],
  // The listing is still that of another folder.
  ['/srv/pro', ['projects'], null],
  ['/home/d', ['docs'], null],
  ['', ['projects'], null],
])('"%s" among %j goes on as %s', (path, names, completion) => {
  expect(completePath(path, visibleFolders(inDev(...names), false))).toBe(completion);
});

test('a folder tells its branch, and a worktree goes by its folder', () => {
  expect(gitStateLabel([{ path: '/a', branch: 'main' }])).toBe('⎇ main');
  expect(
    gitStateLabel([
      { path: '/a', branch: '' },
      { path: '/b', branch: 'next' },
    ]),
  ).toBe('');
  // The root has no folder name, so the branch stands in, and "wt" when that is empty too.
  const names = [
    { path: '/a/app-fix/', branch: 'fix' },
    { path: '/', branch: 'fix' },
    { path: '/', branch: '' },
  ];
  expect(names.map(worktreeName)).toEqual(['app-fix', 'fix', 'wt']);
});
