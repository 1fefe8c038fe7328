/** How full each seat is, and which of several is the best to work on. The box chooses; the page only foretells it. */
import type { Seat, UsageWindow } from '../../shared/box-services.ts';
import { isFiniteNum } from '../rules/values.ts';
import {
  isLongKind,
  isShortWindow,
  isWindowActive,
  windowAppliesToModel,
  windowSpanMs,
  windowsOf,
} from './usage-windows.ts';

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

/** Seats whose long windows reset this close together count as equal there. */
const RESET_TIE_MS = 60_000;

const countingWindows = (seat: Metered, model: string | null | undefined): UsageWindow[] =>
  windowsOf(seat).filter(
    window => isWindowActive(window) && !window.stale && windowAppliesToModel(window, model),
  );

/** The fullest window that counts for the model: it binds the seat. */
function seatLoadWindow(seat: Metered, { model }: ForModel = {}): Pick<UsageWindow, 'kind' | 'pct'> | null {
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

const isSeatExhausted = (seat: Pick<SeatSnapshot, 'exhausted'>): boolean => seat.exhausted === true;

/** The lower, the better: seats by load, then those nobody has measured, then the exhausted. */
export function rank(seat: SeatSnapshot, model?: string | null): number {
  const load = seatLoad(seat, { model });
  return isSeatExhausted(seat) ? 1000 + (load ?? 0) : (load ?? 500);
}

const longWindows = (seat: Metered, { model }: ForModel = {}): UsageWindow[] =>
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

/** Among equals the active seat, else the first. */
export function leastLoadedSeat(
  seats: readonly SeatSnapshot[],
  { activeSeatId, model }: ForModel & { activeSeatId?: string | null } = {},
): SeatSnapshot | null {
  const isActive = ({ seatId }: SeatSnapshot) => Number(seatId === activeSeatId);
  return seats.toSorted((a, b) => rank(a, model) - rank(b, model) || isActive(b) - isActive(a))[0] ?? null;
}

/** The least loaded of the seats whose long window ends first: what is left there would be lost soonest. */
export function bestSeatByRank(
  seats: readonly SeatSnapshot[],
  options: ForModel & { nowMs: number; activeSeatId?: string | null },
): SeatSnapshot | null {
  const deadline = (seat: SeatSnapshot) => seatDeadlineAt(seat, options) ?? Number.POSITIVE_INFINITY;
  const first = Math.min(...seats.map(deadline));
  return leastLoadedSeat(
    seats.filter(seat => deadline(seat) <= first + RESET_TIE_MS),
    options,
  );
}
