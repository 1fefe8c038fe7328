/*
 * Checks that the page and the box agree in the end, however a change of the configuration fares
 * on the way. The real store talks to a small fake box, whose configUpdate changes the shared box
 * variable and whose syncSnapshot reads it back. Each test picks a state of the line, starts
 * changes and then runs the fake timers, without which no answer would come.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { AppConfig } from '../../../shared/config.ts';
import { memoryStorage, replacePageStorage } from '../page-storage.ts';
import { useStore } from './store.ts';

const store = () => useStore.getState();
const toasts = () => store().appToasts.map(({ message }) => message);

/** A box that takes its time, and whose answers can be lost. */
let box: { config: AppConfig; seq: number; line: 'sound' | 'deaf' | 'breaks on the way back' | 'dead' };

const sync = () => ({ gen: 'g', seq: box.seq, changed: { config: box.config } });

async function configUpdate(patch: AppConfig): Promise<AppConfig> {
  // Taken at the start, so a call keeps the line that it was sent on.
  const { line } = box;
  if (line === 'deaf' || line === 'dead') throw new TypeError('Failed to fetch');
  await new Promise(resolve => setTimeout(resolve, 250));
  if (patch.theme === 'blue') throw new Error('no such theme');
  // Built on the box as it is after the wait, so what changed meanwhile is kept. From here on the
  // change counts, even if the next line loses its answer.
  box = { ...box, config: { ...box.config, ...patch }, seq: box.seq + 1 };
  if (line !== 'sound') throw new TypeError('Failed to fetch');
  return box.config;
}

async function syncSnapshot() {
  if (box.line === 'dead') throw new TypeError('Failed to fetch');
  return sync();
}

beforeEach(() => {
  vi.useFakeTimers();
  replacePageStorage(memoryStorage());
  useStore.setState(useStore.getInitialState(), true);
  box = { config: { pinnedWindows: ['app/0'], theme: 'dark' }, seq: 1, line: 'sound' };
  vi.stubGlobal('api', { configUpdate, syncSnapshot });
  // Gives the store the box's configuration, as the starting point that changes are laid over.
  store().applySyncPayload(sync());
});

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('of several quick pins on a slow line each one counts, whatever another device pins meanwhile', async () => {
  // The box holds app/0, so the third toggle takes that pin away while the others add theirs.
  const pins = ['app/1', 'app/2', 'app/0', 'app/3'].map(pin => store().togglePin(pin));
  expect(store().pinnedWindows).toEqual(['app/1', 'app/2', 'app/3']);
  // No pin has gone out yet, as each save first waits on a promise. The toggles therefore apply to
  // this new list: app/0 goes, web/1 stays and the three pins follow it.
  box = { ...box, config: { ...box.config, pinnedWindows: ['app/0', 'web/1'] }, seq: 2 };
  store().applySyncPayload(sync());
  await vi.runAllTimersAsync();
  await Promise.all(pins);
  expect(box.config.pinnedWindows).toEqual(['web/1', 'app/1', 'app/2', 'app/3']);
  expect(store().pinnedWindows).toEqual(box.config.pinnedWindows);
});

test.each([
  ['refused', 'sound', 'blue', 'dark', 'no such theme'],
  ['never heard by the box', 'deaf', 'light', 'dark', 'Failed to fetch'],
  ['done, though its answer was lost', 'breaks on the way back', 'light', 'light', null],
  ['sent into a dead line', 'dead', 'light', 'dark', 'Failed to fetch'],
] as const)('a change that was %s ends as the box has it', async (_, line, wanted, shown, failure) => {
  box = { ...box, line };
  // Both outcomes are handled at once, so that a rejection while the timers run isn't reported as
  // unhandled.
  const saving = store()
    .saveConfig({ theme: wanted })
    .then(
      () => null,
      error => error.message,
    );
  await vi.runAllTimersAsync();
  expect([await saving, store().theme]).toEqual([failure, shown]);
  expect(store().configChanges).toEqual([]);
});

test('a bypass of permissions that could not be changed shows as the box has it, and says so', async () => {
  box = { ...box, line: 'dead' };
  await store().setChatAutoAllow(true);
  expect([store().chatAutoAllow, toasts()]).toEqual([
    false,
    ["Couldn't change the permission setting — No connection to your box"],
  ]);
});

test('a bypass of permissions shows for as long as the box may have it', async () => {
  const heard = vi.fn();
  // Both change the same key, so the second goes out only when the first has ended.
  const changes = [true, false].map(on => store().setChatAutoAllow(on));
  const stop = useStore.subscribe(({ chatAutoAllow }) => heard(chatAutoAllow, box.config.chatAutoAllow));
  expect(store().chatAutoAllow).toBe(true);
  await vi.runAllTimersAsync();
  await Promise.all(changes);
  stop();
  // The pair to rule out is a page that shows the bypass as off while the box still has it on.
  expect(heard).not.toHaveBeenCalledWith(false, true);
  expect(store().chatAutoAllow).toBe(false);
});

test('a change under way is forgotten with its box, and those behind it reach no other', async () => {
  const sent = vi.fn(() => new Promise<AppConfig>(() => {}));
  vi.stubGlobal('api', { configUpdate: sent, syncSnapshot });
  const changes = [store().saveConfig({ theme: 'light' }), store().saveConfig({ theme: 'system' })];
  for (const change of changes) change.catch(() => {});
  // Lets the first change reach the box before the pairing is cleared; the second waits behind it.
  await vi.advanceTimersByTimeAsync(1);
  store().clearPairing();
  vi.stubGlobal('api', { configUpdate, syncSnapshot });
  // Changes the same key as the one that never ends, so it would hang if it still waited for
  // forgotten changes.
  const next = store().saveConfig({ theme: 'light' });
  await vi.runAllTimersAsync();
  await next;
  expect([sent.mock.calls.length, store().theme]).toEqual([1, 'light']);
});
