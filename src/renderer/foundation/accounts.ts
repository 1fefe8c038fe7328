/** The page's copy of the box's model accounts and how much of each plan is used, and the way to their settings. */
import type { ProviderView } from '../../shared/box-services.ts';
import { READ_PATIENCE_MS } from '../rules/shared-read.ts';
import { installedApi } from './api.ts';
import { raisePageEvent } from './page-events.ts';
import { useStore } from './store/store.ts';

/** The number of the question whose answer is kept, by what it was about. */
const kept = new Map<string, number>();
let asked = 0;

/**
 * What was asked for last counts, not what comes last. False when the box didn't tell, or not in time: the copy then
 * stays as it was.
 */
async function copy<Reply>(
  what: string,
  ask: (() => Promise<Reply>) | undefined,
  keep: (reply: Reply) => void,
): Promise<boolean> {
  if (!ask) return false;
  const question = ++asked;
  const { boxSeq } = useStore.getState();
  const read = ask().then(
    reply => {
      const isOutdated = question < (kept.get(what) ?? 0) || boxSeq !== useStore.getState().boxSeq;
      if (isOutdated) return true;
      kept.set(what, question);
      keep(reply);
      return true;
    },
    () => false,
  );
  let timer: ReturnType<typeof setTimeout> | undefined;
  const overdue = new Promise<false>(resolve => {
    timer = setTimeout(resolve, READ_PATIENCE_MS, false);
  });
  return Promise.race([read, overdue]).finally(() => clearTimeout(timer));
}

export const refreshAccounts = (): Promise<boolean> =>
  copy('accounts', installedApi().accountsList, reply => useStore.getState().setAccounts(reply?.providers));

/** What the box answers to a change of a provider's seats is newer than any list on its way. */
export function keepProviderView(view: ProviderView): void {
  kept.set('accounts', ++asked);
  useStore.getState().upsertProviderView(view);
}

export const refreshUsage = (): Promise<boolean> =>
  copy('usage', installedApi().usageList, useStore.getState().setUsage);

/** Returns whether the accounts could be read. The usage may have failed. */
export async function refreshAccountsAndUsage(): Promise<boolean> {
  const [accounts] = await Promise.all([refreshAccounts(), refreshUsage()]);
  return accounts;
}

export async function refreshSessionSeat(sessionId: string | null | undefined): Promise<void> {
  const ask = installedApi().accountsSessionSeat;
  if (!sessionId || !ask) return;
  await copy(
    `seat of ${sessionId}`,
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
