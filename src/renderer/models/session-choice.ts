/** Which model a chat session uses: the box keeps a named one, this device whether the router picks. */
import { useEffect, useMemo, useSyncExternalStore } from 'react';
import type { InstalledApi } from '../../shared/api.ts';
import type { ModelSelection } from '../../shared/chat.ts';
import { installedApi } from '../foundation/api.ts';
import { readText, writeText } from '../foundation/page-storage.ts';
import { keepSame } from '../rules/keep-same.ts';
import type { SessionModelChoice } from '../rules/models.ts';
import { sharedRead } from '../rules/shared-read.ts';
import { isNonEmptyText, recordOf } from '../rules/values.ts';

type Selections = Readonly<Record<string, ModelSelection>>;

/** What the box keeps, by session. */
let selections: Selections = {};
const listeners = new Set<() => void>();
/** Another box brings another API object, and the old one's frames end. */
let heard: InstalledApi | undefined;

/** What a record names, or null when it names no whole model. */
export function sessionSelectionFromRecord(record: unknown): ModelSelection | null {
  const { providerID, modelID, variant } = recordOf(record);
  if (!isNonEmptyText(providerID) || !isNonEmptyText(modelID)) return null;
  return { providerID, modelID, ...(isNonEmptyText(variant) && { variant }) };
}

function readSelections(sessions: unknown): Selections {
  const named = Object.entries(recordOf(sessions)).flatMap(([sessionId, record]) => {
    const selection = sessionSelectionFromRecord(record);
    return selection ? [[sessionId, selection] as const] : [];
  });
  return Object.fromEntries(named);
}

const boxPrefs = sharedRead(async () => {
  const api = installedApi();
  if (!api.modelPrefsGet) return;
  if (heard !== api) {
    heard = api;
    api.onModelPrefsUpdated?.(boxPrefs.refresh);
  }
  // What was known stays when the box can't tell.
  const reply = await api.modelPrefsGet().catch(() => null);
  if (!reply) return;
  selections = keepSame(selections, readSelections(reply.sessions));
  for (const listener of listeners) listener();
});

function subscribe(listener: () => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

export const sessionBoxSelection = (sessionId: string): ModelSelection | null =>
  selections[sessionId] ?? null;

export const sessionAutoKey = (sessionId: string): string => `brelo:model-auto:${sessionId}`;

export const readSessionAuto = (sessionId: string): boolean => readText(sessionAutoKey(sessionId)) === '1';

export const writeSessionAuto = (sessionId: string, on: boolean): void =>
  writeText(sessionAutoKey(sessionId), on ? '1' : null);

/** What the box takes of it shows once the box announces the change. */
export function setSessionChoice(sessionId: string, choice: SessionModelChoice): void {
  writeSessionAuto(sessionId, choice.kind === 'auto');
  const selection = choice.kind === 'model' ? choice.model : null;
  installedApi()
    .modelPrefsSet?.({ sessionId, selection })
    ?.catch(() => {});
}

/**
 * The same object for as long as flag and model stay the same, so that it may trigger what follows from it. A change
 * of the flag alone shows when the caller draws again.
 */
export function useSessionModelChoice(sessionId: string): SessionModelChoice {
  useEffect(() => void boxPrefs.ensure(), []);
  const model = useSyncExternalStore(subscribe, () => sessionBoxSelection(sessionId));
  const isAuto = readSessionAuto(sessionId);
  return useMemo(() => {
    if (isAuto) return { kind: 'auto' };
    return model ? { kind: 'model', model } : { kind: 'server-default' };
  }, [isAuto, model]);
}
