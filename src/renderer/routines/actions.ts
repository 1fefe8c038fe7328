/** What several screens ask of the box. A failure is told in a toast and leaves the screen as it was. */
import { useCallback, useEffect, useRef } from 'react';
import type { Routine } from '../../shared/routines.ts';
import { boxApi } from '../foundation/api.ts';
import { useStore } from '../foundation/store/store.ts';
import { useAction } from '../foundation/use-action.ts';
import { failureText, refusalIn } from '../rules/failures.ts';
import { isObj } from '../rules/values.ts';
import { runIn } from './answers.ts';

export const routinesToast = (tone: 'info' | 'error', message: string): void =>
  useStore.getState().pushAppToast({ tone, message });

export const couldNot = (what: string, error: unknown): string => `Couldn't ${what} — ${failureText(error)}`;

/** The call's result, or null once its failure has been told. */
export async function runAction<T extends object>(what: string, call: () => Promise<T>): Promise<T | null> {
  try {
    const result = await call();
    const refusal = isObj(result) ? refusalIn(result) : new Error("Your box didn't confirm it");
    if (refusal) throw refusal;
    return result;
  } catch (error) {
    routinesToast('error', couldNot(what, error));
    return null;
  }
}

/** A routine that has a run in line or running gets no second one: the box answers with that run. */
export const startRun = (routineId: string, what = 'start the run') =>
  runAction(what, async () => {
    const reply = await boxApi().routinesRunNow(routineId);
    return { run: runIn(reply?.run), alreadyQueued: reply.alreadyQueued === true };
  });

export const useMoveBack = ({ id, name }: Routine, onMoved: () => Promise<unknown>) =>
  useAction(null, async () => {
    if (!(await runAction('move the routine back', () => boxApi().routinesMoveBack(id)))) return;
    routinesToast('info', `${name} is back in Routines`);
    await onMoved();
  });

/** Tells, when an answer comes, whether the user is still looking: a late one mustn't lead them elsewhere. */
export function useIsShown(open = true): () => boolean {
  const shown = useRef(false);
  useEffect(() => {
    shown.current = open;
    return () => {
      shown.current = false;
    };
  }, [open]);
  return useCallback(() => shown.current, []);
}

export const FOLLOW_UP = 'open the run as a session';

/** Makes a run's session an ordinary chat and goes there. */
export function useKeepRunInSidebar(onClosePane: () => void, onChanged: () => void) {
  const isShown = useIsShown();
  return useAction(null, async (runId: string, what: string = 'keep the run in the sidebar') => {
    const kept = await runAction(what, () => boxApi().routinesKeepInSidebar(runId));
    if (!kept || !isShown()) return;
    onClosePane();
    onChanged();
    // The page shows the window whether or not the box follows.
    useStore
      .getState()
      .activateWindow({ project: kept.tmuxSession, window: kept.windowIndex })
      .catch(() => {});
  });
}
