/*
 * Checks how the page's copy of accounts, usage and seats is kept when answers fail, come late or
 * are overtaken by a change, and how a request to open the settings is used up. Fake API members
 * stand in for the box, and the results are read from the real store.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { installFake } from '../../../test/support/fake-api.ts';
import type { ProviderView } from '../../shared/box-services.ts';
import {
  consumeAccountsFocus,
  keepProviderView,
  openAccountsSettings,
  refreshAccounts,
  refreshAccountsAndUsage,
  refreshSessionSeat,
} from './accounts.ts';
import { onPageEvent } from './page-events.ts';
import { useStore } from './store/store.ts';

// The store and the counters in accounts.ts aren't reset here, so what one test leaves there is
// still there in the next.
afterEach(() => vi.unstubAllGlobals());

test('what the box tells replaces the copy, and a failure leaves it', async () => {
  const seat = { provider: 'claude', seatId: 's', accountLabel: 'Work', seatLabel: 'ann' };
  installFake({
    usageList: async () => [{ provider: 'claude', windows: [] }],
    accountsList: () => Promise.reject(new Error('away')),
    accountsSessionSeat: async () => seat,
  });
  // False because the accounts failed, though the usage was read and is kept.
  expect(await refreshAccountsAndUsage()).toBe(false);
  await refreshSessionSeat('s1');
  // An empty id returns before the box is asked, so no seat is stored under it.
  await refreshSessionSeat('');
  expect(useStore.getState()).toMatchObject({ usage: [{ provider: 'claude' }], sessionSeats: { s1: seat } });
  installFake({
    usageList: () => Promise.reject(new Error('away')),
    accountsList: async () => ({}) as never,
  });
  // The other way round: the failed usage doesn't count, and its earlier copy stays. A reply
  // without providers gives an empty list.
  expect(await refreshAccountsAndUsage()).toBe(true);
  expect(useStore.getState()).toMatchObject({ usage: [{ provider: 'claude' }], accounts: [] });
});

test('a list that was asked for before a change comes too late', async () => {
  const view = (activeSeatId: string): ProviderView => ({
    provider: 'claude',
    mode: 'manual',
    activeSeatId,
    nextSeatId: null,
    accounts: [],
  });
  const answers: ((reply: { providers: ProviderView[] }) => void)[] = [];
  // Holds the answers back, in the order of the questions, so that the test decides which comes
  // first.
  installFake({ accountsList: () => new Promise(resolve => answers.push(resolve)) });
  const active = () => useStore.getState().accounts[0]?.activeSeatId;
  const [first, second] = [refreshAccounts(), refreshAccounts()];
  answers[1]!({ providers: [view('second')] });
  await second;
  // The first question has the lower number, and the second's answer is already kept, so this one
  // is dropped.
  answers[0]!({ providers: [view('first')] });
  await first;
  expect(active()).toBe('second');

  const third = refreshAccounts();
  // Takes a number above that of the third question, which is still open. Its list is therefore
  // outdated when it comes.
  keepProviderView(view('changed'));
  answers[2]!({ providers: [view('third')] });
  await third;
  expect(active()).toBe('changed');
});

test('only the provider that was asked for last opens, and only once', () => {
  const heard = vi.fn();
  const stop = onPageEvent('brelo-open-settings', heard);
  openAccountsSettings('claude');
  openAccountsSettings('codex');
  stop();
  expect(heard).toHaveBeenLastCalledWith({ section: 'accounts', provider: 'codex' });
  // The calls run in order: "claude" was overwritten by "codex", the first "codex" clears the
  // request, and the second finds nothing left.
  expect(['claude', 'codex', 'codex'].map(consumeAccountsFocus)).toEqual([false, true, false]);
});
