// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';
import { setWindowApi } from '../foundation/api.ts';
import { useStore } from '../foundation/store/store.ts';
import { markUpdated, recheckBox, refreshUpdateTargets } from './refresh.ts';
import { describeUpdateTarget } from './targets.ts';

// The box's check never settles, so only the time limit can end the wait.
test('a box that doesn’t answer holds the app’s own row up for fifteen seconds at most', async () => {
  vi.useFakeTimers();
  setWindowApi({
    serverUpdateCheck: () => new Promise(() => {}),
    autoUpdateCheck: async () => ({ supported: true, available: true, version: '1.6.0' }),
  });
  // Not awaited yet: under fake timers the promise can't settle until the clock is moved on.
  const refreshed = refreshUpdateTargets({ clientVersion: '1.5.0' });
  await vi.advanceTimersByTimeAsync(15_000);
  const rows = (await refreshed).map(target => `${target.label}: ${describeUpdateTarget(target).text}`);
  expect(rows).toEqual(['Brelo Desktop: Update available', "Brelo Server: Couldn't check"]);
  expect(useStore.getState().updateTargets).toBe(await refreshed);
  vi.useRealTimers();
});

test('an update is not offered again by a check from before it, nor when the box can’t be checked after it', async () => {
  const tool = { id: 'engine', label: 'Engine', current: '1.0', latest: '2.0', ok: true, manual: false };
  // Both functions call the box's check before they first yield, so each resolver is here as soon
  // as they return.
  const checks: ((reply: unknown) => void)[] = [];
  setWindowApi({
    serverUpdateCheck: () => new Promise<never>(answer => checks.push(answer as (reply: unknown) => void)),
    autoUpdateCheck: async () => ({ supported: false, available: false, version: null }),
  });
  const answer = (check: number, available: boolean) =>
    checks[check]!({ ok: true, targets: [{ ...tool, available }] });
  const offered = () => useStore.getState().updateTargets.filter(({ available }) => available);

  const before = refreshUpdateTargets();
  const after = recheckBox({});
  answer(1, false);
  await after;
  // This check took turn 1 and the recheck turn 2, so its late answer is returned but not stored.
  answer(0, true);
  await before;
  expect(offered()).toEqual([]);

  const next = refreshUpdateTargets();
  answer(2, true);
  await next;
  const recheck = recheckBox({});
  // A failed check makes the server row not ok. The recheck then gives null and leaves the store
  // alone, so the engine is still offered until it is marked as updated.
  checks[3]!({ ok: false });
  expect([await recheck, offered()]).toMatchObject([null, [{ id: 'engine' }]]);
  markUpdated('engine');
  expect(offered()).toEqual([]);
});
