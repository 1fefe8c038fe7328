/*
 * Checks the dial's figures, the sum over several seats, the reasons for shut cells and the
 * table's layout. Windows and seats are written in a short notation that the support helpers turn
 * into objects; as the expected states show, `~` makes a window stale and `-` makes it inactive.
 */
import { expect, test } from 'vitest';
import { NOON, providerView, windows } from '../../../../test/support/seat-notation.ts';
import { seatCellDisabled } from '../usage-windows.ts';
import {
  combinedSeatWindows,
  deriveDial,
  dialTooltip,
  layOutSeatTable,
  usageDialState,
} from './dial-state.ts';

// The stale "s20~" counts as 0, yet the dial shows, because the weekly window beside it has passed
// 70.
test.each([
  ['s40 w69', { visible: false, pct: 40 }],
  ['s40 w100', { visible: true, pct: 100, tone: 'over', blockedBy: { kind: 'weekly' } }],
  ['s100 w50', { visible: true, pct: 100, tone: 'box', blockedBy: null }],
  ['s40 w100~ o100', { visible: true, pct: 40, blockedBy: null }],
  ['s20~ w75', { visible: true, pct: 0, tone: 'under', awaitingReset: true }],
  ['s90- w90-', { visible: false, window: null }],
])('the dial over %s', (text, state) =>
  expect(usageDialState({ windows: windows(text) }, false)).toMatchObject(state),
);

// Weighed by plan, the first case is (50 × 20 + 100 × 1) / 21, about 52. "Team" has no known
// weight, so the second is a plain mean. In the third the blocked seat counts as 100 and the stale
// one as 0: (100 + 0 + 21) / 3 is about 40, with the expired seat left out.
test.each([
  ['Max 20x: s50 | Pro: s100', 52, 2],
  ['Max 20x: s50 | Team: s100', 75, 2],
  ['Pro: s10 w100, s80~, s100 expired, s21', 40, 3],
])('the seats %s are %i %% used together', (text, pct, seatCount) => {
  const combined = combinedSeatWindows(providerView(text));
  expect([combined?.windows[0]?.pct, combined?.seatCount]).toEqual([pct, seatCount]);
});

test.each([
  ['s100 w100', 'Seat not usable until its weekly limit resets'],
  ['o10 s100', 'Seat not usable until its 5-hour limit resets'],
  ['o100 s10', 'Not usable for Opus until this limit resets'],
  ['s10 w100~ o100', null],
])('the first cell of %s', (text, reason) => {
  const all = windows(text);
  expect(seatCellDisabled(all, all[0]!, NOON).reason).toBe(reason);
});

test('the ring speaks for all seats in automatic mode, the table for the one that the conversation has', () => {
  const base = { provider: 'claude', windows: windows('s1') };
  const onB = { provider: 'claude', seatId: 'b', accountLabel: '', seatLabel: '' };
  const dial = (mode: 'auto' | 'manual', seat: typeof onB | null) =>
    deriveDial(base, providerView('Pro: s8, s96 o5', { mode, nextSeatId: 'a' }), seat, false, NOON);

  // The ring has (8 + 96) / 2 = 52, below the threshold, while the table's state keeps seat b's
  // own 96.
  expect(dial('auto', onB)).toMatchObject({ ring: { visible: false }, state: { pct: 96 } });
  expect(dialTooltip(dial('auto', onB), NOON)).toBe(
    'Claude · 52% of the 5h across 2 seats — next reset in 2h · this conversation will move to another seat soon · click for details',
  );
  expect(dialTooltip(dial('manual', onB), NOON)).toBe(
    'Claude · Pro · a · 8% of the 5h — resets in 2h · click for details',
  );
  expect(layOutSeatTable(dial('auto', null))).toMatchObject({
    first: { name: 'Pro · a', sub: 'new conversations start here' },
    groups: [{ showHeading: false, seats: [{ id: 'b' }] }],
    columns: [{ kind: 'session' }, { scope: 'Opus' }],
  });
});
