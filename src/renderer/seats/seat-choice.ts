/** Which seat serves a conversation, and which one would take over. */
import type { ProviderView, Seat, SessionSeat, UsageSnapshot } from '../../shared/box-services.ts';
import { authProviderSeatId } from '../rules/seat-providers.ts';
import { listOf } from '../rules/values.ts';
import { allSeats, findSeat, type MaybeView, type SeatPlace } from './places.ts';
import {
  asSeatSnapshot,
  bestSeatByRank,
  leastLoadedSeat,
  seatLoad,
  seatUsable,
  shortPctKnown,
  snapFull,
} from './ranking.ts';
import { windowsOf } from './usage-windows.ts';

/** From this load on, in percent, a seat is due to hand over. */
const SEAT_MOVE_LOAD_PCT = 95;
/** A hand-over is announced only to a seat below this load. */
const SEAT_TARGET_LOAD_PCT = 70;

export const selectUsageSnapshot = (
  snapshots: readonly UsageSnapshot[] | null | undefined,
  providerId: string | null | undefined,
): UsageSnapshot | null =>
  (providerId && snapshots?.find(snapshot => listOf(snapshot?.providerIDs).includes(providerId))) || null;

/** Every list is there and has no gaps, whatever the box left out. */
export const wholeView = (view: ProviderView): ProviderView => ({
  ...view,
  accounts: listOf(view.accounts)
    .filter(Boolean)
    .map(account => ({
      ...account,
      seats: listOf(account.seats)
        .filter(Boolean)
        .map(seat => ({ ...seat, windows: windowsOf(seat) })),
    })),
});

/** The seats behind one of the chat engine's providers. */
export function selectProviderView(
  views: readonly ProviderView[],
  snapshots: readonly UsageSnapshot[],
  providerID: string | null | undefined,
): ProviderView | null {
  if (!providerID) return null;
  const provider = selectUsageSnapshot(snapshots, providerID)?.provider ?? authProviderSeatId(providerID);
  const view = views.find(each => each?.provider === provider);
  return view ? wholeView(view) : null;
}

export function selectConversationSeat(
  view: MaybeView,
  sessionSeat: SessionSeat | null | undefined,
): SeatPlace | null {
  if (!view) return null;
  const chosen = view.mode === 'manual' ? findSeat(view, view.activeSeatId) : null;
  return chosen ?? (sessionSeat?.provider === view.provider ? findSeat(view, sessionSeat.seatId) : null);
}

const usableBeside = (view: MaybeView, seatId: string | null | undefined): Seat[] =>
  allSeats(view).filter(seat => seat.id !== seatId && seatUsable(seat));

/** The seat that becomes the box's own login when this one is removed. */
export function liveSeatReplacement(view: ProviderView, seatId: string): Seat | null {
  const seats = usableBeside(view, seatId);
  const least = leastLoadedSeat(seats.map(asSeatSnapshot));
  return (
    seats.find(({ id }) => id === view.activeSeatId) ?? seats.find(({ id }) => id === least?.seatId) ?? null
  );
}

/** Where an automatic move off the current seat would go. */
export function nextSeatHint(
  view: MaybeView,
  currentSeatId: string | null | undefined,
  nowMs: number,
): string | null {
  if (!view) return null;
  const seats = usableBeside(view, currentSeatId).map(asSeatSnapshot);
  if (seats.some(({ seatId }) => seatId === view.nextSeatId)) return view.nextSeatId;
  const options = { nowMs, activeSeatId: view.activeSeatId };
  const room = seats.filter(seat => !snapFull(seat));
  const soft = room.filter(seat => shortPctKnown(seat, nowMs) < SEAT_MOVE_LOAD_PCT);
  const best =
    bestSeatByRank(soft, options) ?? bestSeatByRank(room, options) ?? leastLoadedSeat(seats, options);
  return best?.seatId ?? null;
}

export function isMoveComing(view: MaybeView, current: SeatPlace | null, nowMs: number): boolean {
  if (view?.mode !== 'auto' || !current) return false;
  const load = seatLoad(current.seat) ?? 0;
  const target = findSeat(view, nextSeatHint(view, current.seat.id, nowMs));
  if (load < SEAT_MOVE_LOAD_PCT || !target) return false;
  return (seatLoad(target.seat) ?? 0) < (load >= 100 ? 100 : SEAT_TARGET_LOAD_PCT);
}

/** Whether a move stays within one account. A seat that is gone raises no question. */
export function isSameOrgMove(view: MaybeView, fromSeatId: string | null, toSeatId: string): boolean {
  const from = findSeat(view, fromSeatId);
  const to = findSeat(view, toSeatId);
  return !from || !to || from.account === to.account;
}

export interface SeatGroup {
  accountId: string;
  label: string;
  showHeading: boolean;
  seats: Seat[];
}

/** Account by account, the usable seats first. */
export function orderOtherSeats(view: MaybeView, currentSeatId: string | null | undefined): SeatGroup[] {
  const accounts = view?.accounts ?? [];
  return accounts
    .map(({ id, label, seats }) => ({
      accountId: id,
      label,
      showHeading: accounts.length >= 2,
      seats: seats
        .filter(seat => seat.id !== currentSeatId)
        .sort((a, b) => Number(seatUsable(b)) - Number(seatUsable(a))),
    }))
    .filter(({ seats }) => seats.length > 0);
}
