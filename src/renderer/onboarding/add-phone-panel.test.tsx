/*
 * Drives the panel with fake timers and a fake server whose codes have chosen lifetimes, to check
 * both renewal and its stopping rule.
 */
import { act, render, screen } from '@testing-library/react';
import { expect, onTestFinished, test, vi } from 'vitest';
import { installFake } from '../../../test/support/fake-api.ts';
import { AddPhonePanel } from './add-phone-panel.tsx';

test('a code is renewed when it expires, unless it arrived expired', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  // The first code lapses after 3 s and is replaced; the second is 1 s old on arrival, so the
  // count must stay at 2.
  const lives = [3000, -1000];
  let mints = 0;
  installFake({
    authPair: async () => ({
      ok: true,
      boxId: 'a'.repeat(32),
      expiresAt: new Date(Date.now() + (lives[mints] ?? 0)).toISOString(),
      pairingCode: `10000${++mints}`,
    }),
  });
  const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));
  render(<AddPhonePanel />);
  await pass(2000);
  screen.getByText('100001');
  for (let second = 0; second < 5; second++) await pass(1000);
  screen.getByText('Expired. Generate a new code.');
  expect(mints).toBe(2);
});
