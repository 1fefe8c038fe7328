/** The chat engine's agents: one list for the whole page, read again when it may have changed. */
import { useEffect, useSyncExternalStore } from 'react';
import type { AgentInfo } from '../../shared/chat.ts';
import { installedApi } from '../foundation/api.ts';
import { sharedRead } from '../rules/shared-read.ts';

export interface AgentCatalogSnapshot {
  /** Null until a first read has succeeded. */
  agents: AgentInfo[] | null;
}

const STALE_MS = 10_000;

let cache: AgentCatalogSnapshot = { agents: null };
let readAt = 0;
const listeners = new Set<() => void>();

/** Reads the list now, however fresh it is. */
export const { ensure: refreshAgentCatalog } = sharedRead(async () => {
  const agents = await installedApi()
    .opencodeAgents?.()
    .catch(() => null);
  if (!agents) return;
  readAt = Date.now();
  cache = { agents };
  for (const listener of listeners) listener();
});

export const agentCatalog = (): AgentCatalogSnapshot => cache;

function subscribe(listener: () => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

export function useAgentCatalog(): AgentCatalogSnapshot {
  useEffect(() => {
    if (cache.agents === null || Date.now() - readAt > STALE_MS) void refreshAgentCatalog();
  }, []);
  return useSyncExternalStore(subscribe, agentCatalog);
}
