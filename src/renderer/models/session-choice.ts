/**
 * Which model a chat session uses: the box keeps a named one, this device whether the router picks. A new session's
 * first one comes from `newDraft` (`foundation/store/navigation.ts`).
 */

import { useEffect, useMemo } from 'react';
import { create } from 'zustand';
import type { ModelSelection } from '../../shared/chat.ts';
import { installedApi } from '../foundation/api.ts';
import { ofBox } from '../foundation/box-left.ts';
import { carryOut } from '../foundation/carry-out.ts';
import { readText, writeText } from '../foundation/page-storage.ts';
import { useStore } from '../foundation/store/store.ts';
import { isEqual, keepSame } from '../rules/keep-same.ts';
import { modelRefIn, type SessionModelChoice } from '../rules/models.ts';
import { sharedRead } from '../rules/shared-read.ts';
import { isNonEmptyText, recordOf } from '../rules/values.ts';

type Selections = Readonly<Record<string, ModelSelection>>;

/** What the box keeps, by session. */
const useSelections = ofBox(create<Selections>(() => ({})));

/** What a record names, or null when it names no whole model. */
export function sessionSelectionFromRecord(record: unknown): ModelSelection | null {
  const model = modelRefIn(record);
  const { variant } = recordOf(record);
  return model && { ...model, ...(isNonEmptyText(variant) && { variant }) };
}

function readSelections(sessions: unknown): Selections {
  const named = Object.entries(recordOf(sessions)).flatMap(([sessionId, record]) => {
    const selection = sessionSelectionFromRecord(record);
    return selection ? [[sessionId, selection] as const] : [];
  });
  return Object.fromEntries(named);
}

/** What was known stays when the box can't tell: null. */
async function readPrefs(): Promise<Selections | null> {
  const reply = await installedApi()
    .modelPrefsGet?.()
    .catch(() => null);
  if (!reply) return null;
  useSelections.setState(held => keepSame(held, readSelections(reply.sessions)), true);
  return useSelections.getState();
}

const boxPrefs = sharedRead(async () => void (await readPrefs()));

/** To be called when the box may keep others. */
export const refreshSessionChoices = boxPrefs.refresh;

export const sessionBoxSelection = (sessionId: string): ModelSelection | null =>
  useSelections.getState()[sessionId] ?? null;

const sessionAutoKey = (sessionId: string): string => `brelo:model-auto:${sessionId}`;

export const readSessionAuto = (sessionId: string): boolean => readText(sessionAutoKey(sessionId)) === '1';

export const writeSessionAuto = (sessionId: string, on: boolean): void =>
  writeText(sessionAutoKey(sessionId), on ? '1' : null);

/** What the box keeps of it. */
export const selectionIn = (choice: SessionModelChoice): ModelSelection | null =>
  choice.kind === 'model' ? choice.model : null;

async function sendChoice(sessionId: string, choice: SessionModelChoice): Promise<void> {
  writeSessionAuto(sessionId, choice.kind === 'auto');
  await installedApi().modelPrefsSet?.({ sessionId, selection: selectionIn(choice) });
}

/** What the box takes of it shows once the box announces the change. */
export const setSessionChoice = (sessionId: string, choice: SessionModelChoice): void =>
  void sendChoice(sessionId, choice).catch(() => {});

/** For what the user picks: false when the box hasn't taken it, and a toast says so. The box's choices are read anew. */
export async function keepSessionChoice(sessionId: string, choice: SessionModelChoice): Promise<boolean> {
  const ending = await carryOut(() => sendChoice(sessionId, choice), {
    whatFailed: "Couldn't change the model",
    reload: readPrefs,
    isDone: selections => isEqual(selections[sessionId] ?? null, selectionIn(choice)),
  });
  if (!ending.done && ending.message)
    useStore.getState().pushAppToast({ tone: 'error', message: ending.message });
  return ending.done;
}

const choiceFrom = (isAuto: boolean, model: ModelSelection | null | undefined): SessionModelChoice => {
  if (isAuto) return { kind: 'auto' };
  return model ? { kind: 'model', model } : { kind: 'server-default' };
};

export const readSessionChoice = (sessionId: string): SessionModelChoice =>
  choiceFrom(readSessionAuto(sessionId), sessionBoxSelection(sessionId));

/**
 * The same object for as long as flag and model stay the same, so that it may trigger what follows from it. A change
 * of the flag alone shows when the caller draws again.
 */
export function useSessionModelChoice(sessionId: string): SessionModelChoice {
  useEffect(() => void boxPrefs.ensure(), []);
  const model = useSelections(selections => selections[sessionId]);
  const isAuto = readSessionAuto(sessionId);
  return useMemo(() => choiceFrom(isAuto, model), [isAuto, model]);
}
