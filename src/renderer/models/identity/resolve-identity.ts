/** An endpoint's model as far as it is known: by its own record, the user's declaration and the catalogue. */
import type { CatalogueEntry, DeclaredModel, ModelCost } from '../../../shared/catalogue.ts';
import { readModalities } from '../../rules/models.ts';
import { isFiniteNum, isNonEmptyText, listOf, recordOf } from '../../rules/values.ts';
import { credibleNumber, type ModelIndex, type ModelMatch } from './model-index.ts';

interface Capabilities {
  reasoning?: boolean;
  tool_call?: boolean;
  modalities?: unknown;
  input?: unknown;
}

/** As the endpoint reports it: often no more than the two ids. */
export interface LocalModel {
  providerID?: string;
  id?: string;
  modelID?: string;
  family?: string;
  capabilities?: Capabilities;
  limit?: CatalogueEntry['limit'];
  cost?: ModelCost;
}

/**
 * Adds to the endpoint's own record what the catalogue and the user's declaration know about the
 * model.
 */
export interface EffectiveModel
  extends LocalModel,
    Pick<CatalogueEntry, 'benchmarks'>,
    Pick<DeclaredModel, 'caches'> {
  /**
   * May name an entry that the index doesn't hold, when it comes from the declaration.
   */
  catalogId: string | null;
}

export interface ModelIdentity extends Pick<ModelMatch, 'confidence' | 'evidence'> {
  state: 'resolved' | 'ambiguous' | 'unknown';
  catalogId: string | null;
  /** The catalogue ids that an ambiguous model may be. */
  candidates: string[];
  source: 'declared' | 'matched' | null;
  /**
   * Filled in whatever the state is; without an entry it rests on the endpoint's record and the
   * declaration alone.
   */
  effective: EffectiveModel;
}

/**
 * copyCost drops every other key, so a record with further fields can't bring them into a cost.
 */
const RATES = ['input', 'output', 'cacheRead', 'cacheWrite'];
const FREE: ModelCost = { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 };

/**
 * Takes anything and keeps just the known rates that are finite and not negative: { input: 3,
 * output: -1, extra: 2 } gives { input: 3 }. A bad rate is left out, not set to undefined, so
 * spreading the result over another cost replaces only the rates it really has.
 */
const copyCost = (cost: unknown): ModelCost =>
  Object.fromEntries(
    Object.entries(recordOf(cost)).filter(
      ([rate, usd]) => RATES.includes(rate) && isFiniteNum(usd) && usd >= 0,
    ),
  );

/**
 * The model's own word wins where it has one, and a plain false counts as one, so the catalogue
 * can't turn it into true. An empty modalities list doesn't count. The spread comes first to keep
 * the other fields, such as input.
 */
const mergeCapabilities = (own: Capabilities | undefined, entry: CatalogueEntry | null): Capabilities => ({
  ...own,
  reasoning: typeof own?.reasoning === 'boolean' ? own.reasoning : entry?.reasoning,
  tool_call: typeof own?.tool_call === 'boolean' ? own.tool_call : entry?.tool_call,
  modalities: listOf(own?.modalities).length > 0 ? own?.modalities : entry?.modalities,
});

/** The catalogue's prices are another seller's, and never count. */
function buildEffective(
  model: LocalModel,
  { price, caches }: DeclaredModel,
  entry: CatalogueEntry | null,
  catalogId: string | null,
): EffectiveModel {
  // Each limit falls back by itself: a model with a credible context but no output keeps its
  // context and takes the output from the entry.
  const limit = (of: 'context' | 'output') =>
    credibleNumber(model.limit?.[of]) ?? credibleNumber(entry?.limit?.[of]);
  // Declared rates lie over the model's own: own { input: 1, output: 5 } with a declared { output:
  // 2 } costs { input: 1, output: 2 }, and 'free' sets all four to zero. For the family it is the
  // entry that goes before the model.
  return {
    providerID: model.providerID,
    id: model.id,
    ...(model.modelID && { modelID: model.modelID }),
    family: isNonEmptyText(entry?.family) ? entry.family : model.family,
    capabilities: mergeCapabilities(model.capabilities, entry),
    limit: { context: limit('context'), output: limit('output') },
    cost: { ...copyCost(model.cost), ...copyCost(price === 'free' ? FREE : price) },
    catalogId,
    ...(Array.isArray(entry?.benchmarks) && { benchmarks: entry.benchmarks }),
    ...(caches !== undefined && { caches }),
  };
}

/**
 * A declared id beats any match and resolves the model even if the catalogue is not there or lacks
 * that id; the entry is then null and adds nothing to the effective model.
 */
export function resolveIdentity(
  model: LocalModel,
  declared: DeclaredModel | null | undefined,
  catalog: ModelIndex | null,
): ModelIdentity {
  const facts = { modalities: readModalities(model.capabilities?.input), ...model.limit };
  // What remains in proof goes into the result as it is, also when the declared id wins over the
  // match.
  const {
    kind,
    candidates = [],
    ...proof
  }: Partial<ModelMatch> = catalog?.matchModel(model.id ?? '', facts) ?? {};
  const declaredId = isNonEmptyText(declared?.catalogId) ? declared.catalogId : null;
  // Only an exact match may lend its entry. The candidates of an ambiguous one are merely listed
  // by id, so no guess gets into the effective model.
  const matched = kind === 'exact' ? candidates[0] : undefined;
  const entry = (declaredId ? catalog?.lookupModel(declaredId) : matched) ?? null;
  const catalogId = declaredId ?? matched?.id ?? null;
  const known = { ...proof, catalogId, effective: buildEffective(model, declared ?? {}, entry, catalogId) };
  if (catalogId !== null)
    return { ...known, state: 'resolved', candidates: [], source: declaredId ? 'declared' : 'matched' };
  const state = kind === 'ambiguous' ? kind : 'unknown';
  return { ...known, state, candidates: candidates.map(({ id }) => id).filter(Boolean), source: null };
}
