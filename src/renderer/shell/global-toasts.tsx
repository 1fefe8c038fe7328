/** Which toasts there are: a file that the agent hands over, a reference text, the screens' reports. */
import { useState } from 'react';
import { ToastCorner } from '../foundation/kit/toasts.tsx';
import type { AppToast } from '../foundation/store/state.ts';
import { useStore } from '../foundation/store/store.ts';
import { AgentFileText, useAgentFileActions } from './agent-file-toast.tsx';

const AGENT_FILE = 'agent-file';
const SYSTEM_NOTICE = 'system-notice';

/** The newest on top: what is new comes first, in its own order, and the rest keeps its place. */
function displayOrder(shown: string[], live: string[]): string[] {
  const added = live.filter(id => !shown.includes(id));
  const kept = shown.filter(id => live.includes(id));
  return added.length || kept.length < shown.length ? [...added, ...kept] : shown;
}

export function GlobalToasts() {
  const file = useStore(state => state.agentFileToast);
  const notice = useStore(state => state.systemNotice);
  const appToasts = useStore(state => state.appToasts);
  const fileActions = useAgentFileActions(file);

  const live = new Map<string, AppToast>();
  if (file)
    live.set(AGENT_FILE, { id: AGENT_FILE, message: <AgentFileText file={file} />, actions: fileActions });
  if (notice != null) live.set(SYSTEM_NOTICE, { id: SYSTEM_NOTICE, message: notice, ttl: null });
  for (const toast of appToasts) live.set(toast.id, toast);

  const [shown, setShown] = useState<string[]>([]);
  const order = displayOrder(shown, [...live.keys()]);
  if (order !== shown) setShown(order);

  const dismiss = (id: string) => {
    const store = useStore.getState();
    if (id === AGENT_FILE) store.setAgentFileToast(null);
    else if (id === SYSTEM_NOTICE) store.setSystemNotice(null);
    else store.dismissAppToast(id);
  };

  return <ToastCorner toasts={order.map(id => live.get(id)!)} onDismiss={dismiss} />;
}
