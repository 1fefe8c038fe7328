/** The chat engine's agents: one list for the whole page, read again when it may have changed. */

import { useEffect } from 'react';
import { create } from 'zustand';
import type { AgentInfo } from '../../shared/chat.ts';
import { installedApi } from '../foundation/api.ts';
import { ofBox } from '../foundation/box-left.ts';
import { onLineBack, useSubscriptions } from '../foundation/subscriptions.ts';
import { sharedRead } from '../rules/shared-read.ts';

export interface AgentCatalogSnapshot {
  /** Null until a first read has succeeded. */
  agents: AgentInfo[] | null;
}

const STALE_MS = 10_000;

const useCatalog = ofBox(create<AgentCatalogSnapshot>(() => ({ agents: null })));
let readAt = 0;

/** Reads the list now, however fresh it is. */
export const { ensure: refreshAgentCatalog } = sharedRead(async () => {
  const agents = await installedApi()
    .opencodeAgents?.()
    .catch(() => null);
  if (!Array.isArray(agents)) return;
  readAt = Date.now();
  useCatalog.setState({ agents: agents.filter(agent => typeof agent?.name === 'string') });
});

export const agentCatalogStore = { subscribe: useCatalog.subscribe };
export const agentCatalog = useCatalog.getState;

export function useAgentCatalog(): AgentCatalogSnapshot {
  useEffect(() => {
    if (agentCatalog().agents === null || Date.now() - readAt > STALE_MS) void refreshAgentCatalog();
  }, []);
  useSubscriptions(api => [onLineBack(api, () => void refreshAgentCatalog())]);
  return useCatalog();
}
