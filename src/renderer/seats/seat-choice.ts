/** Which seat serves a conversation, and the others beside it. */
import type { ProviderView, Seat, SessionSeat, UsageSnapshot } from '../../shared/box-services.ts';
import { authProviderSeatId } from '../rules/seat-providers.ts';
import { listOf } from '../rules/values.ts';
import { findSeat, type MaybeView, type SeatPlace } from './places.ts';
import { seatUsable } from './ranking.ts';
import { windowsOf } from './usage-windows.ts';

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
