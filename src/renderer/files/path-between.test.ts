/*
 * Puts one pair of paths through all four helpers, so each row shows where their answers part.
 */
import { expect, test } from 'vitest';
import { ancestorsWithin, commonAncestor, pathWithin, relativeTo } from './path-between.ts';

test.each([
  // from, to, relative, within, common, between
  ['/r/', '/r/a/b/c.txt', 'a/b/c.txt', 'a/b/c.txt', '/r', '/r/a /r/a/b'],
  ['/', '/a/b', 'a/b', 'a/b', '/', '/a'],
  ['/u/p', '/u/p', '.', '/u/p', '/u/p', ''],
  ['/u/p', '/u/pq/x', '../pq/x', '/u/pq/x', '/u', ''],
  ['/a', '/b/c', '../b/c', '/b/c', '/', ''],
])('from %s to %s', (from, to, ...expected) => {
  // An empty list joins to '', which is what the rows without folders between expect.
  const between = ancestorsWithin(from, to).join(' ');
  expect([relativeTo(from, to), pathWithin(from, to), commonAncestor(from, to), between]).toEqual(expected);
});
