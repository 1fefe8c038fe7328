// @vitest-environment happy-dom
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import { startBox, type TestBox } from '../../../test/box/box.ts';
import { leadRequestsOn } from '../../../test/support/paired-page.ts';
import { claimPairing } from '../../main/pairing.ts';
import { boxApi, installedApi } from '../foundation/api.ts';
import { savedServer } from '../foundation/credentials.ts';
import { pageStorage, replacePageStorage } from '../foundation/page-storage.ts';
import { readSavedMode, writeSavedMode } from '../foundation/preferences.ts';
import { useStore } from '../foundation/store/store.ts';
import { httpApi } from './http-api.ts';
import { claimBox, forgetBox, installHttpTransport } from './pairing.ts';

/**
 * Plays the host's file: whatever was passed to it last is also what the stubbed `configGet` below
 * gives back.
 */
const persist = vi.fn();
const stops: (() => void)[] = [];
let home: TestBox;
let second: TestBox;

/**
 * The blank before the address and the slash after it are deliberate: later checks expect the bare
 * `home.url`, so the claim has to tidy what was typed. Claiming a box once more takes a fresh code
 * from `newCode()`.
 */
const claim = (box: TestBox, code = box.pairingCode) =>
  claimBox({ boxId: '', code, serverUrl: ` ${box.url}/ ` });

/** Listens as the shell does. */
function follow() {
  // `splice(0)` empties the list as it hands it out, so calling this again ends the earlier
  // subscription and leaves one.
  for (const stop of stops.splice(0)) stop();
  stops.push(
    boxApi().onSyncDelta(payload => {
      // A resync carries no change to apply, so the whole state is read again. A failed read is
      // swallowed, as it would otherwise surface as an unhandled rejection.
      if ('resync' in payload)
        useStore
          .getState()
          .refresh()
          .catch(() => {});
      else useStore.getState().applySyncPayload(payload);
    }),
  );
}

beforeAll(async () => {
  // Jittered delays become short and repeatable: with a base of 1000 ms the first reconnect waits
  // 100 ms and the second 200.
  vi.spyOn(Math, 'random').mockReturnValue(0.1);
  vi.stubGlobal('WebSocket', WebSocket);
  leadRequestsOn();
  // With this in place `claimBox` takes the host's way, through the main process's own
  // `claimPairing`, until a later test removes it.
  vi.stubGlobal('__breloPreload', {
    authClaim: (input: object) => claimPairing(input, persist),
    configGet: async () => persist.mock.lastCall?.[0] ?? {},
  });
  // The boxes are shared, and the tests build on each other's state, so they have to run in this
  // order.
  [home, second] = await Promise.all([startBox({ crossOrigin: true }), startBox({ crossOrigin: true })]);
});
afterAll(async () => {
  await Promise.all([home.stop(), second.stop()]);
});

test('a mistyped code changes nothing', async () => {
  expect(await claim(home, '000000')).toMatchObject({ ok: false, kind: 'wrong_code' });
  // Anything that throws on the way to an outcome becomes a 'network' answer.
  expect(await claimBox({ boxId: 'no id', code: '123456', serverUrl: '' })).toMatchObject({
    kind: 'network',
  });
  // The API is switched only in `adoptPairing`, which a failed claim doesn't reach.
  expect(installedApi()).toEqual({});
});

test('a claimed code puts the page on the box, and the host keeps the pairing', async () => {
  const outcome = await claim(home);
  expect(outcome).toMatchObject({ ok: true, boxId: home.pairing.boxId });
  expect(persist).toHaveBeenCalledWith(expect.objectContaining({ serverUrl: home.url }));
  expect(useStore.getState()).toMatchObject({ serverUrl: home.url, boxId: home.pairing.boxId });
  expect(installedApi()).toBe(httpApi);

  // Subscribing has to wait for the claim: before it the installed API has no members.
  follow();
  await useStore.getState().refresh();
  await boxApi().projectCreateScratch({ root: '~/code', name: 'shop' });
  await boxApi().tmuxNewSession({ nameHint: 'shop', cwd: '~/code/shop', windowName: 'main', chatMode: true });
  await vi.waitFor(() => expect(useStore.getState().projects).toHaveLength(1));
});

test('a lost line comes back by itself, and the store ends up equal to the box', async () => {
  await home.goOffline();
  // The changes below must fall into the gap, so that no delta can deliver them and only a resync
  // can.
  await vi.waitFor(() => expect(useStore.getState().connectionState.state).toBe('reconnecting'));
  home.state.config.chatAutoAllow = true;
  home.core.configChanged();
  home.core.newRun();
  await home.comeBack();
  await vi.waitFor(() => expect(useStore.getState().chatAutoAllow).toBe(true));
  expect(useStore.getState().connectionState).toEqual({ state: 'connected' });
  expect(useStore.getState().projects).toEqual(home.core.projects());
});

test('a box that is paired with again under a new address loses nothing', async () => {
  const { projects } = useStore.getState();
  writeSavedMode('s1', 'terminal');
  // The same box under a different string. The saved address no longer matches, and it is the box
  // id held by the host that keeps `adoptPairing` from clearing the store.
  const serverUrl = home.url.replace('127.0.0.1', 'localhost');
  await claimBox({ boxId: '', code: home.pairing.newCode(), serverUrl });
  expect(useStore.getState()).toMatchObject({ serverUrl, projects });
  expect(readSavedMode('s1')).toBe('terminal');
});

test('pairing again reaches the host’s file, and nothing goes on at the old box', async () => {
  await claim(second);
  follow();
  expect(persist).toHaveBeenLastCalledWith(expect.objectContaining({ serverUrl: second.url }));
  expect(useStore.getState().projects).toEqual([]);
  // A box notices a closed socket a little later, hence the wait.
  await vi.waitFor(() => expect([home.listeners, second.listeners]).toEqual([0, 1]));
});

test('without a host the page claims the code itself', async () => {
  // `claimBox` now falls back to the `authClaim` of the installed API.
  vi.stubGlobal('__breloPreload', undefined);
  expect(await claim(home, home.pairing.newCode())).toMatchObject({ ok: true });
  // The flag was set on `home` in an earlier test, so this answer comes from there.
  expect(await boxApi().configGet()).toMatchObject({ chatAutoAllow: true });
  await vi.waitFor(() => expect([home.listeners, second.listeners]).toEqual([1, 0]));
});

test('a forgotten box leaves nothing behind', async () => {
  // Read before `forgetBox` blanks it, because the search through storage below needs the old
  // value.
  const { boxToken: token, pushAppToast } = useStore.getState();
  pushAppToast({ message: 'It couldn’t be sent.', actions: [{ label: 'Show', onClick() {} }] });
  forgetBox();
  expect(useStore.getState().appToasts).toEqual([]);
  expect(useStore.getState()).toMatchObject({ serverUrl: '', boxId: '', boxToken: '', projects: [] });
  expect(savedServer()).toBe('');
  expect(JSON.stringify({ ...localStorage })).not.toContain(token);
  await vi.waitFor(() => expect(home.listeners).toBe(0));
  // `forgetBox` leaves the HTTP API installed; its calls reject because no address is left.
  await expect(boxApi().configGet()).rejects.toThrow('No server configured.');
});

test('page storage that refuses the address leaves the page as it is', () => {
  const warned = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const refuse = () => {
    throw new Error('full');
  };
  // Nothing can be read and each write throws, so `installHttpTransport` returns before it reopens
  // events or switches the API.
  replacePageStorage({ ...pageStorage(), getItem: () => null, setItem: refuse });
  const before = installedApi();
  expect(installHttpTransport({ brelo_server: home.url, brelo_token: 'a'.repeat(32) })).toBe(false);
  expect(installedApi()).toBe(before);
  expect(warned).toHaveBeenCalledOnce();
});
