/** A file that is being shown, and follows what the agent does to it. */
import { useEffect, useState } from 'react';
import type { Stop } from '../../../shared/bridge.ts';
import { boxApi } from '../../foundation/api.ts';
import { laterInSight } from '../../foundation/in-sight.ts';
import { dirname } from '../../rules/paths.ts';
import { numOrNull } from '../../rules/values.ts';
import { loadPeekedFile, type PeekFailureReason, type PeekResult } from '../../transcript/media/peek.ts';

const UPDATED_PILL_MS = 3000;

export interface ShownFile {
  /** None while it loads. */
  outcome: PeekResult | null;
  mtimeMs: number | null;
  /** How often it changed while it was shown. */
  changes: number;
}

/** These tell nothing about the file, so what is shown stays, and the box is asked again. */
const PASSING: ReadonlySet<PeekFailureReason> = new Set(['network', 'unavailable', 'changed']);
const ASK_AGAIN_MS = 2000;

const isPassing = (outcome: PeekResult): boolean =>
  outcome.status === 'failed' && PASSING.has(outcome.reason);

function sameContent(a: PeekResult, b: PeekResult): boolean {
  if (a.status === 'text' && b.status === 'text') return a.text === b.text;
  return a.status === b.status && ('size' in a && a.size) === ('size' in b && b.size);
}

export function afterLoad(shown: ShownFile, outcome: PeekResult, mtimeMs: number | null): ShownFile {
  const before = shown.outcome;
  if (!before || before.status === 'failed') return { ...shown, outcome, mtimeMs };
  if (isPassing(outcome)) return shown;
  // A picture's bytes aren't here to compare, and a changed one may have the same size.
  const isRedrawn = outcome.status === 'media' && mtimeMs !== null && (shown.mtimeMs ?? mtimeMs) !== mtimeMs;
  if (sameContent(before, outcome) && !isRedrawn) return { ...shown, mtimeMs };
  return { outcome, mtimeMs, changes: shown.changes + 1 };
}

async function fetchModified(abs: string): Promise<number | null> {
  try {
    const [file] = (await boxApi().fsResolvePaths({ base: dirname(abs), paths: [abs] })).results;
    return file?.ok ? numOrNull(file.mtimeMs) : null;
  } catch {
    return null;
  }
}

/** For one path; each new `refreshKey` loads it again. */
export function useFile(abs: string, refreshKey: number) {
  const [shown, setShown] = useState<ShownFile>({ outcome: null, mtimeMs: null, changes: 0 });
  const [retries, setRetries] = useState(0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each refresh and each retry asks for it.
  useEffect(() => {
    const abort = new AbortController();
    const { signal } = abort;
    const stays = shown.outcome !== null && shown.outcome.status !== 'failed';
    let stopWaiting: Stop | undefined;
    const load = async () => {
      try {
        const [outcome, mtimeMs] = await Promise.all([loadPeekedFile(abs, signal), fetchModified(abs)]);
        if (signal.aborted) return;
        setShown(held => afterLoad(held, outcome, mtimeMs));
        if (stays && isPassing(outcome)) stopWaiting = laterInSight(load, ASK_AGAIN_MS);
      } catch (error) {
        if (!signal.aborted) console.warn('[explorer] load failed:', abs, error);
      }
    };
    void load();
    return () => {
      abort.abort();
      stopWaiting?.();
    };
  }, [abs, refreshKey, retries]);

  const [changesTold, setChangesTold] = useState(0);
  useEffect(() => {
    if (shown.changes === 0) return;
    const timer = setTimeout(() => setChangesTold(shown.changes), UPDATED_PILL_MS);
    return () => clearTimeout(timer);
  }, [shown.changes]);

  return {
    outcome: shown.outcome,
    mtimeMs: shown.mtimeMs,
    updated: shown.changes > changesTold,
    mediaVersion: shown.changes + retries,
    retry: () => {
      setShown(held => (held.outcome?.status === 'failed' ? { ...held, outcome: null } : held));
      setRetries(count => count + 1);
    },
  };
}
