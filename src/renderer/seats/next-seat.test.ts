/*
 * Checks which seat a move off the current one would reach, whether that move is announced, and
 * what the removal of the live seat says.
 */
import { expect, test } from 'vitest';
import { NOON, providerView } from '../../../test/support/seat-notation.ts';
import type { ProviderView } from '../../shared/box-services.ts';
import { removeBlockReason, removeConfirmText } from './accounts/seat-edits.ts';
import { isMoveComing, nextSeatHint } from './next-seat.ts';
import { allSeats, findSeat } from './places.ts';

// From 95 on the current seat is due to move, but the target must be below 70: 69 passes, 70 does
// not. With the current seat at 100 that bar rises to 100, so 99 passes and 105 does not.
test.each([
  ['the one that the box names, however full', 's96, s10, s100', 'c', 'c', false],
  ['the emptiest, when the box names the current one', 's96, s69, s80', 'a', 'b', true],
  ['the same, but too full to promise', 's96, s70, s80', null, 'b', false],
  ['any room, once the current one has none', 's100, s99', null, 'b', true],
  ['the one whose week ends first', 's96, s5 w5@50, s60 w60@20', null, 'c', true],
  ['but not with its short window nearly full', 's94, s5 w5@50, s95 w5@20', null, 'b', false],
  ['the least overdrawn', 's100, s120, s105', null, 'c', false],
  ['never one that is signed out', 's100, s0 expired', 'b', null, false],
])('a move goes to %s', (_, seats, nextSeatId, target, coming) => {
  const view = providerView(`Pro: ${seats}`, { nextSeatId });
  expect(nextSeatHint(view, 'a', NOON)).toBe(target);
  expect(isMoveComing(view, findSeat(view, 'a'), NOON)).toBe(coming);
});

test('the live seat goes only when another can take over, and the question names that one', () => {
  // Gives the view and its first seat as an argument pair. One conversation by default brings out
  // the singular wording.
  const live = (view: ProviderView, conversations = 1) =>
    [view, { ...allSeats(view)[0]!, conversations }] as const;
  expect(removeBlockReason(...live(providerView('Pro: s1')))).toMatch(/only login/);
  expect(removeBlockReason(...live(providerView('Pro: s1, expired')))).toMatch(/^No other login/);
  expect(removeConfirmText(...live(providerView('Pro: s1, s50, s20')))).toBe(
    'Remove a? The box will switch to “c”, and its 1 conversation moves to another seat on its next message.',
  );
  // Here b at 50 is named over c at 20, as in liveSeatReplacement, where a usable activeSeatId
  // goes before the load.
  expect(removeConfirmText(...live(providerView('Pro: s1, s50, s20', { activeSeatId: 'b' }), 2))).toBe(
    'Remove a? The box will switch to “b”, and its 2 conversations move to other seats on their next message.',
  );
});
