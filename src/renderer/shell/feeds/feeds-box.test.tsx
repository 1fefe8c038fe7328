/*
 * Runs all the feeds against a test box over a real socket and compares the store with the box's
 * own state. After the first fill, it cuts the line in the middle of a turn, lets the turn end
 * unheard, and expects the reconnect to put the store right. The transport is installed before the
 * hook mounts, and the two parts share one box, so they run as one test in this order.
 */
import { renderHook } from '@testing-library/react';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import { startBox, type TestBox } from '../../../../test/box/box.ts';
import { workday } from '../../../../test/box/fixtures.ts';
import { installHttpTransport } from '../../box/pairing.ts';
import { boxApi } from '../../foundation/api.ts';
import { useStore } from '../../foundation/store/store.ts';
import { type FeedContext, useFeeds } from './feeds.ts';

const store = () => useStore.getState();
let box: TestBox;

beforeAll(async () => {
  // The `ws` client takes the place of the test DOM's own socket.
  vi.stubGlobal('WebSocket', WebSocket);
  // The first reconnect takes half a second.
  vi.spyOn(Math, 'random').mockReturnValue(0.5);
  box = await startBox({ fixture: workday, crossOrigin: true });
  const { serverUrl, boxToken } = box.pair();
  installHttpTransport({ brelo_server: serverUrl, brelo_token: boxToken });
});
/** Nobody asks the box for anything. */
const untilQuiet = () => vi.waitFor(() => expect(Date.now() - box.calls.at(-1)!.at).toBeGreaterThan(100));

afterAll(async () => {
  // The test's DOM complains loudly of every read that is cut off.
  await untilQuiet();
  await box.stop();
});

/**
 * What the box would say of each session, by id. As the expected side of `toMatchObject` is the
 * store's map, the store may hold less than this, but nothing that differs.
 */
const rollups = () =>
  Object.fromEntries([...box.state.sessions.values()].map(session => [session.id, box.core.rollup(session)]));

test('the store fills from a box, follows it, and is right again after a drop', async () => {
  const { unmount } = renderHook(() =>
    useFeeds({
      activeSessionId: null,
      card: { clientVersion: null, serverVersion: null } as FeedContext['card'],
      openResumeModal: () => {},
      startIsOver: true,
      applyModel: () => false,
    }),
  );
  await vi.waitFor(() => {
    expect(store().connectionState).toEqual({ state: 'connected' });
    expect(store().projects).toEqual(box.core.projects());
    expect(store().accounts).toEqual(box.state.providers);
    expect(store().usage).toEqual(box.state.usage);
    expect(Object.keys(store().jobs)).toHaveLength(box.state.jobs.size);
    expect(rollups()).toMatchObject(store().windowStatusBySession);
  });

  // Neither running nor a child session, so a running mark on it can only come from the prompt
  // below.
  const idle = [...box.state.sessions.values()].find(({ running, parentId }) => !running && !parentId)!.id;
  // The hold keeps the turn open after its first words until `release('drop')`, which leaves time
  // to cut the line.
  box.script([{ say: 'One moment. ' }, { hold: 'drop' }, { say: 'Done.' }]);
  await boxApi().opencodePrompt(idle, 'Go on');
  await vi.waitFor(() => expect(store().liveRunning[idle]).toBe(true));

  // The turn ends before the page is back on the line.
  await untilQuiet();
  await box.goOffline();
  box.release('drop');
  await vi.waitFor(() => expect(box.core.session(idle).running).toBe(false));
  // The end of the turn couldn't reach the page, so the store still has the old mark. This is what
  // the reconnect must clear.
  expect(store().liveRunning[idle]).toBe(true);
  await box.comeBack();
  await vi.waitFor(() => {
    // A session that has stopped loses its entry; it isn't set to false.
    expect(store().liveRunning[idle]).toBeUndefined();
    expect(rollups()).toMatchObject(store().windowStatusBySession);
  });
  unmount();
});
