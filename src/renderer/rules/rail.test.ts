/*
 * Checks how the box's tree and rollups shape the sidebar's rows. One test orders a project's
 * windows by its tree; the others join a window's own status with its rollup, or take the rollup
 * alone. The fixtures are casts that hold just the fields these functions read.
 */
import { expect, test } from 'vitest';
import type { Project, ProjectWindow, RailNode } from '../../shared/workspace.ts';
import { virtualRowStatus, type WindowStatus, windowRowStatus, windowsInRailOrder } from './rail.ts';

test('the order of sessions follows the tree and loses no window', () => {
  const node = (windowIndex: number | null, ...children: RailNode[]) =>
    ({ kind: windowIndex === null ? 'virtual' : 'window', windowIndex, children }) as RailNode;
  const windows = [0, 2, 3].map(index => ({ index }) as ProjectWindow);
  const project: Project = {
    tmuxSession: 'p',
    defaultCwd: '',
    windows,
    tree: [node(2, node(null, node(3))), node(9)],
  };
  // Node 2 leads, the virtual node adds no window but its child 3 does, node 9 matches none, and
  // window 0, which the tree lacks, goes last.
  expect(windowsInRailOrder(project).map(({ index }) => index)).toEqual([2, 3, 0]);
});

const own = (fields: Partial<WindowStatus>): WindowStatus => ({
  running: false,
  subagents: 0,
  attention: false,
  ...fields,
});

test.each([
  ['idle over nothing', null, { subagents: 0 }, null],
  ['work beneath', own({}), { busy: true }, { running: true, progressLabel: 'background work' }],
  ['its own words stay', own({ progressLabel: 'tests' }), { busy: true }, { progressLabel: 'tests' }],
  [
    'its own question goes first',
    own({ attention: true, attentionKind: 'question' }),
    { attentionBelow: 'permission' },
    { attentionKind: 'question' },
  ],
  [
    'a question beneath',
    null,
    { attentionBelow: 'question' },
    { attention: true, attentionKind: 'question' },
  ],
])('a row shows %s', (_, status, rollup, shown) => {
  const row = windowRowStatus(status, rollup);
  // Compares the named fields alone, so a case needn't spell out the whole row.
  if (shown) expect(row).toMatchObject(shown);
  else expect(row).toBeNull();
});

test('a session without a window waits for what waits beneath it', () => {
  expect(virtualRowStatus({ attention: null, attentionBelow: 'question' })).toMatchObject({
    attention: true,
    attentionKind: 'question',
  });
});
