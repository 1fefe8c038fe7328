/** Small things that this device remembers and the box doesn't keep. Storage that fails gives the default. */
import type { ModelRef } from '../../shared/config.ts';
import { modelRefIn } from '../rules/models.ts';
import { type Place, samePlace } from '../rules/place.ts';
import { isObj } from '../rules/values.ts';
import { readJson, readText, storedKeys, writeJson, writeText } from './page-storage.ts';

const HISTORY_MAX = 200;
/** In letters, for a window's whole history: all windows share a storage of some five million. */
const HISTORY_LENGTH = 100_000;
/** A longer prompt, such as a pasted log, would push out too many others. The transcript still has it. */
const PROMPT_LENGTH = 20_000;

export const activeSessionKey = 'brelo:lastActiveSession';
const planKey = (sessionId: string): string => `brelo:chat:${sessionId}:plan`;
export const delegateModelKey = (projectKey: string): string => `brelo:delegate:${projectKey}:model`;
export const modeKey = (sessionId: string): string => `brelo:session:${sessionId}:mode`;
export const historyKey = ({ project, window }: Place): string => `brelo:window:${project}:${window}:history`;

export function readSavedActiveSession(): Place | null {
  const saved = readJson(activeSessionKey);
  if (!isObj(saved)) return null;
  const { project, window } = saved;
  const isSound = typeof project === 'string' && Number.isInteger(window) && (window as number) >= 0;
  return isSound ? { project, window: window as number } : null;
}

export const writeSavedActiveSession = (session: Place | null): void =>
  session ? writeJson(activeSessionKey, session) : writeText(activeSessionKey, null);

export const readPlanSaved = (sessionId: string): boolean => readText(planKey(sessionId)) === '1';

export const writePlanSaved = (sessionId: string, on: boolean): void =>
  writeText(planKey(sessionId), on ? '1' : null);

export const readSavedDelegateModel = (projectKey: string): ModelRef | null =>
  modelRefIn(readJson(delegateModelKey(projectKey)));

export const writeSavedDelegateModel = (projectKey: string, model: ModelRef | null): void =>
  model ? writeJson(delegateModelKey(projectKey), model) : writeText(delegateModelKey(projectKey), null);

/** How a session is shown: as a chat, as its terminal, or through one of the box's launchers. */
export type SessionMode = 'chat' | 'terminal' | `tui:${string}`;

export function readSavedMode(sessionId: string, launchers: { id: string }[] = []): SessionMode {
  const saved = readText(modeKey(sessionId));
  if (saved === 'terminal') return saved;
  const launcher = launchers.find(({ id }) => saved === `tui:${id}`);
  return launcher ? `tui:${launcher.id}` : 'chat';
}

export const writeSavedMode = (sessionId: string, mode: SessionMode): void =>
  writeText(modeKey(sessionId), mode);

/** A chat that takes over a window is shown as the one before it was. */
export function moveSavedMode(from: string, to: string): void {
  writeText(modeKey(to), readText(modeKey(from)));
  writeText(modeKey(from), null);
}

export function readPromptHistory(place: Place): string[] {
  const saved = readJson(historyKey(place));
  return Array.isArray(saved) ? saved.filter(item => typeof item === 'string') : [];
}

/** The newest that fit. */
function withinBounds(prompts: string[]): string[] {
  const newest = prompts.filter(({ length }) => length <= PROMPT_LENGTH).slice(-HISTORY_MAX);
  let length = newest.join('').length;
  while (length > HISTORY_LENGTH) length -= newest.shift()!.length;
  return newest;
}

export function appendPromptHistory(place: Place, text: string): void {
  const prompt = text.trim();
  if (!prompt) return;
  const held = readPromptHistory(place);
  if (held.at(-1) === prompt) return;
  writeJson(historyKey(place), withinBounds([...held, prompt]));
}

/** A history goes where its window has gone. Returns those that have nowhere to go, with their windows' changes. */
export function moveHistories<Change extends { from: Place; to: Place | null }>(
  changes: Change[],
): (readonly [Change, string])[] {
  const moves = changes
    .filter(({ from, to }) => !samePlace(from, to))
    .map(change => ({ change, text: readText(historyKey(change.from)) }));
  // All are taken up before any is put down: two windows may have changed places.
  for (const { change } of moves) writeText(historyKey(change.from), null);
  for (const { change, text } of moves) if (change.to) writeText(historyKey(change.to), text);
  return moves.flatMap(({ change, text }) => (change.to || text === null ? [] : [[change, text] as const]));
}

export const restoreHistory = (place: Place, text: string): void => writeText(historyKey(place), text);

/** The keys that name something of a box: its projects, its sessions, and what was typed to them, sent or not. */
const OF_BOX =
  /^brelo:((window|handoff|chat|session|delegate|model-auto|unsent):|explorer:(?!mdView$)|(lastActiveSession|collapsed-projects|terminals)$)/;

export function forgetBoxKeys(): void {
  for (const key of storedKeys()) if (OF_BOX.test(key)) writeText(key, null);
}

/** The stored prompts, then the transcript's, without blanks and without one that follows itself. */
export function mergePromptHistory(stored: string[], transcript: string[]): string[] {
  const merged: string[] = [];
  for (const item of [...stored, ...transcript]) {
    if (item && item !== merged.at(-1)) merged.push(item);
  }
  return merged;
}
