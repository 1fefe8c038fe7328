// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';
import { setWindowApi } from '../foundation/api.ts';
import { useStore } from '../foundation/store/store.ts';
import { refreshUpdateTargets } from './refresh.ts';
import { describeUpdateTarget } from './targets.ts';

test('a box that doesn’t answer holds the app’s own row up for fifteen seconds at most', async () => {
  vi.useFakeTimers();
  setWindowApi({
    serverUpdateCheck: () => new Promise(() => {}),
    autoUpdateCheck: async () => ({ supported: true, available: true, version: '1.6.0' }),
  });
  const refreshed = refreshUpdateTargets({ clientVersion: '1.5.0' });
  await vi.advanceTimersByTimeAsync(15_000);
  const rows = (await refreshed).map(target => `${target.label}: ${describeUpdateTarget(target).text}`);
  expect(rows).toEqual(['Brelo Desktop: Update available', "Brelo Server: Couldn't check"]);
  expect(useStore.getState().updateTargets).toBe(await refreshed);
  vi.useRealTimers();
});
