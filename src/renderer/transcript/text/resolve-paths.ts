/** Asks the box which of the many paths in a transcript are there: in few calls, and again when files have changed. */

import { createContext, useEffect } from 'react';
import { create } from 'zustand';
import type { ResolvedPath } from '../../../shared/box-calls.ts';
import { installedApi } from '../../foundation/api.ts';
import { ofBox } from '../../foundation/box-left.ts';
import type { ExplorerOpenRequest } from '../../foundation/page-events.ts';
import { isNonEmptyText, listOf } from '../../rules/values.ts';
import { getFileGeneration, useFileGeneration } from '../../stream/file-generation.ts';

const FS_RESOLVE_MAX = 200;
const RESOLVE_DEBOUNCE_MS = 150;
const RESOLVE_MAX_IN_FLIGHT = 2;
const CACHE_MAX = 5000;

/** The chat whose explorer opens a file, and the folder that its paths start from. */
export type ExplorerOwner = ExplorerOpenRequest['owner'];

/** Without an owner no path becomes a link. */
export const ExplorerOwnerContext = createContext<ExplorerOwner | null>(null);

export interface FoundPath {
  abs: string;
  kind: 'file' | 'dir';
}

/** Oldest first. `found` is null for what isn't there, and the same object for as long as the box says the same. */
const answers = ofBox(new Map<string, { found: FoundPath | null; generation: number }>());
/** Changes when answers have come, so that the views that use it are drawn again. */
const useAnswers = create(() => ({}));

const keyOf = ({ sessionId, cwd }: ExplorerOwner, path: string): string => `${sessionId}\0${cwd}\0${path}`;

function remember(key: string, { ok, abs, kind }: ResolvedPath, generation: number): void {
  const held = answers.get(key)?.found;
  const found: FoundPath | null =
    ok && isNonEmptyText(abs) ? { abs, kind: kind === 'dir' ? kind : 'file' } : null;
  const isSame = held && held.abs === found?.abs && held.kind === found.kind;
  answers.delete(key);
  answers.set(key, { found: isSame ? held : found, generation });
  if (answers.size > CACHE_MAX) answers.delete(answers.keys().next().value!);
}

interface Wish {
  key: string;
  cwd: string;
  path: string;
}

class SessionQueue {
  private readonly wanted = new Map<string, Wish>();
  /** By key, the generation that it was asked in. */
  private readonly inFlight = new Map<string, number>();
  private running = 0;
  private timer: ReturnType<typeof setTimeout> | undefined;

  constructor(private readonly sessionId: string) {}

  want(wish: Wish, generation: number): void {
    const { key } = wish;
    const isAsked = answers.get(key)?.generation === generation || this.inFlight.get(key) === generation;
    if (isAsked || this.wanted.has(key)) return;
    this.wanted.set(key, wish);
    clearTimeout(this.timer);
    this.timer = setTimeout(() => {
      this.timer = undefined;
      this.pump();
    }, RESOLVE_DEBOUNCE_MS);
  }

  private pump(): void {
    while (this.running < RESOLVE_MAX_IN_FLIGHT && this.wanted.size > 0) {
      const wishes = [...this.wanted.values()];
      const base = wishes[0]!.cwd;
      const batch = wishes.filter(({ cwd }) => cwd === base).slice(0, FS_RESOLVE_MAX);
      for (const { key } of batch) this.wanted.delete(key);
      void this.send(base, batch);
    }
  }

  private async send(base: string, batch: Wish[]): Promise<void> {
    const generation = getFileGeneration(this.sessionId);
    for (const { key } of batch) this.inFlight.set(key, generation);
    this.running += 1;
    const rows = await askBox(base, batch);
    this.running -= 1;
    const isCurrent = generation === getFileGeneration(this.sessionId);
    for (const { key, path } of batch) {
      if (this.inFlight.get(key) === generation) this.inFlight.delete(key);
      const row = rows.get(path);
      if (row && isCurrent) remember(key, row, generation);
    }
    useAnswers.setState({});
    if (this.timer === undefined) this.pump();
  }
}

/** The answers by the path that was asked; none when the call failed. */
async function askBox(base: string, batch: Wish[]): Promise<Map<string, ResolvedPath>> {
  try {
    const reply = await installedApi().fsResolvePaths?.({ base, paths: batch.map(({ path }) => path) });
    return new Map(listOf(reply?.results).map(row => [row?.input, row]));
  } catch (error) {
    console.warn('[path-links] fs:resolve-paths failed', error);
    return new Map();
  }
}

const queues = ofBox(new Map<string, SessionQueue>());

function queueOf(sessionId: string): SessionQueue {
  if (!queues.has(sessionId)) queues.set(sessionId, new SessionQueue(sessionId));
  return queues.get(sessionId)!;
}

/** What the box last said of the path; an old answer stays until the new one is there. */
export function usePathResolution(owner: ExplorerOwner | null, path: string | null): FoundPath | null {
  const generation = useFileGeneration(owner && path ? owner.sessionId : '');
  useEffect(() => {
    if (owner && path)
      queueOf(owner.sessionId).want({ key: keyOf(owner, path), cwd: owner.cwd, path }, generation);
  }, [owner, path, generation]);
  return useAnswers(() => (owner && path ? answers.get(keyOf(owner, path))?.found : null) ?? null);
}
