/** What the dial and its table show, out of the box's figures. */
import type { ProviderView, SessionSeat, UsageSnapshot, UsageWindow } from '../../../shared/box-services.ts';
import { formatWindowReset } from '../../rules/reset-words.ts';
import { isFiniteNum } from '../../rules/values.ts';
import { isMoveComing } from '../next-seat.ts';
import { findSeat, hasSeatChoice, type SeatPlace } from '../places.ts';
import { seatUsable } from '../ranking.ts';
import { orderOtherSeats, type SeatGroup, selectConversationSeat } from '../seat-choice.ts';
import { providerLabel, seatName } from '../seat-words.ts';
import {
  clampPct,
  firstOfEachKind,
  isWindowActive,
  usageTableColumns,
  usageWindowBlocker,
  windowsOf,
  windowTone,
} from '../usage-windows.ts';

/** From here on, in percent, the dial shows by itself. */
const DIAL_THRESHOLD_PCT = 70;

/**
 * `pct` and `tone` describe `window`, except when `blockedBy` is set: then they are those of a
 * full limit.
 */
export interface UsageDialState {
  visible: boolean;
  pct: number;
  /** Null when the box is too old to give one. */
  tone: string | null;
  /**
   * The window is stale, so `pct` stays at 0 instead of repeating an outdated figure.
   */
  awaitingReset: boolean;
  /**
   * Null when no window is active; the dial is then hidden even if it should always show.
   */
  window: UsageWindow | null;
  blockedBy: UsageWindow | null;
}

/**
 * The first active window is the one shown, so the snapshot's order matters. `applyBlocking` is
 * switched off for combined windows, whose percentages already count blocked seats as full.
 */
export function usageDialState(
  snapshot: Pick<UsageSnapshot, 'windows'>,
  alwaysShow: boolean,
  { applyBlocking = true } = {},
): UsageDialState {
  const windows = windowsOf(snapshot).filter(isWindowActive);
  const [window = null] = windows;
  const rest = { visible: false, pct: 0, tone: 'under', awaitingReset: false, window, blockedBy: null };
  if (!window) return rest;
  const blockedBy = applyBlocking ? usageWindowBlocker(windows, window) : null;
  // The blocker's fullness replaces the window's own figure: a session at 40 under a full weekly
  // limit reads 100, while `window` remains the session.
  if (blockedBy) return { ...rest, visible: true, pct: 100, tone: 'over', blockedBy };
  // Any active window at the threshold brings the dial up, not just the one shown: a session at 20
  // beside a weekly one at 75 shows as 20.
  const visible = alwaysShow || windows.some(({ pct }) => pct >= DIAL_THRESHOLD_PCT);
  return window.stale
    ? { ...rest, visible, awaitingReset: true }
    : { ...rest, visible, pct: window.pct, tone: window.tone ?? null };
}

/** The provider's figures, narrowed to the seat that serves the conversation. */
function seatDialSnapshot(base: UsageSnapshot, current: SeatPlace | null | undefined): UsageSnapshot {
  // A seat without figures of its own leaves the provider's in place.
  if (!current?.seat.windows?.length) return base;
  const { seat, account } = current;
  return {
    ...base,
    windows: seat.windows,
    planLabel: account.plan || base.planLabel,
    fetchedAt: seat.fetchedAt ?? base.fetchedAt,
  };
}

/** How much larger a plan is than the smallest. */
export function planWeight(plan: string | null | undefined): number | null {
  // Pro counts as 1. A plan that isn't recognised gives null, not 1, so that `combinedSeatWindows`
  // can tell that the weights aren't all known.
  const text = plan ?? '';
  if (/\bmax\s*20x\b/i.test(text)) return 20;
  if (/\bmax\s*5x\b/i.test(text)) return 5;
  return /\bpro\b/i.test(text) ? 1 : null;
}

/** One set of windows over all usable seats, each weighed by its plan where every plan is known. */
export function combinedSeatWindows(
  view: ProviderView,
): { windows: UsageWindow[]; seatCount: number } | null {
  // Seats that can't be used or have no active window drop out here, and so don't count in
  // `seatCount` either.
  const seats = view.accounts
    .flatMap(({ plan, seats }) =>
      seats
        .filter(seatUsable)
        .map(seat => ({ weight: planWeight(plan), windows: seat.windows.filter(isWindowActive) })),
    )
    .filter(({ windows }) => windows.length > 0);
  if (seats.length === 0) return null;
  // One unknown plan is enough to make all seats count alike, since a known weight can't be set
  // against an unknown one.
  const isWeighted = seats.every(({ weight }) => weight !== null);
  // Blocking is judged within each seat, before the seats are mixed: `usageWindowBlocker` needs
  // the seat's own list to find the window and its place in it.
  const shares = seats.flatMap(({ weight, windows }) =>
    firstOfEachKind(windows).map(window => ({
      window,
      weight: isWeighted ? weight! : 1,
      blocked: usageWindowBlocker(windows, window) !== null,
    })),
  );
  const windows = firstOfEachKind(shares.map(({ window }) => window)).map(({ kind }) =>
    combineShares(shares.filter(({ window }) => window.kind === kind)),
  );
  return { windows, seatCount: seats.length };
}

/**
 * Needs at least one share, which the grouping by kind ensures; with none, the division would give
 * NaN and the read of the first share would fail.
 */
function combineShares(shares: { window: UsageWindow; weight: number; blocked: boolean }[]): UsageWindow {
  let used = 0;
  let total = 0;
  for (const { window, weight, blocked } of shares) {
    // A blocked share is used up whatever its own figure. A stale one adds nothing used but still
    // adds its weight below, so one full and one stale seat of equal weight make 50%.
    if (blocked) used += 100 * weight;
    else if (!window.stale) used += (window.pct || 0) * weight;
    total += weight;
  }
  const pct = Math.round(used / total);
  // A blocked window's own reset wouldn't free its seat, and a stale window's time is out of date,
  // so neither may give the next reset.
  const resets = shares
    .filter(({ window, blocked }) => !blocked && !window.stale)
    .map(({ window }) => window.resetsAt)
    .filter(isFiniteNum);
  const { kind, label } = shares[0]!.window;
  // `resetsAt` is left out when no reset is known, and otherwise holds the earliest. The result is
  // stale only if every share is stale and none is blocked.
  return {
    kind,
    label,
    pct,
    tone: windowTone(pct),
    ...(resets.length > 0 && { resetsAt: Math.min(...resets) }),
    stale: shares.every(({ window, blocked }) => window.stale && !blocked),
  };
}

export interface Dial {
  view: ProviderView | null;
  /** There are several seats. */
  multi: boolean;
  /** The conversation's own seat. */
  current: SeatPlace | null;
  snapshot: UsageSnapshot;
  /** Of the conversation's seat, for the table. */
  state: UsageDialState;
  /** Over all seats, while the box may move the conversation among them. */
  ring: UsageDialState;
  /** How many seats the ring stands for; null when it isn't combined. */
  seatCount: number | null;
  moveComing: boolean;
}

export function deriveDial(
  base: UsageSnapshot,
  view: ProviderView | null,
  sessionSeat: SessionSeat | null | undefined,
  alwaysShow: boolean,
  now: number,
): Dial {
  const multi = hasSeatChoice(view);
  const current = multi ? selectConversationSeat(view, sessionSeat) : null;
  // Empty entries are removed first, because the base's windows pass through unchanged when the
  // seat has none.
  const snapshot = seatDialSnapshot({ ...base, windows: windowsOf(base) }, current);
  // Only automatic mode with several seats combines them; otherwise the ring is the same object as
  // `state`.
  const combined = multi && view?.mode === 'auto' ? combinedSeatWindows(view) : null;
  const state = usageDialState(snapshot, alwaysShow);
  return {
    view,
    multi,
    current,
    snapshot,
    state,
    ring: combined ? usageDialState(combined, alwaysShow, { applyBlocking: false }) : state,
    seatCount: combined?.seatCount ?? null,
    moveComing: isMoveComing(view, current, now),
  };
}

function ringWords({ snapshot, current, ring, seatCount }: Dial, now: number): string {
  const provider = providerLabel(snapshot.provider);
  const window = ring.window?.label ?? 'usage';
  const used = `${clampPct(ring.pct)}% of the ${window}`;
  // While a limit blocks the window, its reset is the one that counts, not the window's own.
  const reset = formatWindowReset((ring.blockedBy ?? ring.window)?.resetsAt, now);
  const until = reset ? ` — ${reset}` : '';
  // A combined ring was derived without blocking, so `blockedBy` needs no words here. The
  // replacement turns "resets in 2h" into "next reset in 2h" and leaves "resetting…" as it is.
  if (seatCount !== null) {
    return ring.awaitingReset
      ? `${provider} · the ${window} quota is resetting on every seat`
      : `${provider} · ${used} across ${seatCount} seats${until.replace('resets ', 'next reset ')}`;
  }
  const lead = current ? `${provider} · ${seatName(current)}` : provider;
  if (ring.blockedBy) return `${lead} · the ${ring.blockedBy.label} limit is used up${until}`;
  return ring.awaitingReset ? `${lead} · the ${window} quota is resetting` : `${lead} · ${used}${until}`;
}

export const dialTooltip = (dial: Dial, now: number): string =>
  `${ringWords(dial, now)}${dial.moveComing ? ' · this conversation will move to another seat soon' : ''} · click for details`;

export interface FirstRow {
  /** Null for a provider with a single seat. */
  place: SeatPlace | null;
  name: string;
  sub: string;
  windows: UsageWindow[];
}

export interface SeatTableLayout {
  first: FirstRow | null;
  groups: SeatGroup[];
  columns: UsageWindow[];
}

/**
 * Takes what `deriveDial` has settled, so that the table's first row and the dial speak of the
 * same seat.
 */
export function layOutSeatTable({ view, multi, current, snapshot }: Dial): SeatTableLayout {
  const sub = 'this conversation';
  if (!view || !multi) {
    // The name falls back from the first account's label to the plan, and then to the provider.
    const name = view?.accounts[0]?.label ?? snapshot.planLabel ?? providerLabel(snapshot.provider);
    const { windows } = snapshot;
    return {
      first: { place: null, name, sub, windows },
      groups: [],
      columns: usageTableColumns(windows, []),
    };
  }
  // Without a seat of its own, the conversation gives way to the seat where new ones start: the
  // active one in manual mode, the next one otherwise.
  const place = current ?? findSeat(view, view.mode === 'manual' ? view.activeSeatId : view.nextSeatId);
  const groups = orderOtherSeats(view, place?.seat.id);
  const others = groups.flatMap(({ seats }) => seats.map(({ windows }) => windows));
  // The snapshot's windows lead the columns, then the first row's and the other seats' follow, so
  // a kind that only another seat has still gets a column. Without a place there is no first row.
  return {
    first: place && {
      place,
      name: seatName(place),
      sub: current ? sub : 'new conversations start here',
      windows: place.seat.windows,
    },
    groups,
    columns: usageTableColumns(snapshot.windows, [place?.seat.windows ?? [], ...others]),
  };
}
