/** How full a session's context is, and how long its prompt cache stays warm. */
import type { ProviderModel } from '../../shared/chat.ts';
import type { ModelRef } from '../../shared/config.ts';
import { resolveActiveModel } from '../rules/models.ts';

const MINUTE = 60_000;

export const selectCacheTtlMs = (setting: string | null | undefined): number =>
  (setting === '1h' ? 60 : 5) * MINUTE;

type CacheAge = 'fresh' | 'aging' | 'stale';

export function classifyCacheAge(lastMessageAt: number, now: number, lifetimeMs: number): CacheAge {
  const elapsed = Math.max(0, now - lastMessageAt);
  if (elapsed < lifetimeMs / 2) return 'fresh';
  return elapsed < lifetimeMs * 0.9 ? 'aging' : 'stale';
}

/** A colour of the theme for a share of the context, in percent. */
export function ctxStageColor(pct: number): string {
  if (pct < 50) return 'var(--ok)';
  return pct < 90 ? 'var(--warn)' : 'var(--danger)';
}

/** Which model the figures belong to. */
export function contextModelLabel(
  models: readonly ProviderModel[] | null | undefined,
  measured: ModelRef | null | undefined,
  basis: unknown,
  fallbackName: string,
): string {
  if (!measured) return fallbackName;
  const name = resolveActiveModel(models, measured, null)?.name || measured.modelID;
  return `${name}${basis === 'last-used' ? " (last reply's model)" : ''}`;
}
