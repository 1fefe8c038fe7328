/*
 * Checks how turn, progress record and tool group combine into a bold headline and a fainter rest.
 * Each case gives the three inputs, any of which may be null, then the two expected texts.
 */
import { expect, test } from 'vitest';
import type { ProgressRecord } from '../../../shared/box-services.ts';
import { FALLBACK_VIEW, type ToolGroup } from '../../stream/layout-blocks.ts';
import { describeWork } from './working-indicator.tsx';

/**
 * A start at 0 makes the `now` passed below the elapsed time itself: 12,000 ms reads as 12s. The
 * fixed seed keeps the verb the same in each case.
 */
const turn = (tokens = 0) => ({ startedAt: 0, tokens, verbSeedId: 'msg' });
const progress = (fields: object) => ({ state: 'working', ...fields }) as ProgressRecord;
/**
 * `fallback` marks a view whose label must not be shown, as the case of the old box checks.
 */
const group = (view: object, fallback = false): ToolGroup => ({
  id: 'run',
  items: [],
  view: { ...FALLBACK_VIEW, ...view },
  fallback,
});
/**
 * A single call is left out of the rest; only from two on does it say how many tools.
 */
const reading = { live: { kind: 'read', label: 'Reading files' }, calls: 1 };

test.each([
  ['nothing known', null, null, null, null, 'Working…'],
  ['a turn alone', turn(), null, null, null, 'Forging… · 12s'],
  ['a call', turn(), null, group(reading), 'Reading files…', '· 12s'],
  [
    'one of several calls',
    turn(1200),
    progress({ label: 'Audit' }),
    group({ ...reading, calls: 3 }),
    'Reading files…',
    '· Audit · 3 tools · 12s · 1.2k tokens',
  ],
  ['between calls', turn(), null, group({ label: 'Read 3 files' }), null, 'Forging… · Read 3 files · 12s'],
  ['an old box', turn(), null, group({ label: 'Tool activity' }, true), null, 'Forging… · 12s'],
  ['steps', turn(), progress({ label: 'Migrating', step: 2, total: 5 }), null, 'Migrating', '· 2/5 · 12s'],
  ['steps without a name', turn(), progress({ label: ' ', step: 2, total: 5 }), null, null, '· 2/5 · 12s'],
  ['blocked', turn(), progress({ state: 'blocked', label: 'Which?' }), null, null, 'Forging… · 12s'],
])('%s', (_, liveTurn, record, toolGroup, headline, meta) => {
  expect(describeWork({ liveTurn, progress: record, toolGroup }, 12_000)).toEqual({ headline, meta });
});
