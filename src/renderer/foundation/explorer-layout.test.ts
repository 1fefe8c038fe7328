/*
 * Runs the explorer's stored layout, right panel, tree and file history against a map that stands
 * in for page storage. Before each test, openPage loads fresh modules over an empty map. A test
 * that calls it again gets a reload: state held in the modules is gone, while the map remains.
 * Most tests act on the single session "s" and read the outcome back through loadSession.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ExplorerOpenRequest } from './page-events.ts';

type Layout = typeof import('./explorer-layout.ts') &
  typeof import('./explorer-file.ts') &
  typeof import('./right-panel.ts');

let stored: Map<string, string>;
let layout: Layout;

/** A page that has just opened, over what storage holds. */
async function openPage(): Promise<void> {
  // Module state such as the sessions map would otherwise carry over. The storage is replaced
  // after the reset and before the layout modules load, so they import the same fresh page-storage
  // instance.
  vi.resetModules();
  const { replacePageStorage } = await import('./page-storage.ts');
  replacePageStorage({
    getItem: key => stored.get(key) ?? null,
    setItem: (key, value) => void stored.set(key, value),
    removeItem: key => void stored.delete(key),
    key: () => null,
    length: 0,
  });
  layout = {
    ...(await import('./explorer-layout.ts')),
    ...(await import('./explorer-file.ts')),
    ...(await import('./right-panel.ts')),
  };
}

beforeEach(async () => {
  vi.useFakeTimers();
  stored = new Map();
  await openPage();
});
afterEach(() => void vi.useRealTimers());

const request = (abs: string, more: Partial<ExplorerOpenRequest> = {}): ExplorerOpenRequest => ({
  abs,
  owner: { sessionId: 's', cwd: '/work' },
  ...more,
});
const open = (abs: string, more?: Partial<ExplorerOpenRequest>) => layout.openFile(request(abs, more));
const session = () => layout.loadSession('s');

// Each field falls back by itself: a ratio of 4 lies below the minimum of 5 and gives 48, and the
// text "true" isn't true. A width of 5000 stays, since only drawing clamps it.
test.each([
  ['{"open":true,"ratio":95,"treeOpen":true,"treeWidth":5000}', [true, 95, true, 5000]],
  ['{"open":"true","ratio":4,"treeWidth":0}', [false, 48, false, 176]],
  ['{"ratio":"50"}', [false, 48, false, 176]],
  ['not json', [false, 48, false, 176]],
])('the stored layout %s', (text, [open, ratio, treeOpen, treeWidth]) => {
  // Must come before the first session() call, because loadSession reads storage once and then
  // answers from its map.
  stored.set('brelo:explorer:s', text);
  expect(session().layout).toEqual({ open, ratio, treeOpen, treeWidth });
});

test('changes close together are written once, and the next page finds them', async () => {
  const write = vi.spyOn(stored, 'set');
  // 2 is raised to 5, NaN is ignored, and 200.4 is rounded to 200. Each change restarts the 250 ms
  // timer, so one write carries them all.
  layout.setRatio('s', 2);
  layout.setRatio('s', Number.NaN);
  layout.setTreeWidth('s', 200.4);
  layout.setRightPanel('s', 'explorer');
  vi.advanceTimersByTime(249);
  expect(write).not.toHaveBeenCalled();
  vi.advanceTimersByTime(1);
  expect(write).toHaveBeenCalledTimes(1);
  await openPage();
  expect(session().layout).toEqual({ open: true, ratio: 5, treeOpen: false, treeWidth: 200 });
});

test('one right panel shows: the explorer of this session, else the artifacts of all', () => {
  layout.setRightPanel('s', 'explorer');
  layout.setExpanded('s', true);
  layout.setRightPanel('s', 'artifacts');
  expect([layout.shownRightPanel('s'), session().expanded, stored.get('brelo:artifacts:open')]).toEqual([
    'artifacts',
    false,
    '1',
  ]);
  layout.setRightPanel('s', 'explorer');
  // Opening the explorer has closed the artifacts everywhere, and another session has no explorer
  // open, hence "none".
  expect([layout.shownRightPanel('s'), layout.shownRightPanel('other')]).toEqual(['explorer', 'none']);
});

test('where there is no room for both, giving the transcript its place closes the explorer', () => {
  layout.toggleExplorer('s');
  expect(session().layout).toMatchObject({ open: true, treeOpen: true });
  layout.setNarrow('s', true);
  layout.toggleExpanded('s');
  expect(layout.shownRightPanel('s')).toBe('none');
});

test('the tree opens only where it has room, or nobody has measured', () => {
  expect(layout.toggleTree('s')).toBe(true);
  layout.reportExplorerWidth('s', 300);
  // 300 is below the 340 the tree needs, so the second toggle is refused and the tree stays open
  // from the first.
  expect([layout.toggleTree('s'), session().layout.treeOpen]).toEqual([false, true]);
});

// The viewer keeps 200 px: 600 leaves 400 for the tree, while 250 leaves 50, which the minimum
// raises to 140. An explorer width of 0 is unmeasured and sets no upper limit.
test.each([
  [500, 600, 400],
  [100, 600, 140],
  [500, 250, 140],
  [500, 0, 500],
])('a tree of %s px in an explorer of %s px is drawn with %s px', (width, explorer, drawn) =>
  expect(layout.clampTreeWidth(width, explorer)).toBe(drawn),
);

test('going back and opening another file drops what lay ahead', () => {
  open('/work/a');
  // The same target again adds no entry, but the same file at a line does. Three entries therefore
  // allow two steps back.
  open('/work/a');
  open('/work/a', { line: 3 });
  open('/work/b');
  expect([layout.navigateHistory('s', -1), layout.navigateHistory('s', -1)]).toEqual([true, true]);
  expect([layout.navigateHistory('s', -1), session().file]).toEqual([false, { abs: '/work/a' }]);
  open('/work/c');
  expect(session().history.entries.map(({ abs }) => abs)).toEqual(['/work/a', '/work/c']);
  expect(layout.navigateHistory('s', 1)).toBe(false);
});

test('the history keeps the last hundred files', () => {
  // Opens 101 files, so the first one, /work/0, falls out and the index ends on the last entry,
  // 99.
  for (let i = 0; i <= 100; i++) open(`/work/${i}`);
  const { entries, index } = session().history;
  expect([entries.length, entries[0]?.abs, index]).toEqual([100, '/work/1', 99]);
});

// The root moves only for what lies outside /work: to a file's parent, or to the folder itself.
// /workshop merely shares the prefix and counts as outside.
test.each([
  ['/work/src/a.ts', undefined, undefined],
  ['/workshop/a.ts', undefined, '/workshop'],
  ['/a.ts', undefined, '/'],
  ['/etc', 'dir', '/etc'],
  ['/work/src', 'dir', undefined],
] as const)('opening %s (%s) sets the root %s', (abs, kind, root) => {
  open(abs, { kind });
  expect([session().root, session().focusDir]).toEqual([root, kind && abs]);
});

test('a link shows the file alone, unless the explorer stands there already', () => {
  layout.setTreeOpen('s', true);
  layout.openFileFromTranscript(request('/work/a'));
  expect(session().layout).toMatchObject({ open: true, treeOpen: false });
  // The explorer is open by now, so the second link must leave the tree as the user set it.
  layout.setTreeOpen('s', true);
  layout.openFileFromTranscript(request('/work/b'));
  expect(session().layout.treeOpen).toBe(true);
});
