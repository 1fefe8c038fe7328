/** The windows in which a provider meters a plan: which of them count for a model, and how each is told. */
import type { UsageWindow } from '../../shared/box-services.ts';
import {
  formatAge,
  formatTimerDuration,
  RESET_DATE_TIME_FMT,
  RESET_DAY_TIME_FMT,
  RESET_TIME_FMT,
} from '../rules/format.ts';
import { isFiniteNum, isNonEmptyText } from '../rules/values.ts';

export const HOUR_MS = 3_600_000;
export const SESSION_SPAN_MS = 5 * HOUR_MS;
export const WEEKLY_SPAN_MS = 7 * 24 * HOUR_MS;
/** A start and a reset further apart, or closer, are not believed. */
export const SPAN_MIN_MS = HOUR_MS;
export const SPAN_MAX_MS = 31 * 24 * HOUR_MS;
/** The providers whose windows have the usual spans when they don't tell their own. */
export const SPAN_DEFAULT_PROVIDERS: ReadonlySet<string> = new Set(['claude', 'codex', 'kimi']);

const SCOPED = 'weekly_scoped:';

export const isWindowActive = (window: UsageWindow): boolean => window.active !== false;
export const isShortWindow = (window: UsageWindow): boolean => window.kind === 'session';
export const isLongKind = (kind: unknown): boolean =>
  kind === 'weekly' || (typeof kind === 'string' && kind.startsWith(SCOPED));

/** The model family that the window alone limits. */
export function windowScope({ scope, kind }: UsageWindow): string | null {
  if (isNonEmptyText(scope)) return scope;
  return (isNonEmptyText(kind) && kind.startsWith(SCOPED) && kind.slice(SCOPED.length)) || null;
}

export const normalizeScope = (value: unknown): string =>
  String(value ?? '')
    .toLowerCase()
    .replace(/[^a-z0-9]/g, '');

export function windowModelTokens({ models }: UsageWindow): string[] | null {
  const tokens = Array.isArray(models)
    ? models.filter(token => typeof token === 'string').map(normalizeScope)
    : [];
  const named = tokens.filter(Boolean);
  return named.length ? named : null;
}

/** A window that names no model applies to all, even when none is asked for. */
export function windowAppliesToModel(window: UsageWindow, model: string | null | undefined): boolean {
  const scope = windowScope(window);
  const wanted = windowModelTokens(window) ?? (scope === null ? null : [normalizeScope(scope)]);
  if (!wanted) return true;
  const parts = (model ?? '')
    .toLowerCase()
    .split(/[-./:_]+/)
    .map(normalizeScope);
  return wanted.some(token => token !== '' && parts.includes(token));
}

export function windowSpanMs(window: UsageWindow, provider?: string | null): number | null {
  const { startedAt, resetsAt, kind } = window;
  if (isFiniteNum(startedAt) && isFiniteNum(resetsAt)) {
    const span = resetsAt - startedAt;
    if (span >= SPAN_MIN_MS && span <= SPAN_MAX_MS) return span;
  }
  if (provider && !SPAN_DEFAULT_PROVIDERS.has(provider)) return null;
  if (isShortWindow(window)) return SESSION_SPAN_MS;
  return isLongKind(kind) ? WEEKLY_SPAN_MS : null;
}

export function windowTone(pct: number): 'over' | 'danger' | 'warn' | 'under' {
  if (pct >= 100) return 'over';
  if (pct >= 90) return 'danger';
  return pct >= 70 ? 'warn' : 'under';
}

export function windowNoun({ kind, spanMs, label = '' }: UsageWindow): string {
  if (kind === 'weekly' || spanMs === WEEKLY_SPAN_MS) return 'Weekly';
  const saysFiveHours = spanMs == null && kind === 'session' && /^5\s*h/i.test(label);
  return spanMs === SESSION_SPAN_MS || saysFiveHours ? '5-hour' : label;
}

export function usageColumnHeader(window: UsageWindow): { text: string; tooltip: string | null } {
  if (!window.scope) return { text: windowNoun(window), tooltip: null };
  const limit = window.kind.startsWith('weekly') ? 'a weekly limit' : 'a limit';
  return {
    text: window.scope,
    tooltip: `${window.label ?? ''} — ${limit} that applies only to this model`,
  };
}

export const usagePopoverMinWidth = (columns: number): number => 420 + 110 * Math.max(0, columns - 2);

export type WindowResetState = 'resetting' | 'no-reset' | 'not-started' | 'scheduled';

export function windowResetState({ stale, resetsAt, pct }: UsageWindow, now: number): WindowResetState {
  const known = isFiniteNum(resetsAt);
  if (stale || (known && resetsAt <= now)) return 'resetting';
  if (known) return 'scheduled';
  return pct > 0 ? 'no-reset' : 'not-started';
}

export const isSameLocalDay = (a: number, b: number): boolean =>
  new Date(a).toDateString() === new Date(b).toDateString();

/** The time alone today, with the weekday within a week, else with the date. */
export function formatResetAt(resetsAt: number | null | undefined, now: number): string {
  if (!isFiniteNum(resetsAt)) return '';
  if (isSameLocalDay(resetsAt, now)) return RESET_TIME_FMT.format(resetsAt);
  return (resetsAt - now < WEEKLY_SPAN_MS ? RESET_DAY_TIME_FMT : RESET_DATE_TIME_FMT).format(resetsAt);
}

/** "45m", "2h5m", "3d4h". */
export function formatResetDistance(ms: number): string {
  if (!(ms > 0 && Number.isFinite(ms))) return 'now';
  if (ms < 60_000) return 'under a minute';
  if (ms < 24 * HOUR_MS) return formatTimerDuration(ms);
  const hours = Math.floor(ms / HOUR_MS);
  return `${Math.floor(hours / 24)}d${hours % 24 ? `${hours % 24}h` : ''}`;
}

export function formatWindowReset(resetsAt: number | null | undefined, now: number): string | null {
  if (!isFiniteNum(resetsAt)) return null;
  if (resetsAt <= now) return 'resetting…';
  const distance = `resets in ${formatResetDistance(resetsAt - now)}`;
  return isSameLocalDay(resetsAt, now) ? distance : `${distance} (${formatResetAt(resetsAt, now)})`;
}

const SHORT_DATE = new Intl.DateTimeFormat(undefined, { weekday: 'short', day: 'numeric', month: 'short' });

export const formatShortDate = (ms: number): string => SHORT_DATE.format(ms).replaceAll(',', '');

const USAGE_STALE_MS = 25 * 60_000;

export const usageStale = (fetchedAt: number | null | undefined, now: number): boolean =>
  isFiniteNum(fetchedAt) && now - fetchedAt > USAGE_STALE_MS;

export function formatUpdatedAgo(fetchedAt: number | null | undefined, now: number): string {
  const age = formatAge(now - (fetchedAt ?? now));
  return age === 'now' ? 'updated just now' : `updated ${age} ago`;
}
