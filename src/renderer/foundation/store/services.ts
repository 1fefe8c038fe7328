/*
 * Takes the box's reports on jobs, usage and accounts into the store. Jobs are held with the clock
 * differences that belong to them, so both go into each merge and are written back together. Whole
 * lists replace or merge with the held ones, while single updates touch one job, account or seat.
 */
import { mergeJobList, patchJobFromEvent } from '../../rules/job-merge.ts';
import { keepSame } from '../../rules/keep-same.ts';
import { listOf, recordsIn } from '../../rules/values.ts';
import { pageNow } from './selectors.ts';
import type { Slice } from './slice.ts';

/** Jobs, usage and accounts, as the box reports them. */
export const createServices: Slice<
  | 'setJobs'
  | 'applyJobUpdate'
  | 'setUsage'
  | 'setAccounts'
  | 'upsertProviderView'
  | 'setSessionSeat'
  | 'setUsageStopped'
> = (set, get) => ({
  setJobs: list =>
    set(state => {
      const held = { jobs: state.jobs, skews: state.jobSkew };
      const { jobs, skews } = mergeJobList(held, list, pageNow(state));
      return { jobs, jobSkew: skews };
    }),

  // Only a patch that worked is written. On "refetch" the store stays as it is, and the true
  // result tells the caller to read the whole list and hand it to `setJobs`.
  applyJobUpdate(update) {
    const state = get();
    const held = { jobs: state.jobs, skews: state.jobSkew };
    const patch = patchJobFromEvent(held, update, pageNow(state));
    if (patch.kind === 'patched') set({ jobs: patch.state.jobs, jobSkew: patch.state.skews });
    return patch.kind === 'refetch';
  },

  setUsage: usage => set(state => ({ usage: keepSame(state.usage, listOf(usage)) })),
  setAccounts: accounts => set(state => ({ accounts: keepSame(state.accounts, listOf(accounts)) })),

  upsertProviderView: view =>
    set(({ accounts }) => {
      // A known provider is replaced where it stands, so the order of the accounts holds; a new
      // one goes to the end.
      const isHeld = accounts.some(({ provider }) => provider === view.provider);
      return {
        accounts: isHeld
          ? accounts.map(held => (held.provider === view.provider ? view : held))
          : [...accounts, view],
      };
    }),

  // Null is stored as the session's value, and doesn't remove its entry.
  setSessionSeat: (sessionId, seat) =>
    set(({ sessionSeats }) => ({ sessionSeats: { ...sessionSeats, [sessionId]: seat } })),

  setUsageStopped: ({ records, lastLooked }) =>
    set({
      usageStopped: recordsIn(records),
      lastLookedStopped: lastLooked ?? null,
    }),
});
