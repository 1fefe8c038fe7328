/** The chat engine's models and its default one: read once for the whole page, and again when they may have changed. */

import { useEffect } from 'react';
import { create } from 'zustand';
import type { ProviderModel } from '../../shared/chat.ts';
import type { ModelRef } from '../../shared/config.ts';
import { sharedRead } from '../rules/shared-read.ts';
import { isNonEmptyText } from '../rules/values.ts';
import { installedApi } from './api.ts';
import { ofBox } from './box-left.ts';

interface ModelCatalogSnapshot {
  /** Null until a first read has succeeded. */
  models: ProviderModel[] | null;
  defaultModel: ModelRef | null;
}

/** Whoever starts to read the list when it is older than this has it read again. */
const STALE_MS = 5 * 60_000;

const useCatalog = ofBox(create<ModelCatalogSnapshot>(() => ({ models: null, defaultModel: null })));
let fetchedAt = 0;

export const isModel = (model: ProviderModel | null): boolean =>
  [model?.providerID, model?.id, model?.name].every(text => typeof text === 'string');
const isModelRef = (model: ModelRef | null): boolean =>
  [model?.providerID, model?.modelID].every(isNonEmptyText);

const catalog = sharedRead(async () => {
  const { opencodeModels, opencodeDefaultModel } = installedApi();
  if (!opencodeModels || !opencodeDefaultModel) return;
  const [models, defaultModel] = await Promise.allSettled([opencodeModels(), opencodeDefaultModel()]);
  if (models.status === 'rejected' && defaultModel.status === 'rejected') return;
  fetchedAt = Date.now();
  useCatalog.setState({
    ...(models.status === 'fulfilled' &&
      Array.isArray(models.value) && { models: models.value.filter(isModel) }),
    ...(defaultModel.status === 'fulfilled' && {
      defaultModel: isModelRef(defaultModel.value) ? defaultModel.value : null,
    }),
  });
});

/** To be called when the box's models may have changed. */
export function refreshModelCatalog(): void {
  fetchedAt = 0;
  void catalog.refresh();
}

export const modelCatalog = useCatalog.getState;

export function useModelCatalog(): ModelCatalogSnapshot {
  useEffect(() => {
    if (modelCatalog().models === null || Date.now() - fetchedAt > STALE_MS) void catalog.ensure();
  }, []);
  return useCatalog();
}
