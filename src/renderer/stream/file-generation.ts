/**
 * A session's file generation moves on whenever files on the box may have changed. Whoever shows files or
 * links to them reads them again then, and drops answers that an older generation asked for.
 */
import { create } from 'zustand';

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

const useCounts = create(() => ({ ofAll: 0, bySession: new Map<string, number>() }));

export const getFileGeneration = (sessionId: string, { ofAll, bySession } = useCounts.getState()): number =>
  ofAll * ALL_STEP + (bySession.get(sessionId) ?? 0);

export const bumpFileGeneration = (sessionId: string): void =>
  useCounts.setState(({ bySession }) => ({
    bySession: new Map(bySession).set(sessionId, (bySession.get(sessionId) ?? 0) + 1),
  }));

export const bumpAllFileGenerations = (): void => useCounts.setState(({ ofAll }) => ({ ofAll: ofAll + 1 }));

export const useFileGeneration = (sessionId: string): number =>
  useCounts(counts => getFileGeneration(sessionId, counts));
