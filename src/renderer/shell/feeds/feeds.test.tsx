/*
 * Mounts all the feeds over a fake API and checks what the store holds after first reads, pushed
 * frames, reconnects and failures. A test typically installs its API members, mounts the hook,
 * lets the first reads settle with `wait` and then pushes frames through `emit`, under the name of
 * the subscription. Time moves only when a test advances the fake clock, so polls and retries can
 * be counted exactly. The store and the page's storage are shared by the whole module and are
 * therefore replaced before each test.
 */
import { act, renderHook } from '@testing-library/react';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { boxVersion, fakeApi } from '../../../../test/support/fake-api.ts';
import { projectWindow } from '../../../../test/support/projects.ts';
import type { InstalledApi } from '../../../shared/api.ts';
import type { Project, WindowStatusRollup } from '../../../shared/workspace.ts';
import { setWindowApi } from '../../foundation/api.ts';
import { memoryStorage, replacePageStorage } from '../../foundation/page-storage.ts';
import { useStore } from '../../foundation/store/store.ts';
import { readSessionAuto, sessionBoxSelection, writeSessionAuto } from '../../models/session-choice.ts';
import { type FeedContext, useFeeds } from './feeds.ts';

const store = () => useStore.getState();
/**
 * Stands for a box that refuses the token. Unlike a plain failure, it ends the retries of the
 * first refresh.
 */
const refused = Object.assign(new Error('authentication required'), { name: 'AuthRequiredError' });

/**
 * A window's index is its session's place in the arguments, which is how tests find it again under
 * `status.app`.
 */
const project = (name: string, ...sessions: string[]): Project => ({
  tmuxSession: name,
  defaultCwd: `/${name}`,
  windows: sessions.map((session, index) => projectWindow(index, session)),
});

/**
 * The first read has `seq` 1; frames pushed later in the same `gen` count on from 2.
 */
const snapshot = (projects: Project[], seq = 1) => ({ gen: 'g', seq, changed: { config: {}, projects } });

/**
 * The given members win over the default empty snapshot. It may be called again while the hook is
 * mounted, hence the `act`: the feeds then move to the new API.
 */
function install(members: InstalledApi = {}) {
  const fake = fakeApi({ syncSnapshot: async () => snapshot([]), ...members });
  act(() => setWindowApi(fake.api));
  return fake;
}

/**
 * False means that no open chat has taken the model, so a switch goes on to the box unless a test
 * says otherwise.
 */
const applyModel = vi.fn((_sessionId: string, _model: object) => false);
/**
 * The two versions differ so that the update test can tell the app's target from the box's.
 */
const card = { clientVersion: '1.5.0', serverVersion: '1.4.0' } as FeedContext['card'];

/**
 * `startIsOver` is the hook's prop, so `rerender(false)` can take the shell back to its start; it
 * begins as true.
 */
const mount = () =>
  renderHook(
    startIsOver =>
      useFeeds({
        activeSessionId: null,
        startIsOver,
        card,
        openResumeModal: () => {},
        applyModel,
      }),
    { initialProps: true },
  );

/**
 * Without an argument no time passes, but promises that are ready get settled and React applies
 * their results.
 */
const wait = (ms = 0) => act(() => vi.advanceTimersByTimeAsync(ms));

beforeEach(() => {
  // The fake clock has to be there before the hook mounts, or polls would be set on the real one.
  vi.useFakeTimers();
  replacePageStorage(memoryStorage());
  // `true` replaces the whole state instead of merging, so nothing that an earlier test added
  // stays behind.
  useStore.setState(useStore.getInitialState(), true);
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  applyModel.mockReset();
});

describe('the first refresh', () => {
  test('is tried every ten seconds until the box answers', async () => {
    const answers = [new Error('away'), new Error('away'), snapshot([project('app', 's1')])];
    const syncSnapshot = vi.fn(async () => {
      const answer = answers.shift()!;
      if (answer instanceof Error) throw answer;
      return answer;
    });
    install({ syncSnapshot });
    mount();
    // Tries fall at 0, 10,000 and 20,000 ms, so one millisecond before the third there have been
    // two.
    await wait(19_999);
    expect([syncSnapshot.mock.calls.length, store().loaded]).toEqual([2, false]);
    await wait(60_000);
    // The third try succeeds, and the rest of the minute brings no fourth.
    expect([syncSnapshot.mock.calls.length, store().projects.length]).toEqual([3, 1]);
  });

  test('ends with the shell', async () => {
    const syncSnapshot = vi.fn(() => Promise.reject(new Error('away')));
    install({ syncSnapshot });
    const { unmount } = mount();
    unmount();
    // Long enough for six more tries, had the unmount left the timer running.
    await wait(60_000);
    expect(syncSnapshot).toHaveBeenCalledOnce();
  });

  test.each([
    ['from the host’s configuration', async () => ({ projects: [], boxId: 'b1' }), 'b1'],
    ['even when the host is silent', () => Promise.reject(new Error('gone')), ''],
  ])('leads to onboarding when the box refuses the token, %s', async (_, configGet, boxId) => {
    // The box's id comes from the host here, as the box itself tells nothing. If the host fails,
    // onboarding must open all the same.
    vi.stubGlobal('__breloPreload', { configGet });
    const syncSnapshot = vi.fn(() => Promise.reject(refused));
    install({ syncSnapshot });
    mount();
    await wait(60_000);
    // A refusal is final: trying again with the same token would only be refused again.
    expect(syncSnapshot).toHaveBeenCalledOnce();
    expect(store()).toMatchObject({ loaded: true, onboardingForced: true, pairingAgain: true, boxId });
  });
});

test('every API object gets its own subscriptions and reads, and the one before falls silent', async () => {
  const first = install({ usageList: async () => [{ provider: 'old', windows: [] }] });
  const { unmount } = mount();
  await wait();
  expect(store().usage).toMatchObject([{ provider: 'old' }]);

  const next = install({ usageList: async () => [{ provider: 'new', windows: [] }] });
  await wait();
  expect(store().usage).toMatchObject([{ provider: 'new' }]);
  // The old API still has its frame to tell, but nobody listens: the one entry stays. The same
  // frame from the new API empties the list.
  first.emit('onUsageUpdated', { snapshots: [] });
  expect(store().usage).toHaveLength(1);
  next.emit('onUsageUpdated', { snapshots: [] });
  expect(store().usage).toHaveLength(0);

  unmount();
  // Unmounting must give back every subscription, on the replaced API as well as on the current
  // one.
  expect([first.listeners(), next.listeners()]).toEqual([0, 0]);
});

test('after a reconnect the store and the usage are read again, once', async () => {
  const syncSnapshot = vi.fn(async () => snapshot([project('app', 's1')]));
  const usageList = vi.fn(async () => []);
  const { emit } = install({ syncSnapshot, usageList });
  mount();
  await wait();
  // `resync` carries no data; it tells the page that frames were missed and that it must read
  // again.
  emit('onSyncDelta', { resync: true });
  await wait();
  // One read each from mounting and one each from the resync.
  expect([syncSnapshot.mock.calls.length, usageList.mock.calls.length]).toEqual([2, 2]);
  emit('onSyncDelta', snapshot([project('app', 's1'), project('web', 's2')], 2));
  expect(store().projects).toHaveLength(2);
});

test('a model that was chosen elsewhere counts here, also when the line was down at that moment', async () => {
  const chosen = (modelID: string) => ({ sessions: { s1: { providerID: 'p', modelID } }, recents: [] });
  const modelPrefsGet = vi.fn(async () => chosen('told'));
  const { emit } = install({ modelPrefsGet });
  mount();
  await act(async () => emit('onModelPrefsUpdated'));
  expect(sessionBoxSelection('s1')?.modelID).toBe('told');
  // No update frame follows this change, so only the resync can bring it to light.
  modelPrefsGet.mockResolvedValue(chosen('missed'));
  await act(async () => emit('onSyncDelta', { resync: true }));
  expect(sessionBoxSelection('s1')?.modelID).toBe('missed');
});

test('the background sync follows the set of sessions once the start is over, and never runs beside itself', async () => {
  const ends: (() => void)[] = [];
  // Each run stays open until the test calls its entry in `ends`, which makes overlapping runs
  // visible.
  const runBackgroundSync = vi.fn(() => new Promise<void>(resolve => ends.push(resolve)));
  // Put in place before mounting, and after `beforeEach` has reset the store.
  useStore.setState({ runBackgroundSync });
  const { emit } = install();
  const { rerender } = mount();
  rerender(false);
  const show = (seq: number, ...sessions: string[]) =>
    act(async () => emit('onSyncDelta', snapshot([project('app', ...sessions)], seq)));
  await show(2, 's1');
  // The set has changed, but the start isn't over, so nothing may run yet.
  expect(runBackgroundSync).not.toHaveBeenCalled();
  rerender(true);
  await show(3, 's1', 's2');
  await show(4, 's1', 's2', 's3');
  // Two changes have come in by now, yet the first run is still open and no second may join it.
  expect(runBackgroundSync).toHaveBeenCalledTimes(1);
  await act(async () => ends[0]!());
  // What changed during the first run is made up for by one further run as soon as it ends.
  expect(runBackgroundSync).toHaveBeenCalledTimes(2);
  await act(async () => ends[1]!());
  // The same three sessions in another order are the same set and start nothing.
  await show(5, 's3', 's2', 's1');
  expect(runBackgroundSync).toHaveBeenCalledTimes(2);
});

describe('background jobs', () => {
  const job = { id: 'j1', status: 'running', childSessionID: 'c1' };

  test('are read twice a minute, and at once when an update needs the list', async () => {
    const delegateList = vi.fn(async () => [job]);
    const { emit } = install({ delegateList });
    mount();
    await wait(30_000);
    // Once on mounting and once at 30 seconds.
    expect(delegateList).toHaveBeenCalledTimes(2);
    // A job that the store doesn't know can't be updated in place, so the list is needed. Twenty
    // such frames in one go add two reads, from 2 to 4, not twenty.
    for (let n = 0; n < 20; n += 1) emit('onDelegateUpdated', { id: 'unknown' });
    await wait();
    expect(delegateList).toHaveBeenCalledTimes(4);
    // Jobs are kept under the id of their child session, not under their own.
    expect(store().jobs).toEqual({ c1: job });
  });

  test('an old box is reported once, though the user closes the notice', async () => {
    install({ delegateList: () => Promise.reject(new Error('unknown rpc channel delegate:list')) });
    mount();
    await wait();
    expect(store().boxIncompatible).toBe(true);
    // Does what closing the notice does. The following minute brings two more polls with the same
    // failure, and neither may raise it again.
    store().setBoxIncompatible(false);
    await wait(60_000);
    expect(store().boxIncompatible).toBe(false);
  });

  test('another failure is no sign of an old box', async () => {
    // Only the complaint about an unknown channel marks a box as old; a box that is away fails
    // too.
    install({ delegateList: () => Promise.reject(new Error('box is away')) });
    mount();
    await wait();
    expect(store().boxIncompatible).toBe(false);
  });
});

describe('the running set', () => {
  const rollup = (attention: string | null): WindowStatusRollup => ({ attention });

  test('drops old waits and asks those sessions again', async () => {
    const asked: string[] = [];
    const { emit } = install({
      syncSnapshot: async () => snapshot([project('app', 'answered', 'waiting', 'quiet')]),
      opencodeQuestions: async sessionID => {
        asked.push(sessionID);
        return sessionID === 'waiting' ? [{ id: 'q', requestId: 'q', sessionID, questions: [] }] : [];
      },
      opencodeMessages: async sessionID => [
        { info: { id: 'm', sessionID, role: 'assistant', time: { created: 1 } }, parts: [] },
      ],
    });
    mount();
    await wait();
    // Mounting may have asked already; from here only the questions set off by the running set
    // count.
    asked.length = 0;
    // Both are marked as waiting, but the box has an open question for only one of them.
    for (const id of ['answered', 'waiting']) store().setChatAttention(id, 'question');
    // The entries without a usable session id have to be skipped without losing the valid one.
    await act(async () =>
      emit('onRunningSet', { sessions: [{ sessionId: 'waiting' }, {}, { sessionId: '' }] }),
    );
    // `quiet` is left out: it is neither marked as waiting nor running.
    expect(asked).toEqual(['answered', 'waiting']);
    // `answered` had its mark dropped and got no question back; `waiting` got its mark again from
    // the box's answer.
    expect(store().status.app).toMatchObject({
      0: { running: false, attention: false },
      1: { running: true, attentionKind: 'question' },
    });
    expect(Object.keys(store().liveRunning)).toEqual(['waiting']);

    const running = ['waiting', 'quiet'].map(sessionId => ({ sessionId }));
    // In the first round only the marked session is asked, though `quiet` now runs too. After
    // `beginRunConnection` the same frame makes the feed ask every running session, since waits
    // may have begun unheard.
    for (const expected of [['waiting'], ['waiting', 'quiet']]) {
      asked.length = 0;
      await act(async () => emit('onRunningSet', { sessions: running }));
      expect(asked).toEqual(expected);
      // Where nobody hears it, anybody may begin to wait.
      store().beginRunConnection();
    }
  });

  test.each([
    ['runs', [{ sessionId: 'asks' }], 'question'],
    ['is not known to run', [], null],
  ])('rejects no question of a session that %s, whatever stands last in it', async (_, sessions, mark) => {
    // Off while the feeds mount, so that the question first turns up in the answer to the running
    // set.
    let isAsking = false;
    const opencodeQuestionReject = vi.fn(async () => {});
    const { emit } = install({
      syncSnapshot: async () => snapshot([project('app', 'asks')]),
      opencodeQuestions: async sessionID =>
        isAsking ? [{ id: 'q', requestId: 'q', sessionID, questions: [] }] : [],
      // The user's message stands last here, which must not be taken as a reason to reject the
      // question.
      opencodeMessages: async sessionID => [{ info: { id: 'steering', sessionID, role: 'user' }, parts: [] }],
      opencodeQuestionReject,
    });
    mount();
    await wait();
    isAsking = true;
    store().setChatAttention('asks', 'question');
    await act(async () => emit('onRunningSet', { sessions }));
    expect(opencodeQuestionReject).not.toHaveBeenCalled();
    // The mark depends on whether the session runs: without a run the question is not shown as a
    // wait, but it isn't rejected either.
    expect(store().status.app?.[0]?.attentionKind).toBe(mark);
  });

  test('brings what the box says of each session up to date, but no older than a live frame', async () => {
    // Holds the resolver of the latest request, so the test decides when each answer arrives.
    let answer = (_: Record<string, WindowStatusRollup>) => {};
    const { emit } = install({
      // The feature has to be named in the box's version, or the feed doesn't ask for the rollups.
      apiVersion: async () => boxVersion('sessions-window-status-1'),
      sessionsWindowStatus: () => new Promise(resolve => (answer = resolve)),
    });
    mount();
    act(() => store().setConnectionState({ state: 'connected' }));
    await wait();
    await act(async () => answer({ a: rollup('question'), b: rollup('question') }));

    // Sets off a second read, which stays open while the live frame for `b` comes in.
    emit('onRunningSet', { sessions: [] });
    emit('onStreamEvent', { sub: 'windowStatus', sessionId: 'b', payload: rollup('permission') });
    // The late answer clears `a` and adds `c`, but `b` keeps the permission from its frame, which
    // is newer than the request.
    await act(async () => answer({ a: rollup(null), b: rollup(null), c: rollup('idle') }));
    expect(store().windowStatusBySession).toEqual({
      a: rollup(null),
      b: rollup('permission'),
      c: rollup('idle'),
    });
  });

  test('an older box is not asked for what it can’t tell', async () => {
    const sessionsWindowStatus = vi.fn(async () => ({}));
    const { emit } = install({
      apiVersion: async () => boxVersion(),
      sessionsWindowStatus,
    });
    mount();
    await wait();
    emit('onRunningSet', { sessions: [] });
    expect(sessionsWindowStatus).not.toHaveBeenCalled();
  });
});

test('pictures and widgets reach their message, and frames without one are dropped', async () => {
  const { emit } = install();
  mount();
  // Without a message id there is nowhere to show the picture, so the frame leaves no trace.
  emit('onMedia', { action: 'show', sessionID: 's1', path: '/a.png' });
  emit('onMedia', { action: 'begin', sessionID: 's1', messageID: 'm1', kind: 'video' });
  // Names no kind: the entry keeps the `video` from the frame that began it and gains the path.
  emit('onMedia', { action: 'show', sessionID: 's1', messageID: 'm1', path: '/a.mp4' });
  // An unknown action must not even create an empty entry for `m2`.
  emit('onMedia', { action: 'other', sessionID: 's1', messageID: 'm2' });
  // Widget frames spell their ids `sessionId` and `messageId`, unlike media frames with
  // `sessionID` and `messageID`.
  emit('onWidget', { action: 'show', sessionId: 's1', messageId: 'm1', url: '/w' });
  expect(store().inlineMedia).toMatchObject({
    s1: { m1: { state: 'ready', meta: { kind: 'video', path: '/a.mp4' } } },
  });
  expect(Object.keys(store().inlineMedia.s1 ?? {})).toEqual(['m1']);
  expect(store().inlineWidgets).toMatchObject({ s1: { m1: { state: 'ready', meta: { url: '/w' } } } });
});

test('an agent’s model switch goes to the open chat, else to the box', async () => {
  const modelPrefsSet = vi.fn(async () => undefined);
  const { emit } = install({ modelPrefsSet });
  mount();
  const model = { providerID: 'openai', modelID: 'gpt' };
  writeSessionAuto('s1', true);
  // Only the first switch finds an open chat. That one neither writes to the box nor touches the
  // automatic choice.
  applyModel.mockReturnValueOnce(true);
  emit('onAppControl', { action: 'switch-model', sessionId: 's1', ...model });
  expect([applyModel.mock.calls, readSessionAuto('s1')]).toEqual([[['s1', model]], true]);
  emit('onAppControl', { action: 'switch-model', sessionId: 's1', ...model });
  expect(modelPrefsSet.mock.calls).toEqual([[{ sessionId: 's1', selection: model }]]);
  // Storing a fixed model for the session also ends its automatic choice.
  expect(readSessionAuto('s1')).toBe(false);
});

test('updates are looked for on each connection, with the versions that run', async () => {
  const serverUpdateCheck = vi.fn(async () => ({ ok: true, available: true, version: '1.6.0' }));
  const { emit } = install({ serverUpdateCheck });
  mount();
  await wait();
  expect(serverUpdateCheck).not.toHaveBeenCalled();
  // The check waits for this state; mounting alone asks for nothing.
  act(() => store().setConnectionState({ state: 'connected' }));
  await wait();
  expect(store().updateTargets).toMatchObject([{ current: '1.5.0' }, { current: '1.4.0', available: true }]);
  emit('onServerUpdateAvailable', { version: '1.6.0' });
  expect(store().serverUpdatePrompt).toEqual({ version: '1.6.0', notesUrl: null });
  // One check came from the connection and one from the box's announcement.
  expect(serverUpdateCheck).toHaveBeenCalledTimes(2);
});

test('a release that the host has found by itself is offered, and looked at once', async () => {
  const autoUpdateCheck = vi.fn(async () => {
    // Mimics a host that announces the release again whenever it is asked. If each announcement
    // led to a check, the two would chase each other; the limit of five lets such a loop end and
    // the count below fail.
    if (autoUpdateCheck.mock.calls.length < 5) announce({ version: '1.6.0' });
    return { supported: true, available: true, version: '1.6.0' };
  });
  let announce = (_: { version: string }) => {};
  install({
    autoUpdateCheck,
    // Hands the feed's listener to the test, and to the check above, in place of the empty
    // function.
    onAutoUpdateAvailable: callback => {
      announce = callback;
      return () => {};
    },
  });
  mount();
  announce({ version: '1.6.0' });
  await wait();
  expect(store().updateTargets[0]).toMatchObject({ id: 'desktop', available: true });
  expect(autoUpdateCheck).toHaveBeenCalledTimes(1);
});

test.each([
  [{ autoPulled: true, localPath: '/home/me/Downloads/a.csv' }, [], '/home/me/Downloads/a.csv'],
  [{ autoPulled: true }, ['/box/a.csv'], '/home/me/fetched.csv'],
  [{ autoPulled: false, localPath: '/tmp/a.csv' }, ['/box/a.csv'], '/home/me/fetched.csv'],
])('of the files that agents hand over, %o fetches %o', async (told, fetched, localPath) => {
  // Gives back a path unlike any in the frames, so the toast shows whether the file was fetched or
  // the told path was used.
  const agentPullFile = vi.fn(async (_path: string) => '/home/me/fetched.csv');
  const { emit } = install({ agentPullFile });
  mount();
  await wait();
  useStore.setState({ allowAgentPush: true });
  await act(async () => emit('onAgentFileReady', { remotePath: '/box/a.csv', name: 'a.csv', ...told }));
  // A local path counts only together with `autoPulled`; if either is missing, the file is fetched
  // by its remote path.
  expect(agentPullFile.mock.calls.flat()).toEqual(fetched);
  expect(store().agentFileToast?.localPath).toBe(localPath);
});

test("the CTO's state is not put back by an answer that a frame has overtaken", async () => {
  const { emit } = install({
    // The timer passes its third argument to `answer`, so the read yields `active` after 100 ms of
    // fake time.
    ctoStateGet: () => new Promise(answer => setTimeout(answer, 100, { dot: 'active', needsYouCount: 0 })),
  });
  const { result } = mount();
  // Arrives while the read is still open and raises the feed's counter from 0 to 1. The answer
  // then finds that the count has changed and is dropped.
  act(() => emit('onCtoState', { dot: 'paused', needsYouCount: 0 }));
  await wait(100);
  expect(result.current.ctoState?.dot).toBe('paused');
});
