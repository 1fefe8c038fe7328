/** Seats, the logins of a provider's subscriptions: how full each is, where it stands, what to say of it. */
import type {
  ProviderView,
  Seat,
  SessionSeat,
  UsageSnapshot,
  UsageWindow,
} from '../../shared/box-services.ts';
import { isFiniteNum, isNonEmptyText, isObj, recordOf } from '../rules/values.ts';
import {
  isLongKind,
  isShortWindow,
  isWindowActive,
  windowAppliesToModel,
  windowSpanMs,
} from './usage-windows.ts';

export type SeatAccount = ProviderView['accounts'][number];

/** What the ranking of seats goes by. */
export interface SeatSnapshot {
  seatId: string;
  provider?: string;
  windows: UsageWindow[];
  /** Known to be used up. */
  exhausted: boolean;
}

type Metered = Pick<SeatSnapshot, 'windows'>;

interface ForModel {
  model?: string | null;
}

/** From this load on, in percent, a seat is due to hand over. */
export const SEAT_MOVE_LOAD_PCT = 95;
/** A hand-over is announced only to a seat below this load. */
export const SEAT_TARGET_LOAD_PCT = 70;
/** Seats whose long windows reset this close together count as equal there. */
export const RESET_TIE_MS = 60_000;

const windowsOf = ({ windows }: Metered): UsageWindow[] => (windows ?? []).filter(Boolean);

const countingWindows = (seat: Metered, model: string | null | undefined): UsageWindow[] =>
  windowsOf(seat).filter(
    window => isWindowActive(window) && !window.stale && windowAppliesToModel(window, model),
  );

/** The fullest window that counts for the model: it binds the seat. */
export function seatLoadWindow(
  seat: Metered,
  { model }: ForModel = {},
): Pick<UsageWindow, 'kind' | 'pct'> | null {
  const [first, ...others] = countingWindows(seat, model).filter(({ pct }) => isFiniteNum(pct));
  if (!first) return null;
  const { kind, pct } = others.reduce(
    (fullest, window) => (window.pct > fullest.pct ? window : fullest),
    first,
  );
  return { kind: typeof kind === 'string' ? kind : 'unknown', pct };
}

/** In percent, and above 100 when overdrawn. Null when the seat has no windows at all. */
export const seatLoad = (seat: Metered, options?: ForModel): number | null =>
  windowsOf(seat).length ? Math.max(0, seatLoadWindow(seat, options)?.pct ?? 0) : null;

export const isSeatExhausted = (seat: Pick<SeatSnapshot, 'exhausted'>): boolean => seat.exhausted === true;

/** The lower, the better: seats by load, then those nobody has measured, then the exhausted. */
export function rank(seat: SeatSnapshot, model?: string | null): number {
  const load = seatLoad(seat, { model });
  return isSeatExhausted(seat) ? 1000 + (load ?? 0) : (load ?? 500);
}

export const longWindows = (seat: Metered, { model }: ForModel = {}): UsageWindow[] =>
  countingWindows(seat, model).filter(({ kind }) => isLongKind(kind));

/** When the first of the seat's long windows resets. */
export function seatDeadlineAt(seat: Metered, { nowMs, model }: ForModel & { nowMs: number }): number | null {
  const resets = longWindows(seat, { model })
    .map(({ resetsAt }) => resetsAt)
    .filter(isFiniteNum)
    .filter(resetsAt => resetsAt > nowMs);
  return resets.length ? Math.min(...resets) : null;
}

export interface ShortWindowState {
  state: 'unknown' | 'running' | 'not-started';
  /** In percent. */
  roomNow: number | null;
  nextResetAt: number | null;
}

export function shortWindowState(
  seat: Metered & { provider?: string },
  { nowMs }: { nowMs: number },
): ShortWindowState {
  const window = windowsOf(seat).find(isShortWindow);
  const unknown: ShortWindowState = { state: 'unknown', roomNow: null, nextResetAt: null };
  if (!window || !isWindowActive(window) || window.stale || !isFiniteNum(window.pct)) return unknown;
  const { resetsAt, pct } = window;
  if (!isFiniteNum(resetsAt)) {
    const span = windowSpanMs(window, seat.provider);
    return { state: 'not-started', roomNow: 100, nextResetAt: span && nowMs + span };
  }
  return resetsAt > nowMs
    ? { state: 'running', roomNow: Math.max(0, 100 - pct), nextResetAt: resetsAt }
    : unknown;
}

/** How full the short window is; infinity when that can't be known. */
export function shortPctKnown(seat: SeatSnapshot, now: number): number {
  const known = shortWindowState(seat, { nowMs: now }).state !== 'unknown';
  return known ? windowsOf(seat).find(isShortWindow)!.pct : Number.POSITIVE_INFINITY;
}

export const snapFull = (seat: SeatSnapshot): boolean =>
  isSeatExhausted(seat) || (seatLoad(seat) ?? 0) >= 100;

export const seatUsable = ({ status }: Seat): boolean => status === 'ok' || status === 'unknown';

export const asSeatSnapshot = (seat: Seat): SeatSnapshot => ({
  seatId: seat.id,
  windows: seat.windows,
  exhausted: (seatLoad(seat) ?? 0) >= 100,
});

type MaybeView = ProviderView | null | undefined;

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

/** Whether a move stays within one account. A seat that is gone raises no question. */
export function isSameOrgMove(view: MaybeView, fromSeatId: string, toSeatId: string): boolean {
  const from = findSeat(view, fromSeatId);
  const to = findSeat(view, toSeatId);
  return !from || !to || from.account === to.account;
}

/** The provider's figures, narrowed to the seat that serves the conversation. */
export function seatDialSnapshot(base: UsageSnapshot, current: SeatPlace | null | undefined): UsageSnapshot {
  if (!current?.seat.windows?.length) return base;
  const { seat, account } = current;
  return {
    ...base,
    windows: seat.windows,
    planLabel: account.plan || base.planLabel,
    fetchedAt: seat.fetchedAt ?? base.fetchedAt,
  };
}

export const selectUsageSnapshot = (
  snapshots: readonly UsageSnapshot[] | null | undefined,
  providerId: string | null | undefined,
): UsageSnapshot | null =>
  (providerId && snapshots?.find(({ providerIDs }) => providerIDs?.includes(providerId))) || null;

/** How much larger a plan is than the smallest. */
export function planWeight(plan: string | null | undefined): number | null {
  const text = plan ?? '';
  if (/\bmax\s*20x\b/i.test(text)) return 20;
  if (/\bmax\s*5x\b/i.test(text)) return 5;
  return /\bpro\b/i.test(text) ? 1 : null;
}

export function seatStateText(status: string): string | null {
  if (status === 'expired') return 'sign-in expired';
  return status === 'signed-out' ? 'signed out' : null;
}

export const ACCOUNTS_ERROR_FALLBACK = "That didn't work. Try again.";
export const LAST_SEAT_REMOVE_REASON = 'This is the only login on this box — use Disconnect instead.';
export const SEAT_TOS_NOTE =
  "Rotating several personal subscriptions to get around one plan's limits may breach the provider's terms. Team and Enterprise seats are each licensed to a person.";

export const needsSecondAccountNote = (view: MaybeView, acknowledged: boolean): boolean =>
  !acknowledged && Boolean(view?.accounts.length);

export function accountsFailureMessage(reply: unknown): string {
  const { message } = recordOf(reply);
  return isNonEmptyText(message) ? message : ACCOUNTS_ERROR_FALLBACK;
}

/** What an accounts action answered: the provider's new view, or what to tell the user. */
export function providerViewOrError(reply: unknown): { view: ProviderView } | { error: string } {
  if (isObj(reply) && 'error' in reply) return { error: accountsFailureMessage(reply) };
  return isObj(reply) && 'provider' in reply
    ? { view: reply as unknown as ProviderView }
    : { error: ACCOUNTS_ERROR_FALLBACK };
}
