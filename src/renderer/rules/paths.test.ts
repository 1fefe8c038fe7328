/*
 * Checks how paths are split, shortened against a home folder and described after a download.
 */
import { expect, test } from 'vitest';
import { basename, describeSavedFile, dirname, homeRelativePath, isInsideRoot } from './paths.ts';

test.each([
  ['/a/b/', 'b', '/a/b'],
  ['/a', 'a', '/'],
  ['/', '/', '/'],
  ['a', 'a', ''],
])('%s is called %s and lies in "%s"', (path, name, folder) =>
  expect([basename(path), dirname(path)]).toEqual([name, folder]),
);

// The root is compared with a slash after it, so "/home/u" doesn't claim "/home/user2/x". An empty
// root contains nothing.
test.each([
  ['/home/u/', '/home/u/x', true, '~/x'],
  ['/home/u/', '/home/u', true, '~'],
  ['/home/u', '/home/user2/x', false, '/home/user2/x'],
  ['/', '/x', true, '~/x'],
  ['', '/x', false, '/x'],
])('below %s, %s: %s, and from home %s', (root, path, inside, relative) =>
  expect([isInsideRoot(root, path), homeRelativePath(path, root)]).toEqual([inside, relative]),
);

// The later of the two kinds of slash splits folder from name, so mixed Windows paths work too.
test.each([
  ['  report.pdf ', { dir: '', name: 'report.pdf' }],
  ['C:\\Users/u\\report.pdf', { dir: 'C:\\Users/u', name: 'report.pdf' }],
  ['/report.pdf', { dir: '/', name: 'report.pdf' }],
  ['/home/u/', null],
  [undefined, null],
])('a file saved at %s', (path, saved) => expect(describeSavedFile(path)).toEqual(saved));
