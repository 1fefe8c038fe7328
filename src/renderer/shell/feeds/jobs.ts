/** Background jobs: the whole list every half minute, their progress as it comes. */
import { useRef } from 'react';
import { everyInSight } from '../../foundation/in-sight.ts';
import { useStore } from '../../foundation/store/store.ts';
import { readOnConnect, useSubscriptions } from '../../foundation/subscriptions.ts';
import { isUnknownChannelError } from '../../rules/failures.ts';
import { sharedRead } from '../../rules/shared-read.ts';

const JOBS_POLL_MS = 30_000;

export function useJobsFeed(): void {
  /** Said once; a user who has closed the notice is not told again. */
  const toldTooOld = useRef(false);

  useSubscriptions(api => {
    const { delegateList, onDelegateUpdated } = api;
    if (!delegateList) return [];
    const read = async () => {
      try {
        const jobs = await delegateList();
        if (Array.isArray(jobs)) useStore.getState().setJobs(jobs);
      } catch (error) {
        if (toldTooOld.current || !isUnknownChannelError(error)) return;
        toldTooOld.current = true;
        useStore.getState().setBoxIncompatible(true);
      }
    };
    /** A job that the list doesn't have asks for it with every step it makes. */
    const forUpdates = sharedRead(read);
    return [
      readOnConnect(api, read),
      everyInSight(read, JOBS_POLL_MS),
      onDelegateUpdated?.(update => {
        if (useStore.getState().applyJobUpdate(update)) void forUpdates.refresh();
      }),
    ];
  });
}
