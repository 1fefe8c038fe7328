/** The public catalogue of models, and what the user says of a model that it doesn't list. */

export interface CatalogueEntry {
  id: string;
  name?: string;
  family?: string;
  description?: string;
  weights?: { url: string }[];
  modalities?: { input?: string[] };
  /** In tokens. */
  limit?: { context?: number; output?: number };
  reasoning?: boolean;
  tool_call?: boolean;
  benchmarks?: { name: string; score: number }[];
}

/** Dollars per million tokens. */
export type ModelCost = Partial<Record<'input' | 'output' | 'cacheRead' | 'cacheWrite', number>>;

export interface DeclaredModel {
  catalogId?: string;
  price?: 'free' | ModelCost;
  /** The user has said whether the model caches prompts. That there is an answer is enough, whichever it is. */
  caches?: unknown;
}
