/** Seats, the logins of a provider's subscriptions, and the accounts that they stand in. */
import type { ProviderView, Seat, SessionSeat } from '../../shared/box-services.ts';

export type SeatAccount = ProviderView['accounts'][number];

export type MaybeView = ProviderView | null | undefined;

export const allSeats = (view: MaybeView): Seat[] => (view?.accounts ?? []).flatMap(({ seats }) => seats);

export const hasSeatChoice = (view: MaybeView): boolean => allSeats(view).length >= 2;

export interface SeatPlace {
  seat: Seat;
  account: SeatAccount;
}

export function findSeat(view: MaybeView, seatId: string | null | undefined): SeatPlace | null {
  for (const account of view?.accounts ?? []) {
    const seat = account.seats.find(({ id }) => id === seatId);
    if (seat) return { seat, account };
  }
  return null;
}

/** Which login a session works with. The provider's view knows the newer labels. */
export function describeSeatLine(
  views: readonly ProviderView[],
  sessionSeat: SessionSeat | null | undefined,
): string | null {
  if (!sessionSeat) return null;
  const view = views.find(({ provider }) => provider === sessionSeat.provider);
  const place = findSeat(view, sessionSeat.seatId);
  const account = place?.account.label ?? sessionSeat.accountLabel;
  const seat = place?.seat.label ?? sessionSeat.seatLabel;
  const isOnly = place && place.account.seats.length <= 1;
  return `Seat: ${isOnly || !seat ? account : `${account} · ${seat}`}`;
}
