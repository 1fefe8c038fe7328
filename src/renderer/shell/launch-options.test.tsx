/*
 * Sets fake launcher lists and pending switch changes against launchOptionsOf and checks which
 * options a start ends up with. The option was on when the terminal was opened, so each result
 * shows whether the box's answer, a refused change or silence decides. The clock is faked, which
 * lets the wait for a silent box pass at once. Leaving the box after each case matters, because
 * the chain of changes lives in the module and one that never settles would hold up the next case.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { installFake } from '../../../test/support/fake-api.ts';
import { raisePageEvent } from '../foundation/page-events.ts';
import { useStore } from '../foundation/store/store.ts';
import { launchOptionsOf } from './launch-options.ts';

beforeEach(() => vi.useFakeTimers());
afterEach(() => {
  useStore.getState().clearPairing();
  vi.unstubAllGlobals().useRealTimers();
});

const agent = (value?: boolean) => ({
  id: 'claude',
  label: 'Claude Code',
  flags: [{ key: 'skips', label: 'Skip permissions', type: 'boolean', default: true, value }],
});
const never = new Promise<never>(() => {});
const lost = () => Promise.reject(new TypeError('Failed to fetch'));

// It was on when the terminal was opened.
test.each([
  ['is still on', [], async () => [agent(true)], true],
  ['has gone off on another device', [], async () => [agent(false)], false],
  ['the box can’t keep', [], async () => [agent()], true],
  ['gets no answer', [], () => never, false],
  ['gets a lost answer', [], lost, false],
  ['was switched off, which the box refused', [false], async () => [agent(true)], false],
  ['was switched off, which the box never answers', [never], async () => [agent(true)], false],
  ['was switched on after a refusal', [false, true], async () => [agent(true)], true],
] as const)('an option that %s', async (_, changes, launchersList, starts) => {
  installFake({ launchersList });
  // Changes chain in this order and the last one decides: false, then true, lets the list be read
  // again.
  for (const change of changes) raisePageEvent('brelo-launchers-changing', Promise.resolve(change));
  const options = launchOptionsOf(agent(true));
  // Outlasts the 8000 ms of patience, so silent cases settle too.
  await vi.advanceTimersByTimeAsync(10_000);
  expect(await Promise.race([options, 'no start'])).toEqual({ skips: starts });
});

test('a start that still waits when its box is left doesn’t go to the next one', async () => {
  installFake({ launchersList: () => never });
  const options = launchOptionsOf(agent(true));
  useStore.getState().clearPairing();
  const ending = expect(options).rejects.toThrow('The server was removed');
  await vi.advanceTimersByTimeAsync(10_000);
  await ending;
});
