/** What the box works out for the settings' model cards. Figures are dollars, texts are ready to show. */
import type { ModelSelection } from './chat.ts';
import type { ModelRef } from './config.ts';

export interface ModelsTableRow extends ModelRef {
  key: string;
  name: string;
  contextLabel?: string;
  deprecated: boolean;
  /** Deprecated, and not opted in. */
  deprecatedLocked: boolean;
  tier?: string;
  description?: string;
  isDefault: boolean;
  canMakeDefault: boolean;
  defaultHint?: string;
  isMain: boolean;
  isSub: boolean;
  /** In lower case. */
  searchText: string;
  editable: { name: string; description: string; context: number | null };
}

export interface ModelsTableResult {
  rows: ModelsTableRow[];
  defaultKey?: string | null;
  defaultLine: { name: string; providerID: string } | null;
}

/** As typed: the box checks them, and a blank one keeps the provider's own. */
export type ModelOverride = Record<'name' | 'description' | 'context', string>;

export interface ModelsWriteReply {
  ok: boolean;
  table?: ModelsTableResult;
  /** Anything but "applied" is a change that was made in part. */
  outcome?: string;
  message: string;
  retry?: boolean;
  /** The input at fault. */
  field?: string;
}

export interface UnidentifiedRow {
  key: string;
  label: string;
  help: string;
  actions: ('pick' | 'identify' | 'confirm' | 'change')[];
  chips: boolean;
  candidates: { id: string; name: string }[];
  catalogId?: string | null;
}

export interface UnidentifiedList {
  supported: boolean;
  intro: string;
  unavailableText?: string;
  rows?: UnidentifiedRow[];
  footer: string;
}

export interface DeclareForm {
  catalogId: string;
  price: 'free' | 'custom';
  costIn: string;
  costOut: string;
  caching: 'none' | 'custom';
  reads: boolean;
  writes: boolean;
}

export type Declaration = { catalogId: string } | { form: DeclareForm };

export type ModelsDeclareReply =
  { ok: true; list: UnidentifiedList; message: string } | { ok: false; field?: string; message: string };

export interface SummaryCandidate extends ModelRef {
  name: string;
  priceLabel?: string;
  recommended: boolean;
  qualityKnown: boolean;
}

export interface SummaryModelStatus {
  /** "ok", "opted-out", or one for which `reason` says what is wrong. */
  state: string;
  current?: (ModelRef & { name: string; source: string }) | null;
  candidates?: SummaryCandidate[];
  betterAvailable?: boolean;
  reason?: string;
}

/** A reading of the box's history. An older box has no `view`. */
export interface History<View> {
  supported: boolean;
  view?: View | null;
}

export interface Spend {
  turns: number;
  costPerTurn: number;
  cost: number;
}

export interface LedgerView {
  segments: { kind: string; label: string; pct: number; inline: boolean }[];
  caption: string;
  topModels: (Spend & { key: string; tokensPerSec?: number | null })[];
  emptyModels: string;
  agents: (Spend & { label: string; isChild: boolean })[];
  emptyAgents: string;
}

export interface OptimizerFeature {
  name: string;
  text: string;
  chip: string;
}

export interface OptimizerStat {
  id: string;
  label: string;
  value: string;
  detail: string;
  tone?: string;
}

export interface PacedWindow {
  key: string;
  title: string;
  resetsAt?: number | null;
  pct: number;
  band: string;
  forecastPct?: number | null;
  forecastWarn: boolean;
  pctLabel: string;
  forecastLabel: string;
  pressure: { tone: string; text: string };
}

export interface OptimizerView {
  switch: { on: boolean; label: string; body: string };
  subrows: (OptimizerFeature & { id: string })[];
  windowsCaption: string;
  windows: PacedWindow[];
  stats: OptimizerStat[];
  meteredCaption: string;
  metered: { name: string; role: string; price: string }[];
  activityCaption: string;
  activity: { id: string; ts: number; headline: string; detail?: string; rolledBack: boolean }[];
  activityEmpty: string;
}

export interface OptimizerSummary extends History<OptimizerView> {
  bySession?: { sessionID: string; savedPct: number }[];
}

export type ConsumptionRange = '24h' | '7d' | '30d';

export interface ConsumptionView {
  /** For each point, what would have been sent without the optimizer. */
  rawValues?: number[];
  hasCounterfactual: boolean;
  heading?: string;
  noActivity: boolean;
  emptyText: string;
  savingLabel?: { text: string; tone: string };
  legend: { sent: string; raw: string; noCounterfactual?: string };
  potentialLine?: string;
  trimming?: OptimizerFeature;
  stats: OptimizerStat[];
}

export interface ConsumptionSeries extends History<ConsumptionView> {
  bucket: string;
  series: { t: number; tokensSent?: number }[];
}

/** A selection names its model `modelID`, a record of the model list `id`. */
export interface Endpoint {
  providerID?: string;
  modelID?: string;
  id?: string;
}

/** What the router needs to know to pick the model of a session's next turn. */
export interface RoutingQuestion {
  sessionId: string;
  directory: string;
  agent: string;
  surface: 'main';
  contextTokens?: number;
  needs: { tools: boolean; image: boolean; pdf: boolean };
  incumbent: ModelSelection | null;
  cachedPrefixTokens?: number;
}
