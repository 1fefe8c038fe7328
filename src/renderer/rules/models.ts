/** Models: which one is meant, what it takes, and how its name is written where there is little room. */
import type { AgentInfo, ModelSelection, PromptAttachment, ProviderModel } from '../../shared/chat.ts';
import type { ModelRef } from '../../shared/config.ts';
import { isNonEmptyText, recordOf } from './values.ts';

type Models = readonly ProviderModel[] | null | undefined;

const isModel =
  ({ providerID, modelID }: ModelRef) =>
  (model: ProviderModel): boolean =>
    model.providerID === providerID && model.id === modelID;

/** The model that a record names, or null. */
export function modelRefIn(record: unknown): ModelRef | null {
  const { providerID, modelID } = recordOf(record);
  return isNonEmptyText(providerID) && isNonEmptyText(modelID) ? { providerID, modelID } : null;
}

/** An override that names no model of the list doesn't fall back to the default. */
export function resolveActiveModel(
  models: Models,
  override: ModelRef | null | undefined,
  defaultModel: ModelRef | null | undefined,
): ProviderModel | null {
  const wanted = override ?? defaultModel;
  return (wanted && models?.find(isModel(wanted))) ?? null;
}

/** How a session's model is chosen. */
export type SessionModelChoice =
  { kind: 'auto' } | { kind: 'model'; model: ModelSelection } | { kind: 'server-default' };

export function modelFromChoice(
  choice: SessionModelChoice,
  boxDefault: ModelSelection | null,
): ModelSelection | null {
  if (choice.kind === 'model') return choice.model;
  return choice.kind === 'server-default' ? boxDefault : null;
}

/** A list that is still empty says nothing about what it lacks. */
export const shouldClearMissingModel = (models: Models, selection: ModelRef | null | undefined): boolean =>
  Boolean(models?.length && selection && !models.some(isModel(selection)));

const isDeprecated = (model: ProviderModel | null | undefined): boolean => model?.status === 'deprecated';

/** The names in a list, or those that a record marks true. */
export function readModalities(value: unknown): string[] {
  if (Array.isArray(value)) return value.filter(name => typeof name === 'string');
  return Object.entries(recordOf(value)).flatMap(([name, accepted]) => (accepted === true ? [name] : []));
}

export const modelInputModes = (model: ProviderModel | null | undefined): string[] =>
  readModalities(recordOf(model?.capabilities).input);

/** A model that declares nothing is taken to accept everything. */
export function acceptsModality(model: ProviderModel | null | undefined, mode: string): boolean {
  const modes = modelInputModes(model);
  return modes.length === 0 || modes.includes(mode);
}

export function modelSupportsAttachments(model: ProviderModel | null | undefined): boolean {
  const modes = modelInputModes(model);
  return modes.length === 0 || modes.some(mode => mode !== 'text');
}

export function mimeToInputMode(mime: string): 'image' | 'video' | 'audio' | 'pdf' | 'other' {
  if (mime === 'application/pdf') return 'pdf';
  return (['image', 'video', 'audio'] as const).find(mode => mime.startsWith(`${mode}/`)) ?? 'other';
}

interface SendableAttachment extends Omit<PromptAttachment, 'remotePath'> {
  status: string;
  remotePath?: string;
  asPathRef?: boolean;
}

/** What has reached the box goes along: as media, or named by its path in the prompt's text. */
export function splitSendableAttachments<A extends SendableAttachment>(
  attachments: readonly A[],
): { sent: A[]; media: PromptAttachment[] } {
  const sent = attachments.filter(({ status, remotePath }) => status === 'ready' && remotePath);
  const media = sent
    .filter(({ asPathRef }) => !asPathRef)
    .map(({ remotePath, mime, filename }) => ({ remotePath: remotePath!, mime, filename }));
  return { sent, media };
}

export const selectionKey = ({ providerID, modelID }: ModelRef): string => `${providerID}/${modelID}`;

export const modelKey = ({ providerID, id }: Pick<ProviderModel, 'providerID' | 'id'>): string =>
  `${providerID}/${id}`;

const MODEL_BRAND_PREFIXES = new Set([
  'Claude',
  'Gemini',
  'DeepSeek',
  'Grok',
  'Mistral',
  'Llama',
  'Qwen',
  'Command',
  'Gemma',
  'Phi',
  'Gpt',
]);

/** A display name without the maker's word before it: "Claude Opus 4" reads "Opus 4". */
export function shortModelName(name: string | null | undefined): string | null {
  const trimmed = name?.trim();
  if (!trimmed) return null;
  const [brand = '', ...rest] = trimmed.split(' ');
  return rest.length && MODEL_BRAND_PREFIXES.has(brand) ? rest.join(' ').trim() : trimmed;
}

/** An id without its provider's path and its date stamp. */
export function shortModelId(modelId: string | null | undefined): string {
  const trimmed = modelId?.trim() ?? '';
  return trimmed.slice(trimmed.lastIndexOf('/') + 1).replace(/-\d{8}$/, '') || trimmed;
}

const FAST_SUFFIX = '-fast';

const isFastModelId = (modelId: string): boolean =>
  modelId.length > FAST_SUFFIX.length && modelId.endsWith(FAST_SUFFIX);

export const baseModelId = (modelId: string): string =>
  isFastModelId(modelId) ? modelId.slice(0, -FAST_SUFFIX.length) : modelId;

const fastModelId = (modelId: string): string =>
  isFastModelId(modelId) ? modelId : `${modelId}${FAST_SUFFIX}`;

export interface FastToggle {
  available: boolean;
  on: boolean;
  /** The model that a press changes to. */
  target: ModelSelection | null;
  title: string;
}

/** Fast mode changes between a model and its faster twin of the same provider. */
export function resolveFastToggle(
  models: Models,
  active: ProviderModel | null | undefined,
  effort: string | null | undefined,
): FastToggle {
  const unavailable = (on: boolean, title: string): FastToggle => ({
    available: false,
    on,
    target: null,
    title,
  });
  if (!active || !models) return unavailable(false, 'No fast mode for this model');
  const on = isFastModelId(active.id);
  const ref = {
    providerID: active.providerID,
    modelID: on ? baseModelId(active.id) : fastModelId(active.id),
  };
  const counterpart = models.find(
    model => isModel(ref)(model) && model.enabled !== false && !isDeprecated(model),
  );
  if (!counterpart) {
    return unavailable(on, on ? 'Fast mode on (no standard model available)' : 'No fast mode for this model');
  }
  if (effort && !counterpart.variants?.some(({ id }) => id === effort)) {
    return unavailable(on, `No fast mode at ${effort} effort`);
  }
  return {
    available: true,
    on,
    target: effort ? { ...ref, variant: effort } : ref,
    title: on ? 'Fast mode on — click for the standard model' : 'Fast mode off — click for the faster model',
  };
}

export interface PlanToggle {
  available: boolean;
  on: boolean;
  loading?: true;
  /** The agent that plans. */
  agent?: string;
  title: string;
}

/** Plan mode needs an agent of its own on the box. */
export function resolvePlanToggle(agents: readonly AgentInfo[] | null | undefined, on: boolean): PlanToggle {
  if (!agents) return { available: false, on, loading: true, title: 'Loading agents…' };
  const agent = ['brelo-plan', 'plan'].find(wanted =>
    agents.some(({ name, mode }) => name === wanted && mode !== 'subagent'),
  );
  if (!agent) {
    const title = on ? 'Plan mode on (plan agent unavailable)' : 'This server has no plan agent';
    return { available: false, on, title };
  }
  const title = on
    ? 'Plan mode on — edits blocked. Click to build.'
    : 'Plan mode off — click to plan without editing';
  return { available: true, on, agent, title };
}

/** The model menu's rows, by provider. */
export type ModelGroups = readonly (readonly [provider: string, models: readonly ProviderModel[]])[];

/** Who carries out a plan: the user's pick if it can still be had, else the session's own model. */
export function resolveDelegateModel(
  selections: {
    picked?: ModelSelection | null;
    remembered?: ModelSelection | null;
    session?: ModelSelection | null;
  },
  groups: ModelGroups | null | undefined,
): { model: ModelSelection | null; overridden: boolean } {
  const usable = groups && new Set(groups.flatMap(([, models]) => models.map(modelKey)));
  const chosen = [selections.picked, selections.remembered].find(
    selection => selection && (!usable || usable.has(selectionKey(selection))),
  );
  const model = chosen ?? selections.session;
  return { model: model ? { ...model } : null, overridden: Boolean(chosen) };
}
