/*
 * Checks the pure functions behind the sidebar's rows: grouping, keyboard order, reading a
 * project's name from a key, and search scores. Projects and trees are built from a short
 * notation, and the groups are printed back as text, so a case reads as one line. The keyboard
 * test chains the functions as their inputs require: pins are resolved first, the model is built
 * from their ids, and the keys come from both.
 */
import { expect, test } from 'vitest';
import type { Project, RailNode } from '../../../shared/workspace.ts';
import {
  buildNavKeys,
  buildRailGroups,
  buildRailModel,
  fuzzySessionScore,
  projectForNavKey,
  resolvePinnedRows,
} from './rail-groups.ts';

/** "0 1<0 2<1": window 1 is a job of window 0. */
function project(windows: string, tree?: RailNode[]): Project {
  return {
    tmuxSession: 'p',
    defaultCwd: '',
    tree,
    windows: windows.split(' ').map(entry => {
      // "3<0" gives index 3 and parent 0. A plain "0" leaves parent undefined, and the window then
      // gets no job at all.
      const [index, parent] = entry.split('<').map(Number);
      return {
        index: index!,
        name: `w${index}`,
        active: false,
        paneCurrentPath: '',
        opencodeSessionId: null,
        ...(parent !== undefined && { job: { parentWindowIndex: parent } }),
      };
    }),
  };
}

/** A number is a window, a text a session that no window shows. */
const node = (name: number | string, ...children: RailNode[]): RailNode => ({
  key: `n${name}`,
  sessionId: null,
  kind: typeof name === 'number' ? 'window' : 'virtual',
  windowIndex: typeof name === 'number' ? name : null,
  title: '',
  job: null,
  outside: false,
  children,
});

/**
 * Windows print as their number, virtual nodes as their key without the leading n, so "nv" reads
 * v.
 */
const show = ({ kind, windowIndex, key }: RailNode) => (kind === 'window' ? windowIndex : key.slice(1));
/**
 * Used with windows 0, 2 and 3: the tree names a window 9 that the project lacks and leaves out
 * window 0, so both mismatches are covered.
 */
const tree = [node(2, node('v', node(3))), node(9)];

// Each group prints as its root with its descendants in brackets, and a dash marks a pinned root.
// A pinned root without descendants drops out entirely, as window 2 does in the fourth case.
test.each([
  ['jobs stand under their window, in order', project('0 3<0 1<0 2'), [], '0(1,3) 2()'],
  ['a job of a job keeps its place below', project('0 1<0 2<1'), [], '0(1,2)'],
  ['a job whose window is gone stands alone', project('0 1<7'), [], '0() 1()'],
  ['a pinned window leaves its jobs', project('0 1<0 2'), [0, 2], '-(1)'],
  ['a pinned job stays', project('0 1<0'), [1], '0(1)'],
  ['the tree goes first, then what it leaves out', project('0 2 3', tree), [], '2(v,3) 9() 0()'],
  ['a pinned root of the tree', project('0 2 3', tree), [2, 0], '-(v,3) 9()'],
])('%s', (_, given, pinned, groups) => {
  const shown = buildRailGroups(given, index => (pinned as number[]).includes(index));
  expect(shown.map(({ root, kids }) => `${root ? show(root) : '-'}(${kids.map(show)})`).join(' ')).toBe(
    groups,
  );
});

// The repeated p/2 counts once and q/8 has no window, so one pin is left. Node 9 has no row and
// gives no key, and folded q keeps just its header.
test('the keyboard steps over pins, headers and rows that exist, and past folded projects', () => {
  const projects = [project('0 2 3', tree), { ...project('5'), tmuxSession: 'q' }];
  const pins = resolvePinnedRows(projects, ['p/2', 'q/8', 'p/2']);
  const model = buildRailModel(projects, new Set(pins.map(({ pinId }) => pinId)));
  expect(buildNavKeys(projects, pins, new Set(['q']), model)).toEqual([
    'pin:p/2',
    'group:p',
    'vrt:p:nv',
    'job:p:3',
    'win:p:0',
    'group:q',
  ]);
  expect([...model.virtualTargets.keys()]).toEqual(['vrt:p:nv']);
});

// The name may contain colons itself: the last one splits off the window number, so "win:a:b:3"
// gives "a:b".
test.each([
  ['win:a:b:3', 'a:b'],
  ['group:a', 'a'],
  ['pin:a/3', null],
  ['vrt:a:x', null],
])('%s belongs to %s', (key, name) => expect(projectForNavKey(key)).toBe(name));

// The searched text is "api-server billing". "ver bil" starts at position 7, hence 1000 - 7 = 993.
// The letters of "asb" occur in order but never side by side, so the base of 100 gains nothing.
test.each([
  ['', 1],
  ['api', 1000],
  ['ver bil', 993],
  ['asb', 100],
  ['xyz', 0],
])('"%s" fits api-server in billing with %s', (query, score) =>
  expect(fuzzySessionScore(query, 'api-server', 'billing')).toBe(score),
);
