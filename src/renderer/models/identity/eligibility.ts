/** Auto can only weigh a model that it can place: which it is, what it costs, whether it caches, how good it is. */
import type { CatalogueEntry, DeclaredModel } from '../../../shared/catalogue.ts';
import { isFiniteNum, isNonEmptyText } from '../../rules/values.ts';
import { FAMILY_TIERS, type ModelTier } from './families.ts';
import type { LocalModel } from './resolve-identity.ts';

const SEED_BY_TIER: Record<ModelTier, number> = { fast: 0.25, balanced: 0.55, deep: 0.85 };

export interface QualityScore {
  /** 0 to 1. */
  score: number;
  /**
   * Tells a score taken from the family table from one worked out of the model's own figures.
   */
  basis: 'family' | 'structural';
  known: boolean;
}

/** A guess from what a model can do and what it costs; null when nothing of that is known. */
function structuralScore({ capabilities, limit, cost = {} }: LocalModel): number | null {
  // One finite figure is enough for a guess, and so is a plain yes or no on reasoning: `false` is
  // knowledge too.
  const figures = [limit?.context, limit?.output, ...Object.values(cost)];
  if (typeof capabilities?.reasoning !== 'boolean' && !figures.some(isFiniteNum)) return null;
  // NaN fails every comparison below, so an unknown context neither gains nor loses. A 0 here
  // would cost it 10 points.
  const context = limit?.context ?? Number.NaN;
  const price = (cost.input ?? 0) + (cost.output ?? 0);
  let points = capabilities?.reasoning === true ? 70 : 50;
  if (context >= 200_000) points += 15;
  else if (context > 64_000) points += 5;
  else if (context < 16_000) points -= 10;
  // The price is input plus output. A sum of 0, be it free or unknown, is left alone.
  if (price >= 60) points += 10;
  else if (price > 0 && price < 2) points -= 15;
  // With reasoning, 200,000 of context and a price of 3 + 15, this is 70 + 15 = 85, so 0.85.
  // Without reasoning, with 8,000 and a price of 1, it is 50 - 10 - 15 = 25, so 0.25.
  return points / 100;
}

export function qualityScore(model: LocalModel, entry: CatalogueEntry | null | undefined): QualityScore {
  // The catalogue's family goes first, and the model's own is asked only when the entry has none,
  // not when the entry's family is missing from the table.
  const tier = FAMILY_TIERS.get(entry?.family ?? model.family ?? '');
  if (tier) return { score: SEED_BY_TIER[tier], basis: 'family', known: true };
  const score = structuralScore(model);
  // An unknown quality also scores 0, so read `known` before trusting the number.
  return { score: score ?? 0, basis: 'structural', known: score !== null };
}

const MISSING_PHRASE = {
  identity: 'which model',
  price: 'what it costs',
  caching: 'whether it caches',
  quality: 'how it compares',
};

export type Missing = keyof typeof MISSING_PHRASE;

interface EligibilityInput {
  model: LocalModel;
  identity: { known: boolean };
  quality?: QualityScore;
  declared?: DeclaredModel | null;
}

export function autoEligibility({ model: { cost }, identity, quality, declared }: EligibilityInput): {
  eligible: boolean;
  missing: Missing[];
} {
  // Each point can be met by the model itself or by what the user declared, except quality. That
  // one is missing only when a score was given and is unknown; no score at all passes. The order
  // of the keys is the order in `missing`.
  const has: Record<Missing, boolean> = {
    identity: identity.known || isNonEmptyText(declared?.catalogId),
    price: isFiniteNum(cost?.input) || isFiniteNum(cost?.output) || declared?.price !== undefined,
    caching:
      cost?.cacheRead !== undefined || cost?.cacheWrite !== undefined || declared?.caches !== undefined,
    quality: quality?.known !== false,
  };
  const missing = (Object.keys(has) as Missing[]).filter(item => !has[item]);
  return { eligible: missing.length === 0, missing };
}

/**
 * Three give "which model, what it costs, and how it compares", one stands alone, and none gives
 * null. The `pop` works on the mapped copy, so the caller's array stays whole.
 */
export function describeMissing(missing: readonly Missing[]): string | null {
  const phrases = missing.map(item => MISSING_PHRASE[item]);
  const last = phrases.pop() ?? null;
  return phrases.length > 0 ? `${phrases.join(', ')}, and ${last}` : last;
}

const PROVIDER_STATE_LABEL = new Map([
  ['out-of-credit', 'Out of credit'],
  ['rate-limited', 'Rate limited'],
  ['unauthorized', 'Sign-in expired'],
  ['failing', 'Not responding'],
]);

export const providerStateLabel = (state: string | undefined): string | null =>
  PROVIDER_STATE_LABEL.get(state ?? '') ?? null;
