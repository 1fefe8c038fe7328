/** Model accounts, how much of their plans is used, and the conversations that a limit stopped. */
import { refreshAccounts, refreshSessionSeat, refreshUsage } from '../../foundation/accounts.ts';
import { useStore } from '../../foundation/store/store.ts';
import { readOnConnect, useSubscriptions } from '../../foundation/subscriptions.ts';

export function useAccountsFeed(): void {
  useSubscriptions(api => {
    const readStopped = async () => {
      // An API without this method gives undefined and a failed call gives null; both leave the
      // stored list alone. An empty list is still an answer and replaces it.
      const list = await api.usageStoppedList?.().catch(() => null);
      if (list) useStore.getState().setUsageStopped(list);
    };
    return [
      readOnConnect(api, () => {
        void refreshUsage();
        void refreshAccounts();
        void readStopped();
      }),
      api.onUsageUpdated?.(({ snapshots }) => {
        useStore.getState().setUsage(snapshots);
        // While the store holds no accounts, news of usage doesn't set off a read of them.
        if (useStore.getState().accounts.length > 0) void refreshAccounts();
      }),
      api.onAccountsUpdated?.(() => void refreshAccounts()),
      api.onAccountsMoved?.(({ sessionId }) => {
        // The session's seat is read along with the accounts, as a move concerns both.
        void refreshAccounts();
        void refreshSessionSeat(sessionId);
      }),
      api.onUsageStoppedUpdated?.(() => void readStopped()),
    ];
  });
}
