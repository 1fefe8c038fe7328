/*
 * Polls the box for its budget status, puts the reply into a shape the views can rely on, and
 * turns the outcome into one load state. Each mounted hook has its own read, and the module-wide
 * set of followers links them. A status handed to the returned adopt goes to every follower, so
 * views that are open together change together.
 */
import { useEffect } from 'react';
import type { BudgetStatus } from '../../../shared/background-work.ts';
import { boxApi } from '../../foundation/api.ts';
import { failureText, isUnknownChannelError, wordsFor } from '../../rules/failures.ts';
import { isNonEmptyText, isObj, recordOf, recordsIn, textIn } from '../../rules/values.ts';
import { useAdoptingRead } from './use-adopting-read.ts';

const BACKGROUND_STATUS_POLL_MS = 30_000;

export type BudgetLoadState =
  | { kind: 'loading' | 'unsupported' }
  | { kind: 'error'; message: string }
  | { kind: 'ok'; status: BudgetStatus };

export const errText = (error: unknown): string => wordsFor(error, '').trim() || 'Something went wrong.';

/**
 * Looks no deeper than the two lists without which there is nothing to show; readBudgetStatus
 * tidies their entries.
 */
const isBudgetStatus = (value: unknown): value is BudgetStatus =>
  isObj(value) && Array.isArray(value.plans) && Array.isArray(recordOf(value.payg).providers);

/**
 * Throws on a reply of the wrong shape, which the hook then shows as an error. Lesser flaws are
 * mended: entries that aren't records are dropped, and so is waiting work without a type, because
 * its row id and label need one.
 */
export async function readBudgetStatus(): Promise<BudgetStatus> {
  const reply: unknown = await boxApi().backgroundStatus();
  if (!isBudgetStatus(reply)) throw new Error('Your box sent an unexpected answer.');
  return {
    ...reply,
    plans: recordsIn(reply.plans).map(plan => ({
      ...plan,
      adapter: textIn(plan.adapter),
      planLabel: textIn(plan.planLabel),
      windows: recordsIn(plan.windows).map(each => ({
        ...each,
        kind: textIn(each.kind),
        label: textIn(each.label),
      })),
    })),
    payg: { ...reply.payg, providers: reply.payg.providers.filter(isNonEmptyText) },
    waitingBatch: recordsIn(reply.waitingBatch).filter(({ workType }) => isNonEmptyText(workType)),
    byWork: recordsIn(reply.byWork),
  };
}

/** The card lies over the page whose link led to it, and that has to show a change as well. */
const followers = new Set<(status: BudgetStatus) => Promise<unknown>>();

async function adoptEverywhere(status: BudgetStatus): Promise<void> {
  await Promise.all([...followers].map(adopt => adopt(status)));
}

export function useBackgroundStatus(enabled: boolean) {
  const key = enabled ? 'background-status' : null;
  const { data, error, reload, adopt } = useAdoptingRead(key, readBudgetStatus, BACKGROUND_STATUS_POLL_MS);
  // Cleanup removes the very function that was added, so a closed view, or an adopt that has been
  // replaced, gets no further answers.
  useEffect(() => {
    followers.add(adopt);
    return () => void followers.delete(adopt);
  }, [adopt]);
  let state: BudgetLoadState = data ? { kind: 'ok', status: data } : { kind: 'loading' };
  // An error outranks data that is still held, so a failed poll replaces the status on show.
  if (error) {
    state = isUnknownChannelError(error)
      ? { kind: 'unsupported' }
      : { kind: 'error', message: failureText(error) };
  }
  return { state, refresh: reload, adopt: adoptEverywhere };
}
