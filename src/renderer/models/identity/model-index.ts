/** Which model of the public catalogue an endpoint's own model id means. Four ways are tried, the surest first. */
import type { CatalogueEntry } from '../../../shared/catalogue.ts';
import { MODEL_HUB_HOST } from '../../rules/hosts.ts';
import { isFiniteNum, isNonEmptyText, listOf, textsIn } from '../../rules/values.ts';
import {
  classifyTokens,
  editDistance,
  normalize,
  setEqual,
  sharedCount,
  signatureOf,
  type TokenClasses,
} from './id-tokens.ts';

/** What the endpoint says of its model. */
export interface EndpointFacts {
  modalities?: readonly string[];
  context?: number;
  output?: number;
}

export interface ModelMatch {
  kind: 'exact' | 'ambiguous' | 'none';
  candidates: CatalogueEntry[];
  confidence?: 'certain' | 'probable';
  evidence?: string;
}

export interface ModelIndex {
  size: number;
  lookupModel(catalogId: string): CatalogueEntry | null;
  matchModel(localModelId: string, facts?: EndpointFacts): ModelMatch;
  allModels(): CatalogueEntry[];
}

/** An entry with what is compared of it, worked out once. */
interface Filed extends TokenClasses {
  entry: CatalogueEntry;
  /** Normalised. */
  id: string;
}

/** An endpoint may claim this much more context than the catalogue knows of: they round differently. */
const TRUST_MARGIN = 1.025;

/**
 * Takes owner and repository and stops at a further slash, a query or a fragment. The host's dots
 * are escaped so that they match only dots.
 */
const HUB_REPOSITORY = new RegExp(`${MODEL_HUB_HOST.replaceAll('.', '\\.')}/([^/]+/[^/?#]+)`, 'i');

/**
 * Zero, negative and non-numeric values count as not stated.
 */
export const credibleNumber = (value: unknown): number | undefined =>
  isFiniteNum(value) && value > 0 ? value : undefined;

/**
 * For "openai/gpt-4o" the part after the slash is a handle as well, so a plain "gpt-4o" finds it.
 */
const entryHandles = ({ id, name, family }: CatalogueEntry): string[] =>
  [id, id.split('/').at(-1), name, family].filter(isNonEmptyText).map(normalize);

const weightsRepos = ({ weights }: CatalogueEntry): string[] =>
  listOf(weights)
    .map(weight => HUB_REPOSITORY.exec(String(weight?.url))?.[1])
    .filter(isNonEmptyText)
    .map(normalize);

/**
 * Sorted, so that two ids with the same versions in another order share a key.
 */
const versionKey = ({ versions }: TokenClasses): string => [...versions].sort().join();

function shelve(all: Filed[], keysOf: (filed: Filed) => string[]): Map<string, Filed[]> {
  const shelves = new Map<string, Filed[]>();
  for (const filed of all) {
    // The Set files an entry once per key, even when its id and name normalise to the same text.
    for (const key of new Set(keysOf(filed))) {
      // `push` returns the new length, which is at least 1, so this is falsy only when the shelf
      // doesn't exist yet.
      if (!shelves.get(key)?.push(filed)) shelves.set(key, [filed]);
    }
  }
  return shelves;
}

/** Those for which the measure is highest. */
function best(all: Filed[], measure: (filed: Filed) => number): Filed[] {
  const measures = all.map(measure);
  const top = measures.reduce((a, b) => Math.max(a, b), Number.NEGATIVE_INFINITY);
  return all.filter((_, at) => measures[at] === top);
}

/** One of each model's several names: the shortest. */
const collapseAliases = (all: Filed[]): Filed[] =>
  [...shelve(all, filed => [signatureOf(filed)]).values()].map(
    aliases => best(aliases, ({ id }) => -id.length)[0]!,
  );

function admittedBy(local: TokenClasses, candidate: TokenClasses, minShared: number): boolean {
  // Sizes bar a match only when both ids state them: 7b never meets 32b, but an id without a size
  // may meet either. Versions are stricter and must be equal, even when one side has none.
  const sizesAgree = !local.sizes.size || !candidate.sizes.size || setEqual(local.sizes, candidate.sizes);
  return (
    sizesAgree &&
    setEqual(local.versions, candidate.versions) &&
    sharedCount(local.soft, candidate.soft) >= minShared
  );
}

function rawScore(local: TokenClasses, candidate: TokenClasses): number {
  const shared = sharedCount(local.soft, candidate.soft);
  const unshared = local.soft.size + candidate.soft.size - 2 * shared;
  // "qwen2.5-coder:32b" against "qwen2.5-coder-32b-instruct" shares two words, has one unshared
  // and agrees on size: 4 - 0.25 + 1 = 4.75.
  return (
    2 * shared - 0.25 * unshared + Number(local.sizes.size > 0 && setEqual(local.sizes, candidate.sizes))
  );
}

/** What the facts add to a score; null when they rule the entry out. */
function corroborate({ modalities, limit }: CatalogueEntry, facts: EndpointFacts): number | null {
  // An entry without a context limit can't be exceeded, and an endpoint that states none passes
  // below as 0.
  const context = credibleNumber(limit?.context) ?? Number.POSITIVE_INFINITY;
  if ((credibleNumber(facts.context) ?? 0) > context * TRUST_MARGIN) return null;
  const sameOutput = Number(credibleNumber(facts.output) !== undefined && facts.output === limit?.output);
  if (!listOf(facts.modalities).length) return sameOutput;
  const local = new Set(facts.modalities);
  const known = new Set(textsIn(modalities?.input));
  // The endpoint must take every input the catalogue lists. Taking more is allowed but misses the
  // extra point for an equal set.
  return sharedCount(known, local) < known.size ? null : sameOutput + Number(known.size === local.size);
}

/** By the tokens of the ids. */
function layer4Match(localId: string, all: Filed[], facts: EndpointFacts | undefined): Filed[] {
  const local = classifyTokens(localId);
  const isAnchored = local.versions.size + local.sizes.size > 0;
  // With no version, size or date, as in "sonnet-fast", plain words are too little to go by.
  if (!isAnchored && !local.dated) return [];
  // A date alone is weak, so such an id must share two words instead of one. "o3-2025" has a
  // version but no plain word to share, and so finds nothing.
  const admitted = all.filter(filed => admittedBy(local, filed, isAnchored ? 1 : 2));
  if (!facts) return collapseAliases(admitted);
  // Has to come before the ranking: null would count as 0 in the sum, and an entry that was ruled
  // out could still win.
  const possible = admitted.filter(({ entry }) => corroborate(entry, facts) !== null);
  const kept = collapseAliases(
    best(possible, filed => rawScore(local, filed) + corroborate(filed.entry, facts)!),
  );
  if (kept.length < 2) return kept;
  const id = normalize(localId);
  // Spelling only breaks ties among equal scores. If it leaves a tie too, all of them are
  // returned, not just the nearest.
  const nearest = best(kept, filed => -editDistance(id, filed.id));
  return nearest.length === 1 ? nearest : kept;
}

/**
 * Expects at least one entry, since an empty list would come out as "ambiguous". Callers handle
 * that case first.
 */
const found = (all: Filed[], confidence: ModelMatch['confidence'], evidence: string): ModelMatch => ({
  kind: all.length === 1 ? 'exact' : 'ambiguous',
  candidates: all.map(({ entry }) => entry),
  confidence,
  evidence,
});

export function createModelIndex(catalogue: readonly CatalogueEntry[] | null | undefined): ModelIndex {
  const entries = listOf(catalogue);
  // Entries without a text id can't be compared and are left out of every shelf.
  const all = entries
    .filter(entry => typeof entry?.id === 'string')
    .map((entry): Filed => ({ entry, id: normalize(entry.id), ...classifyTokens(entry.id) }));
  const byId = shelve(all, ({ id }) => [id]);
  const byHandle = shelve(all, ({ entry }) => entryHandles(entry));
  const byRepository = shelve(all, ({ entry }) => weightsRepos(entry));
  const byVersion = shelve(all, filed => [versionKey(filed)]);

  /** A quantised copy adds to its repository's name, so the id is shortened until it names one. */
  function probeRepository(id: string): string | null {
    if (byRepository.has(id)) return id;
    const parts = id.split('-');
    // "qwen/qwen2-5-coder-32b-instruct-awq" loses "awq" and then names its repository. Two parts
    // are the shortest that is tried.
    return parts.length > 2 ? probeRepository(parts.slice(0, -1).join('-')) : null;
  }

  function matchModel(localId: string, facts?: EndpointFacts): ModelMatch {
    const id = normalize(localId);
    const same = byId.get(id);
    // When several ids normalise alike, the first in the catalogue wins, as it does in
    // `lookupModel`.
    if (same) return found(same.slice(0, 1), 'certain', 'catalogue id');
    const named = byHandle.get(id);
    if (named) return found(collapseAliases(named), 'certain', 'model name');

    const repository = probeRepository(id);
    if (repository) {
      const sharing = collapseAliases(byRepository.get(repository)!);
      // Several models may share a repository, so the tokens try to single one out. If they leave
      // none or several, all the sharing models are returned, because the repository itself is
      // certain.
      const narrowed = sharing.length > 1 ? layer4Match(localId, sharing, facts) : sharing;
      return narrowed.length === 1
        ? found(narrowed, 'certain', `weights repo ${repository}`)
        : found(sharing, 'certain', 'weights repo');
    }

    // Only entries with the same versions could be admitted anyway, so the rest are never scored.
    const alike = layer4Match(localId, byVersion.get(versionKey(classifyTokens(localId))) ?? [], facts);
    if (alike.length === 0) return { kind: 'none', candidates: [] };
    return found(
      alike,
      'probable',
      facts ? 'name and size match; context and modalities agree' : 'name and size match',
    );
  }

  return {
    size: entries.length,
    // Goes by the normalised id alone, with none of the guessing above.
    lookupModel: catalogId => byId.get(normalize(catalogId))?.[0]?.entry ?? null,
    matchModel,
    // A fresh array, so a caller may sort it without disturbing the index.
    allModels: () => [...entries],
  };
}
