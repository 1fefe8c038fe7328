/** Which seat takes over when the current one is full or goes. */
import type { ProviderView, Seat } from '../../shared/box-services.ts';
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

/** From this load on, in percent, a seat is due to hand over. */
const SEAT_MOVE_LOAD_PCT = 95;
/** A hand-over is announced only to a seat below this load. */
const SEAT_TARGET_LOAD_PCT = 70;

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
