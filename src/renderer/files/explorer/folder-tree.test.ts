/*
 * Checks FolderTree against a test box, and the pure helpers for rows, keys and search results on
 * fixed input. Each test starts with /r, /r/a and /r/a/b already listed, which is why the expected
 * call counts are written as 3 plus something. Listings arrive asynchronously, so their effects
 * are polled for, while toggles show at once.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { TestBox } from '../../../../test/box/box.ts';
import { startPairedPage } from '../../../../test/support/paired-page.ts';
import { FolderTree } from './folder-tree.ts';
import { resultTarget } from './search-results.ts';
import { rowNamed, treeKeyMove, treeRows } from './tree-rows.ts';

let box: TestBox;
let tree: FolderTree;

const rows = () => treeRows('/r', tree.store.getState());
/**
 * Cuts the leading '/r/' from each id, so '/r/a/b' reads as 'a/b'. An error row shows its message
 * instead.
 */
const drawn = () => rows().map(row => (row.kind === 'error' ? row.message : row.id.slice(3)));
const listings = () => box.calls.filter(({ channel }) => channel === 'fs:list').length;

beforeEach(async () => {
  box = await startPairedPage();
  for (const path of ['/r/a/b/c.txt', '/r/z.txt']) box.state.files.set(path, '');
  tree = new FolderTree('/r');
  // Lists /r, /r/a and /r/a/b in turn and opens the last two. Waiting for it settles the three
  // calls before a test begins.
  await tree.reveal('/r/a/b/c.txt', new AbortController().signal);
});

afterEach(async () => {
  await box.stop();
  vi.unstubAllGlobals();
});

test('a burst of changes lists each open folder twice at most, and the last state shows', async () => {
  const held = box.hold('fs:list', 'replies');
  // The first refresh starts three listings. The other nine find them under way and only mark them
  // stale, so each folder gets one more round: 3 * 2 = 6 calls.
  for (let change = 0; change < 10; change += 1) tree.refresh();
  await held.arrived(3);
  box.state.files.set('/r/a/new.txt', '');
  expect(drawn()).toEqual(['a', 'a/b', 'a/b/c.txt', 'z.txt']);
  held.end();
  await expect.poll(drawn).toContain('a/new.txt');
  await expect.poll(listings).toBe(3 + 6);
});

test('a closed folder is listed again only when files changed meanwhile, or when it failed', async () => {
  // Closed, opened, closed: the folder is still fresh, so none of this lists it. The refresh then
  // asks only for /r and /r/a, hence 3 + 2.
  tree.toggle('/r/a/b');
  tree.toggle('/r/a/b');
  tree.toggle('/r/a/b');
  box.state.refusedPaths.add('/r/a/b');
  tree.refresh();
  await expect.poll(listings).toBe(3 + 2);
  tree.toggle('/r/a/b');
  await expect.poll(drawn).toContain('No permission to open this folder');
  box.state.refusedPaths.clear();
  // Closing and opening again is enough for a retry, because a failed listing does not count as
  // known even when it is fresh.
  tree.toggle('/r/a/b');
  tree.toggle('/r/a/b');
  await expect.poll(drawn).toContain('a/b/c.txt');
});

test('an answer that is no listing reads as a failure', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  // A number has no filter method, so reading the reply throws and ends in the general failure
  // message. That path also warns, hence the silenced console.
  box.answer('fs:list', () => ({ ok: true, entries: 7 }) as never);
  tree.refresh();
  await expect.poll(drawn).toEqual(['Couldn’t read this folder']);
});

test('where letters lead', () => {
  const entries = ['src', 'Salt', 'readme', 'sand'].map(name => ({ name, abs: name, kind: 'file' }) as const);
  const named = entries.map(
    entry => ({ id: entry.abs, level: 0, parent: '', kind: 'entry', entry }) as const,
  );
  // A single letter looks beyond the current row and wraps around: 's' goes from 0 to 1, and from
  // 3 to 0. Longer text may stay where it is, so 'sa' keeps row 1 and 'san' moves on to 3. Case is
  // ignored.
  const lead = (typed: string, at: number) => rowNamed(typed, [...named], at);
  expect([lead('s', 0), lead('s', 3), lead('sa', 1), lead('san', 1), lead('x', 0)]).toEqual([
    1,
    0,
    1,
    3,
    undefined,
  ]);
});

test('where the arrows lead', () => {
  // Asks for the move from each row in turn, with a page of 2 rows. A number is the row to go to,
  // and 'open' means toggling the folder.
  const moves = (key: string) => rows().map((_, at) => treeKeyMove(key, rows(), at, 2));
  expect(moves('ArrowLeft')).toEqual(['open', 'open', 1, 3]);
  expect(moves('ArrowRight')).toEqual([1, 2, 3, 3]);
  tree.toggle('/r/a/b');
  expect(moves('ArrowLeft')).toEqual(['open', 0, 2]);
  expect(moves('ArrowRight')).toEqual([1, 'open', 2]);
  expect([moves('PageDown'), moves('PageUp')]).toEqual([
    [2, 2, 2],
    [0, 0, 0],
  ]);
});

test('where a search result lies', () => {
  expect(['src/', './a.txt', '/etc/hosts'].map(result => resultTarget('/r/', result))).toEqual([
    { abs: '/r/src', kind: 'dir' },
    { abs: '/r/a.txt', kind: 'file' },
    { abs: '/etc/hosts', kind: 'file' },
  ]);
});
