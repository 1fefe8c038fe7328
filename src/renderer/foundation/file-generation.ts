/**
 * A session's file generation moves on whenever files on the box may have changed. Whoever shows files or
 * links to them reads them again then, and drops answers that an older generation asked for.
 */
import { useSyncExternalStore } from 'react';
import { createChange } from './change.ts';

/** Leaves room for the sessions' own counts beneath the count of all. */
const ALL_STEP = 1_000_000;

export const FILE_CHANGING_TOOLS: ReadonlySet<unknown> = new Set([
  'edit',
  'write',
  'multiedit',
  'patch',
  'apply_patch',
  'bash',
  'shell',
]);

let ofAll = 0;
const bySession = new Map<string, number>();
const { subscribe, notify } = createChange();

export const getFileGeneration = (sessionId: string): number =>
  ofAll * ALL_STEP + (bySession.get(sessionId) ?? 0);

export function bumpFileGeneration(sessionId: string): void {
  bySession.set(sessionId, (bySession.get(sessionId) ?? 0) + 1);
  notify();
}

export function bumpAllFileGenerations(): void {
  ofAll += 1;
  notify();
}

export const useFileGeneration = (sessionId: string): number =>
  useSyncExternalStore(subscribe, () => getFileGeneration(sessionId));
