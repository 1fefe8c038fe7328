/** Which model a session's next prompt goes to: the one that the user has chosen, or where Auto has gone. */
import { useEffect, useMemo } from 'react';
import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';
import type { ModelSelection, ProviderModel } from '../../shared/chat.ts';
import type { ModelRef } from '../../shared/config.ts';
import { modelCatalog, useModelCatalog } from '../foundation/model-catalog.ts';
import type { RoutedNotice } from '../models/model-picker.tsx';
import {
  keepSessionChoice,
  readSessionChoice,
  selectionIn,
  useSessionModelChoice,
  writeSessionAuto,
} from '../models/session-choice.ts';
import { isEqual } from '../rules/keep-same.ts';
import {
  modelFromChoice,
  resolveActiveModel,
  type SessionModelChoice,
  shouldClearMissingModel,
} from '../rules/models.ts';

export interface ModelFields {
  choice: SessionModelChoice;
  /** What the next prompt is sent with. Null names no model. */
  modelOverride: ModelSelection | null;
  routed: RoutedNotice | null;
  /** Where Auto went last, and why. */
  routedModel: ModelSelection | null;
  routedReason: string | null;
}

const refOf = ({ providerID, modelID }: ModelRef): ModelRef => ({ providerID, modelID });

export class ModelChoice {
  readonly store;
  /** Auto was picked again after it had gone to a model, so the next prompt asks anew. The sender clears this. */
  pendingAutoUser = false;
  /** A choice made here. Until the box has taken it, it stands over the older ones that the box reports. */
  untold: SessionModelChoice | null = null;

  constructor(
    private readonly sessionId: string,
    /** The session's choice as box and device last told it. */
    private told: SessionModelChoice,
    /** For sessions without a choice of their own. */
    private boxDefault: ModelSelection | null,
  ) {
    this.store = createStore<ModelFields>(() => ({
      choice: told,
      modelOverride: modelFromChoice(told, boxDefault),
      routed: null,
      routedModel: null,
      routedReason: null,
    }));
  }

  get fields(): ModelFields {
    return this.store.getState();
  }

  get activeModel(): ProviderModel | null {
    const { models, defaultModel } = modelCatalog();
    return resolveActiveModel(models, this.fields.modelOverride, defaultModel);
  }

  get currentModelName(): string {
    return this.activeModel?.name ?? 'this model';
  }

  /** Null stands for the server's default. */
  selectModel = (model: ModelSelection | null): void =>
    this.choose(model ? { kind: 'model', model } : { kind: 'server-default' });

  selectAuto = (): void => {
    if (this.fields.routedModel) this.pendingAutoUser = true;
    this.choose({ kind: 'auto' });
  };

  /** Another effort, or the faster twin. Auto stays with its own model. */
  selectEffort = ({ variant, ...model }: ModelSelection): void => {
    const { choice, modelOverride } = this.fields;
    const effort = variant ? { variant } : {};
    if (choice.kind !== 'auto') this.selectModel({ ...refOf(model), ...effort });
    else if (modelOverride) this.setModelOverride({ ...refOf(modelOverride), ...effort });
  };

  /** For this composer alone; the session's choice stays. */
  setModelOverride(modelOverride: ModelSelection | null): void {
    this.store.setState({ modelOverride });
  }

  /** Auto goes to another model. Returns the model to send with. */
  applyRouted(model: ModelSelection, reason: string): ModelSelection {
    const { routedModel, modelOverride } = this.fields;
    const variant = modelOverride?.variant;
    const next = variant ? { ...model, variant } : model;
    this.store.setState({
      routed: { reason, incumbent: routedModel && refOf(routedModel) },
      routedModel: model,
      routedReason: reason,
      modelOverride: next,
    });
    return next;
  }

  /** Auto stays with its last model, even if another was chosen in between. Returns the model to send with. */
  keepRouted(): ModelSelection | null {
    const { modelOverride, routedModel } = this.fields;
    if (!modelOverride && routedModel) this.setModelOverride(routedModel);
    return modelOverride ?? routedModel;
  }

  undoRouted = (): void => {
    const incumbent = this.fields.routed?.incumbent;
    if (incumbent) this.selectModel(incumbent);
  };

  follow(told: SessionModelChoice, boxDefault: ModelSelection | null): void {
    const isNewDefault = !isEqual(this.boxDefault, boxDefault);
    this.told = told;
    this.boxDefault = boxDefault;
    if (this.untold && !isEqual(this.untold, told)) return;
    this.untold = null;
    const isNew = !isEqual(this.fields.choice, told) || (isNewDefault && told.kind === 'server-default');
    if (isNew) this.store.setState({ choice: told, modelOverride: modelFromChoice(told, boxDefault) });
  }

  /** While the list lacks the chosen model, prompts name a default that it has, or none. The choice waits. */
  heed(models: readonly ProviderModel[] | null): void {
    const { choice, modelOverride } = this.fields;
    if (choice.kind !== 'model') return;
    const wanted = [choice.model, this.boxDefault, modelCatalog().defaultModel];
    const next = wanted.find(model => model && !shouldClearMissingModel(models, model)) ?? null;
    if (next !== modelOverride) this.setModelOverride(next);
  }

  private choose(choice: SessionModelChoice): void {
    const before = this.told;
    this.untold = isEqual(before, choice) ? null : choice;
    this.store.setState({ choice, modelOverride: modelFromChoice(choice, this.boxDefault), routed: null });
    void keepSessionChoice(this.sessionId, choice).then(isKept => this.settle(choice, before, isKept));
  }

  private settle(choice: SessionModelChoice, before: SessionModelChoice, isKept: boolean): void {
    if (this.untold !== choice) return;
    if (!isKept) writeSessionAuto(this.sessionId, before.kind === 'auto');
    const told = readSessionChoice(this.sessionId);
    // An older box keeps none, and the choice is this composer's alone.
    if (isKept && !isEqual(told, choice) && isEqual(selectionIn(told), selectionIn(before))) return;
    this.untold = null;
    this.follow(told, this.boxDefault);
    this.heed(modelCatalog().models);
  }
}

export function useModelChoice(sessionId: string, boxDefault: ModelSelection | null): ModelChoice {
  const told = useSessionModelChoice(sessionId);
  // biome-ignore lint/correctness/useExhaustiveDependencies: it follows the rest by itself.
  const choice = useMemo(() => new ModelChoice(sessionId, told, boxDefault), [sessionId]);
  useEffect(() => choice.follow(told, boxDefault), [choice, told, boxDefault]);

  const { models } = useModelCatalog();
  // biome-ignore lint/correctness/useExhaustiveDependencies: what is told anew may be missing as well.
  useEffect(() => choice.heed(models), [choice, models, told]);
  return choice;
}

/** The entry of the model list that the next prompt goes to, as far as that is known. */
export function useActiveModel({ store }: ModelChoice): ProviderModel | null {
  const { models, defaultModel } = useModelCatalog();
  const modelOverride = useStore(store, fields => fields.modelOverride);
  return resolveActiveModel(models, modelOverride, defaultModel);
}
