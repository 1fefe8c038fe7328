import { afterEach, expect, test, vi } from 'vitest';
import { installFake } from '../../../test/support/fake-api.ts';
import {
  consumeAccountsFocus,
  openAccountsSettings,
  refreshAccountsAndUsage,
  refreshSessionSeat,
} from './accounts.ts';
import { onPageEvent } from './page-events.ts';
import { useStore } from './store/store.ts';

afterEach(() => vi.unstubAllGlobals());

test('what the box tells replaces the copy, and a failure leaves it', async () => {
  const seat = { provider: 'claude', seatId: 's', accountLabel: 'Work', seatLabel: 'ann' };
  installFake({
    usageList: async () => [{ provider: 'claude', windows: [] }],
    accountsList: () => Promise.reject(new Error('away')),
    accountsSessionSeat: async () => seat,
  });
  expect(await refreshAccountsAndUsage()).toBe(false);
  await refreshSessionSeat('s1');
  await refreshSessionSeat('');
  expect(useStore.getState()).toMatchObject({ usage: [{ provider: 'claude' }], sessionSeats: { s1: seat } });
  installFake({
    usageList: () => Promise.reject(new Error('away')),
    accountsList: async () => ({}) as never,
  });
  expect(await refreshAccountsAndUsage()).toBe(true);
  expect(useStore.getState()).toMatchObject({ usage: [{ provider: 'claude' }], accounts: [] });
});

test('only the provider that was asked for last opens, and only once', () => {
  const heard = vi.fn();
  const stop = onPageEvent('brelo-open-settings', heard);
  openAccountsSettings('claude');
  openAccountsSettings('codex');
  stop();
  expect(heard).toHaveBeenLastCalledWith({ section: 'accounts', provider: 'codex' });
  expect(['claude', 'codex', 'codex'].map(consumeAccountsFocus)).toEqual([false, true, false]);
});
