/** The chat engine's models and its default one: read once for the whole page, and again when they may have changed. */
import { useEffect, useSyncExternalStore } from 'react';
import type { ProviderModel } from '../../shared/chat.ts';
import type { ModelRef } from '../../shared/config.ts';
import { sharedRead } from '../rules/shared-read.ts';
import { installedApi } from './api.ts';

export interface ModelCatalogSnapshot {
  /** Null until a first read has succeeded. */
  models: ProviderModel[] | null;
  defaultModel: ModelRef | null;
}

/** Whoever starts to read the list when it is older than this has it read again. */
const STALE_MS = 5 * 60_000;

let cache: ModelCatalogSnapshot = { models: null, defaultModel: null };
let fetchedAt = 0;
const listeners = new Set<() => void>();

const catalog = sharedRead(async () => {
  const { opencodeModels, opencodeDefaultModel } = installedApi();
  if (!opencodeModels || !opencodeDefaultModel) return;
  const [models, defaultModel] = await Promise.allSettled([opencodeModels(), opencodeDefaultModel()]);
  if (models.status === 'rejected' && defaultModel.status === 'rejected') return;
  fetchedAt = Date.now();
  cache = {
    models: models.status === 'fulfilled' ? models.value : cache.models,
    defaultModel: defaultModel.status === 'fulfilled' ? defaultModel.value : cache.defaultModel,
  };
  for (const listener of listeners) listener();
});

/** To be called when the box's models may have changed. */
export function refreshModelCatalog(): void {
  fetchedAt = 0;
  void catalog.refresh();
}

export const modelCatalog = (): ModelCatalogSnapshot => cache;

function subscribe(listener: () => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

export function useModelCatalog(): ModelCatalogSnapshot {
  useEffect(() => {
    if (cache.models === null || Date.now() - fetchedAt > STALE_MS) void catalog.ensure();
  }, []);
  return useSyncExternalStore(subscribe, modelCatalog);
}
