/** The page's copy of the box's model accounts and how much of each plan is used, and the way to their settings. */
import { installedApi } from './api.ts';
import { raisePageEvent } from './page-events.ts';
import { useStore } from './store/store.ts';

/** False when the box didn't tell: the copy then stays as it was. */
async function copy<Reply>(
  ask: (() => Promise<Reply>) | undefined,
  keep: (reply: Reply) => void,
): Promise<boolean> {
  if (!ask) return false;
  try {
    keep(await ask());
    return true;
  } catch {
    return false;
  }
}

export const refreshAccounts = (): Promise<boolean> =>
  copy(installedApi().accountsList, reply => useStore.getState().setAccounts(reply?.providers));

export const refreshUsage = (): Promise<boolean> =>
  copy(installedApi().usageList, useStore.getState().setUsage);

/** Returns whether the accounts could be read. The usage may have failed. */
export async function refreshAccountsAndUsage(): Promise<boolean> {
  const [accounts] = await Promise.all([refreshAccounts(), refreshUsage()]);
  return accounts;
}

export async function refreshSessionSeat(sessionId: string | null | undefined): Promise<void> {
  const ask = installedApi().accountsSessionSeat;
  if (!sessionId || !ask) return;
  await copy(
    () => ask({ sessionId }),
    seat => useStore.getState().setSessionSeat(sessionId, seat ?? null),
  );
}

/** For the panel that mounts only once the settings are open, too late for the event. */
let pendingFocus: string | undefined;

export function openAccountsSettings(provider?: string): void {
  pendingFocus = provider;
  raisePageEvent('brelo-open-settings', { section: 'accounts', provider });
}

/** True once for the provider whose accounts were asked for. */
export function consumeAccountsFocus(provider: string): boolean {
  if (pendingFocus !== provider) return false;
  pendingFocus = undefined;
  return true;
}
