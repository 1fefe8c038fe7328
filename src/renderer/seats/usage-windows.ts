/** The windows in which a provider meters a plan: which of them count for a model, and how each is told. */
import type { UsageWindow } from '../../shared/box-services.ts';
import { dateFormat, formatAge, RESET_TIME_FMT } from '../rules/format.ts';
import { formatResetDistance, HOUR_MS, isSameLocalDay, WEEKLY_SPAN_MS } from '../rules/reset-words.ts';
import { isFiniteNum, isNonEmptyText, listOf } from '../rules/values.ts';

const SESSION_SPAN_MS = 5 * HOUR_MS;
/** A start and a reset further apart, or closer, are not believed. */
const SPAN_MIN_MS = HOUR_MS;
const SPAN_MAX_MS = 31 * 24 * HOUR_MS;
/** The providers whose windows have the usual spans when they don't tell their own. */
const SPAN_DEFAULT_PROVIDERS: ReadonlySet<string> = new Set(['claude', 'codex', 'kimi']);

const SCOPED = 'weekly_scoped:';

/**
 * Empty entries are dropped here, so the callers can read a window's fields without checking it
 * first.
 */
export const windowsOf = (metered: { windows?: readonly UsageWindow[] } | null | undefined): UsageWindow[] =>
  listOf(metered?.windows).filter(Boolean);

/** What is no number counts as nothing used. */
export const clampPct = (pct: number): number => Math.min(100, Math.max(0, pct || 0));

/**
 * Only an explicit false switches a window off; one that says nothing counts as active.
 */
export const isWindowActive = (window: UsageWindow): boolean => window.active !== false;
export const isShortWindow = (window: UsageWindow): boolean => window.kind === 'session';
export const isLongKind = (kind: unknown): boolean =>
  kind === 'weekly' || (typeof kind === 'string' && kind.startsWith(SCOPED));

/** The model family that the window alone limits. */
function windowScope({ scope, kind }: UsageWindow): string | null {
  if (isNonEmptyText(scope)) return scope;
  // A bare `weekly_scoped:` leaves an empty string, which `||` turns into null, so such a window
  // counts as unscoped.
  return (isNonEmptyText(kind) && kind.startsWith(SCOPED) && kind.slice(SCOPED.length)) || null;
}

/**
 * Both sides of a comparison go through this, so case and punctuation can't keep them apart: "Opus
 * 4.1" becomes "opus41".
 */
const normalizeScope = (value: unknown): string =>
  String(value ?? '')
    .toLowerCase()
    .replace(/[^a-z0-9]/g, '');

/**
 * Gives null, not an empty list, when no usable name is left, so that the caller's `??` goes on to
 * the scope.
 */
function windowModelTokens({ models }: UsageWindow): string[] | null {
  const tokens = Array.isArray(models)
    ? models.filter(token => typeof token === 'string').map(normalizeScope)
    : [];
  const named = tokens.filter(Boolean);
  return named.length ? named : null;
}

/** A window that names no model applies to all, even when none is asked for. */
export function windowAppliesToModel(window: UsageWindow, model: string | null | undefined): boolean {
  const scope = windowScope(window);
  // Named models win over the scope. A scope without letters or digits becomes an empty token,
  // which the last line refuses to match, so that window applies to no model.
  const wanted = windowModelTokens(window) ?? (scope === null ? null : [normalizeScope(scope)]);
  if (!wanted) return true;
  // Tokens are compared with whole parts of the model's name: "claude-opus-4" gives "claude",
  // "opus" and "4", so "opus" matches and "op" doesn't.
  const parts = (model ?? '')
    .toLowerCase()
    .split(/[-./:_]+/)
    .map(normalizeScope);
  return wanted.some(token => token !== '' && parts.includes(token));
}

/**
 * The window's own times come first. When they are missing or not believed, the kind decides: a
 * session window of "claude" whose times lie 30 minutes apart gets 5 hours.
 */
export function windowSpanMs(window: UsageWindow, provider?: string | null): number | null {
  const { startedAt, resetsAt, kind } = window;
  if (isFiniteNum(startedAt) && isFiniteNum(resetsAt)) {
    const span = resetsAt - startedAt;
    if (span >= SPAN_MIN_MS && span <= SPAN_MAX_MS) return span;
  }
  // Only a named provider outside the set is refused the usual spans; without a provider they
  // still apply.
  if (provider && !SPAN_DEFAULT_PROVIDERS.has(provider)) return null;
  if (isShortWindow(window)) return SESSION_SPAN_MS;
  return isLongKind(kind) ? WEEKLY_SPAN_MS : null;
}

export function windowTone(pct: number): 'over' | 'danger' | 'warn' | 'under' {
  if (pct >= 100) return 'over';
  if (pct >= 90) return 'danger';
  return pct >= 70 ? 'warn' : 'under';
}

export function usageWindowNoun({ kind, spanMs, label = '' }: UsageWindow): string {
  if (kind === 'weekly' || spanMs === WEEKLY_SPAN_MS) return 'Weekly';
  // The label is read only when no span is given, so it can't contradict one.
  const saysFiveHours = spanMs == null && kind === 'session' && /^5\s*h/i.test(label);
  return spanMs === SESSION_SPAN_MS || saysFiveHours ? '5-hour' : label;
}

export function usageColumnHeader(window: UsageWindow): { text: string; tooltip: string | null } {
  if (!window.scope) return { text: usageWindowNoun(window), tooltip: null };
  const limit = window.kind?.startsWith('weekly') ? 'a weekly limit' : 'a limit';
  return {
    text: window.scope,
    tooltip: `${window.label ?? ''} — ${limit} that applies only to this model`,
  };
}

/**
 * Up to two columns fit into 420, and each further one adds 110: four columns make 640.
 */
export const usagePopoverMinWidth = (columns: number): number => 420 + 110 * Math.max(0, columns - 2);

export type WindowResetState = 'resetting' | 'no-reset' | 'not-started' | 'scheduled';

/**
 * The order of the checks matters: a stale window is resetting whatever its times say, and a reset
 * at exactly `now` counts as past. Only without a reset time does `pct` decide.
 */
export function windowResetState({ stale, resetsAt, pct }: UsageWindow, now: number): WindowResetState {
  const known = isFiniteNum(resetsAt);
  if (stale || (known && resetsAt <= now)) return 'resetting';
  if (known) return 'scheduled';
  return pct > 0 ? 'no-reset' : 'not-started';
}

const SHORT_DATE = dateFormat(undefined, { weekday: 'short', day: 'numeric', month: 'short' });

/**
 * The commas that some locales put between the parts are taken out, since the tooltip sets its own
 * after "Today".
 */
const formatShortDate = (ms: number): string => SHORT_DATE.format(ms).replaceAll(',', '');

export function formatResetTooltip(
  resetsAt: number | null | undefined,
  startedAt: number | null | undefined,
  now: number,
): { title: string; sub: string } | null {
  if (!isFiniteNum(resetsAt)) return null;
  const day = `${isSameLocalDay(resetsAt, now) ? 'Today, ' : ''}${formatShortDate(resetsAt)}`;
  const title = `Resets ${day} at ${RESET_TIME_FMT.format(resetsAt)}`;
  const sub = `in ${formatResetDistance(resetsAt - now)}`;
  if (!isFiniteNum(startedAt)) return { title, sub };
  const start = isSameLocalDay(startedAt, now)
    ? RESET_TIME_FMT.format(startedAt)
    : formatShortDate(startedAt);
  return { title, sub: `${sub} · window started ${start}` };
}

const USAGE_STALE_MS = 25 * 60_000;

/**
 * Figures exactly 25 minutes old are still fresh, and those without a time are never called stale.
 */
export const usageStale = (fetchedAt: number | null | undefined, now: number): boolean =>
  isFiniteNum(fetchedAt) && now - fetchedAt > USAGE_STALE_MS;

export function formatUpdatedAgo(fetchedAt: number | null | undefined, now: number): string {
  // A missing time is replaced by `now`, which makes the age zero and the text "updated just now".
  const age = formatAge(now - (fetchedAt ?? now));
  return age === 'now' ? 'updated just now' : `updated ${age} ago`;
}

/** The full window that makes this one useless: a later one, or for a model's own window any. */
export function usageWindowBlocker(windows: readonly UsageWindow[], window: UsageWindow): UsageWindow | null {
  // The lookup goes by identity, so `window` has to be an element of `windows`. For a copy `at` is
  // -1, and then nothing blocks it unless it has a scope.
  const at = windows.indexOf(window);
  // The order of the list carries meaning. With a full session window before a full weekly one,
  // the weekly blocks the session and not the other way round. A scoped window can't block itself,
  // because blockers must have no scope.
  const blocks = (other: UsageWindow, index: number) =>
    isWindowActive(other) &&
    !other.stale &&
    !other.scope &&
    other.pct >= 100 &&
    (window.scope || (at >= 0 && index > at));
  return windows.find(blocks) ?? null;
}

/** A full window takes the whole seat out, unless it limits one model only. */
export function seatCellDisabled(
  windows: readonly UsageWindow[],
  window: UsageWindow,
  now: number,
): { disabled: boolean; reason: string | null } {
  // A full window that is stale or past its reset no longer holds the seat back.
  const isFull = (each: UsageWindow) => each.pct >= 100 && windowResetState(each, now) !== 'resetting';
  // The latest reset comes first, as the seat stays shut until then: with session and weekly both
  // full, the one that resets later gives the reason. An unknown reset counts as 0 and sorts last.
  // `filter` has made a new array, so sorting leaves the caller's order alone.
  const [last] = windows
    .filter(each => !each.scope && isFull(each))
    .sort((a, b) => (b.resetsAt ?? 0) - (a.resetsAt ?? 0));
  if (last) {
    const noun = usageWindowNoun(last).toLowerCase();
    return { disabled: true, reason: `Seat not usable until its ${noun} limit resets` };
  }
  // Reached only when no unscoped window is full, so a full scoped window shuts its own cell and
  // no other.
  return window.scope && isFull(window)
    ? { disabled: true, reason: `Not usable for ${window.scope} until this limit resets` }
    : { disabled: false, reason: null };
}

/** How much of the window's time has gone, from 0 to 1. */
export function windowProgress(
  { stale, resetsAt, startedAt, spanMs }: UsageWindow,
  now: number,
): number | null {
  if (stale || !isFiniteNum(resetsAt) || resetsAt <= now) return null;
  // The window's own times give the span, and `spanMs` steps in when the start is missing or not
  // before the reset.
  const span = isFiniteNum(startedAt) && startedAt < resetsAt ? resetsAt - startedAt : spanMs;
  // With 2 hours left of 5, the result is 1 - 2/5 = 0.6. A reset further off than the span would
  // go below zero and is held at 0.
  return isFiniteNum(span) && span > 0 ? Math.max(0, 1 - (resetsAt - now) / span) : null;
}

/** The two windows that stand for a seat: as a rule the short and the weekly one. */
export function seatBarWindows(windows: readonly UsageWindow[]): UsageWindow[] {
  const active = windows.filter(isWindowActive);
  // Without a session window the first active one takes its place.
  const first = active.find(isShortWindow) ?? active[0];
  const others = active.filter(window => window !== first);
  // The weekly window is preferred, then any other without a scope. If neither exists, the result
  // has one window, or none when nothing is active.
  const second = others.find(({ kind }) => kind === 'weekly') ?? others.find(({ scope }) => !scope);
  return [first, second].filter(window => window !== undefined);
}

/**
 * The first window of a kind wins. Windows without a kind count as one kind together.
 */
export const firstOfEachKind = (windows: readonly UsageWindow[]): UsageWindow[] =>
  windows.filter((window, at) => windows.findIndex(({ kind }) => kind === window.kind) === at);

/**
 * The bar's two windows are put in front so that they lead the columns. They come again within
 * `primary`, and the filter by kind drops the repeats.
 */
export const usageTableColumns = (
  primary: readonly UsageWindow[],
  others: readonly (readonly UsageWindow[])[],
): UsageWindow[] => firstOfEachKind([...seatBarWindows(primary), ...primary, ...others.flat()]);
