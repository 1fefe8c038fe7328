/*
 * Narrows grouped models to those whose name or provider contains a typed text, and shortens a
 * context size to a label.
 */
import type { ModelGroups } from '../rules/models.ts';
import { isFiniteNum } from '../rules/values.ts';

export function filterModelGroups(groups: ModelGroups, query: string): ModelGroups {
  const wanted = query.trim().toLowerCase();
  // A blank query gives back the very same groups object.
  if (!wanted) return groups;
  return groups
    .map(([provider, models]) => {
      const found = models.filter(({ name, providerID }) =>
        [name, providerID].some(text => text.toLowerCase().includes(wanted)),
      );
      return [provider, found] as const;
    })
    .filter(([, found]) => found.length > 0);
}

/** A context window in tokens: "1.5M", "200k". */
export function formatModelContextSize(context: unknown): string | null {
  if (!isFiniteNum(context) || context <= 0) return null;
  if (context < 1_000_000) return `${Math.round(context / 1000)}k`;
  // Rounding to tenths of a million first keeps one decimal: 1,048,576 becomes 10, then "1M".
  return `${Math.round(context / 100_000) / 10}M`;
}
