/*
 * Pins down the numbers by which seats are compared, and how a seat is told to the user. Windows
 * and seats are built by small helpers, and a fixed NOW goes into each call that depends on time,
 * so the results don't hang on the clock. The later tests cover plan weights, moves between
 * accounts, replies of the box and the seat line of a session.
 */
import { expect, test } from 'vitest';
import type { ProviderView, Seat, UsageWindow } from '../../shared/box-services.ts';
import { describeSeatLine } from './places.ts';
import {
  rank,
  type SeatSnapshot,
  seatDeadlineAt,
  seatLoad,
  shortPctKnown,
  shortWindowState,
} from './ranking.ts';
import { isSameOrgMove } from './seat-choice.ts';
import { providerViewOrError } from './seat-words.ts';
import { planWeight } from './usage/dial-state.ts';

const HOUR = 3_600_000;
const NOW = 1000 * HOUR;

const window = (kind: string, pct: number, more: Partial<UsageWindow> = {}): UsageWindow => ({
  kind,
  pct,
  ...more,
});
/**
 * Exhausted is set apart from the windows, so a case can be used up with no windows at all.
 */
const seat = (windows: UsageWindow[], exhausted = false): SeatSnapshot => ({
  seatId: 's',
  windows,
  exhausted,
});

// A seat without windows has load null and ranks 500, behind measured seats. One whose only window
// is stale has load 0 and ranks 0, since it does have a window. Being used up adds 1000: 105
// becomes 1105.
test.each([
  ['no windows', seat([]), null, 500],
  ['no windows and used up', seat([], true), null, 1000],
  ['only a stale window', seat([window('weekly', 80, { stale: true })]), 0, 0],
  [
    'a fuller window that is off',
    seat([window('session', 20), window('weekly', 90, { active: false })]),
    20,
    20,
  ],
  ['overdrawn and used up', seat([window('session', 105)], true), 105, 1105],
  ['a limit on one model only', seat([window('weekly_scoped:opus', 90), window('weekly', 10)]), 10, 10],
])('a seat with %s: load %s, rank %s', (_, given, load, place) =>
  expect([seatLoad(given), rank(given)]).toEqual([load, place]),
);

// A window for another model drops out and leaves load 0. A list with nothing but a blank name
// limits nothing, so the 90 stands.
test.each([
  [{ scope: 'Opus' }, 'anthropic/claude-opus-4.1', 90],
  [{ scope: 'Opus' }, 'claude-sonnet-4', 0],
  [{ models: ['Opus 4', ''] }, 'claude-opus4-x', 90],
  [{ models: [''] }, 'anything', 90],
])('a window of %o for %s loads the seat with %s', (limits, model, load) =>
  expect(seatLoad(seat([window('weekly', 90, limits)]), { model })).toBe(load),
);

test('only a long window that still has to reset sets a deadline', () => {
  const windows = [
    window('session', 1, { resetsAt: NOW + 1 }),
    window('weekly', 1, { resetsAt: NOW }),
    window('weekly', 1, { resetsAt: NOW + 5 }),
    window('weekly', 1, { resetsAt: NOW + 9 }),
  ];
  // NOW + 1 belongs to a short window and NOW is already reached, which leaves NOW + 5 as the
  // earlier of two.
  expect(seatDeadlineAt(seat(windows), { nowMs: NOW })).toBe(NOW + 5);
  expect(seatDeadlineAt(seat(windows.slice(0, 2)), { nowMs: NOW })).toBeNull();
});

// A running window at 30 leaves room for 70. Without a reset time it has not started: room is 100
// and the reset lies a full span of five hours ahead, though the known percentage stays 30. A
// reset at exactly NOW makes it unknown, hence infinity.
test.each([
  ['running', window('session', 30, { resetsAt: NOW + HOUR }), 70, NOW + HOUR, 30],
  ['not-started', window('session', 30), 100, NOW + 5 * HOUR, 30],
  ['unknown', window('session', 30, { resetsAt: NOW }), null, null, Number.POSITIVE_INFINITY],
  ['unknown', window('weekly', 30), null, null, Number.POSITIVE_INFINITY],
])('a short window is %s, case %#', (state, given, roomNow, nextResetAt, pct) => {
  expect(shortWindowState(seat([given]), { nowMs: NOW })).toEqual({ state, roomNow, nextResetAt });
  expect(shortPctKnown(seat([given]), NOW)).toBe(pct);
});

// The word has to stand alone: Professional does not count as pro.
test.each([
  ['Claude MAX 20x', 20],
  ['Max5x', 5],
  ['pro', 1],
  ['Team', null],
  ['Professional', null],
])('the plan %s weighs %s', (plan, weight) => expect(planWeight(plan)).toBe(weight));

// Accounts are compared as objects within one view. A seat that can't be found counts as no
// crossing.
test('a move to a seat of another account crosses organisations', () => {
  const account = (id: string, ...seats: string[]) => ({
    id,
    label: id,
    seats: seats.map(seatId => ({ id: seatId }) as Seat),
  });
  const view = { accounts: [account('a', '1', '2'), account('b', '3')] } as ProviderView;
  expect([
    isSameOrgMove(view, '1', '2'),
    isSameOrgMove(view, '1', '3'),
    isSameOrgMove(view, '1', 'gone'),
  ]).toEqual([true, false, true]);
});

// The message wins over the error code, even when the reply also names a provider.
test.each([
  [{ provider: 'claude' }, { view: { provider: 'claude' } }],
  [{ error: 'x', message: 'Sign in first.', provider: 'claude' }, { error: 'Sign in first.' }],
  [null, { error: "That didn't work. Try again." }],
])('the reply %o', (reply, outcome) => expect(providerViewOrError(reply)).toEqual(outcome));

test.each([
  ['anna ben', 'Seat: Work · ann'],
  ['anna', 'Seat: Work'],
  ['', 'Seat: work · anna'],
])('with the logins "%s" of its account known, a session tells "%s"', (logins, line) => {
  // Splitting an empty string gives one empty entry, which would otherwise become a seat.
  const seats = logins
    .split(' ')
    .filter(Boolean)
    .map(id => ({ id, label: 'ann' }) as Seat);
  const view = {
    provider: 'claude',
    accounts: [{ id: 'a', label: 'Work', seats }],
  } as unknown as ProviderView;
  // These labels differ from the view's, so the line shows its source: the view while it knows the
  // login, else the session. An only login is told by its account alone.
  const sessionSeat = { provider: 'claude', seatId: 'anna', accountLabel: 'work', seatLabel: 'anna' };
  expect(describeSeatLine([view], sessionSeat)).toBe(line);
});
