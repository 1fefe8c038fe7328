/*
 * Drives useUpdateFlows as a user and a box would, against the real store and a mocked window API.
 * openFlows fills the store, renders the hook and returns the events that a test can fire: a box
 * back as another version, a finished download, a confirmed "update all". The tests then check the
 * hook's result, the store and the API calls. Store and mocks are shared, so they are reset before
 * each test.
 */
import { act, renderHook } from '@testing-library/react';
import { beforeEach, expect, test, vi } from 'vitest';
import type { ServerUpdateCheck, UpdateTarget } from '../../shared/box-services.ts';
import { writingAt } from '../composer/writing.ts';
import { setWindowApi } from '../foundation/api.ts';
import { initialFields } from '../foundation/store/initial.ts';
import { useStore } from '../foundation/store/store.ts';
import { holdWindow } from '../foundation/unsent.ts';
import { keepWriting } from '../foundation/writing.ts';
import type { CompatibilityCard } from './compatibility.ts';
import { useUpdateFlows } from './use-update-flows.ts';

const target = (id: string, disruption: UpdateTarget['disruption']): UpdateTarget => ({
  id,
  label: id,
  current: '1.0.0',
  latest: '1.1.0',
  available: true,
  ok: true,
  manual: false,
  disruption,
});
const DESKTOP = target('desktop', 'app-restart');
const SERVER = target('server', 'reconnect');
const CODEX = target('codex', 'none');

/**
 * Only serverVersion varies, because a change of it is how the hook learns that the box has come
 * back updated.
 */
const card = (serverVersion: string): CompatibilityCard => ({
  clientVersion: '1.5.0',
  serverVersion,
  serverMinClient: null,
  variant: 'match',
  dismissed: false,
  dismiss: () => {},
  showCard: false,
});

/**
 * The download resolves without setting an update prompt, so each test decides through
 * downloaded() when the app's update is ready.
 */
const api = {
  serverUpdateApply: vi.fn(async (): Promise<{ ok: boolean; error?: string }> => ({ ok: true })),
  serverCliUpdate: vi.fn(async () => ({ ok: true })),
  autoUpdateDownload: vi.fn(async () => {}),
  autoUpdateInstall: vi.fn(async () => {}),
};
/**
 * This is the getter itself, so every store() call reads the current state.
 */
const store = useStore.getState;

beforeEach(() => {
  vi.clearAllMocks();
  useStore.setState(initialFields());
  // Some tests install an API with an extra serverUpdateCheck; this puts the plain one back.
  setWindowApi(api);
});

function openFlows(targets: UpdateTarget[]) {
  const rereadVersions = vi.fn();
  store().setUpdateTargets(targets);
  const hook = renderHook(({ version }) => useUpdateFlows({ card: card(version), rereadVersions }), {
    initialProps: { version: '1.5.0' },
  });
  // flows is the live result holder. Read flows.current anew after each step, since its callbacks
  // belong to the render that made them.
  return {
    flows: hook.result,
    unmount: hook.unmount,
    /** The box is back as another version. */
    land: () => hook.rerender({ version: '1.6.0' }),
    downloaded: () => act(() => store().setUpdatePrompt({ version: '1.6.0' })),
    // Two separate acts are needed: answer reads the question from its own render, so the question
    // must be rendered first. A single tool starts on the first click, and answer then finds no
    // question and does nothing.
    updateAll: async () => {
      act(() => hook.result.current.onBannerAction());
      await act(async () => hook.result.current.answer(true));
    },
  };
}

// The install needs the box's step done and an update prompt. land supplies the first and
// downloaded the second, so either order must end in one restart.
test.each([
  ['the box first', ['land', 'downloaded']],
  ['the download first', ['downloaded', 'land']],
] as const)('update all restarts the app last, once: %s', async (_, [first, second]) => {
  // The last comment of a review has gone.
  keepWriting('review', []);
  const { flows, updateAll, ...events } = openFlows([DESKTOP, SERVER]);
  await updateAll();
  expect(api.autoUpdateDownload).toHaveBeenCalled();
  expect(flows.current.boxUpgrading).toBe(true);

  events[first]();
  expect(api.autoUpdateInstall).not.toHaveBeenCalled();
  events[second]();
  expect(flows.current).toMatchObject({ boxUpgrading: false, desktopRestarting: true });
  // The debt is cleared before the first install, so another prompt finds nothing owed.
  events.downloaded();
  expect(api.autoUpdateInstall).toHaveBeenCalledTimes(1);
});

test.each([
  [
    'whoever is writing',
    () => {
      writingAt('s').setState({ input: 'Half a sentence' });
      return () => writingAt('s').setState({ input: '' });
    },
  ],
  [
    'words on their way to the box',
    () => {
      // The promise runs its callback at once, so arrive is already the real resolver when it is
      // returned. The window stays held until it is called.
      let arrive = () => {};
      void holdWindow(new Promise<void>(resolve => (arrive = resolve)));
      return arrive;
    },
  ],
])('the restart waits for %s, and for its user’s word', async (_, begin) => {
  const end = begin();
  const { flows, updateAll, downloaded } = openFlows([DESKTOP]);
  await updateAll();
  // The held text turns the restart into restartDue, which the banner then offers.
  await act(async () => downloaded());
  expect(api.autoUpdateInstall).not.toHaveBeenCalled();
  expect(flows.current.banner?.actionLabel).toBe('Restart to update');
  end();
  // This click restarts directly: with restartDue set, isTextHeld isn't asked again.
  await act(async () => flows.current.onBannerAction());
  expect(api.autoUpdateInstall).toHaveBeenCalledOnce();
});

test('a download that outlasts the box’s update is still shown as running', async () => {
  let finish = () => {};
  // The open promise keeps the download running past the box's landing. Ending the box's update
  // then marks "desktop" as updating instead of clearing the mark, which keeps inFlight true.
  api.autoUpdateDownload.mockReturnValueOnce(new Promise(resolve => (finish = resolve)));
  const { flows, updateAll, land } = openFlows([DESKTOP, SERVER]);
  await updateAll();
  land();
  expect(flows.current).toMatchObject({ boxUpgrading: false, inFlight: true });
  await act(async () => finish());
  expect(flows.current.inFlight).toBe(false);
});

// Only a started "update all" makes the hook owe an install. A download run on its own leaves that
// unset, so its prompt has no effect.
test('a download that nobody armed, or a question answered with no, restarts nothing', async () => {
  const { flows, downloaded } = openFlows([DESKTOP, SERVER]);
  act(() => flows.current.onBannerAction());
  expect(flows.current.question).not.toBeNull();
  act(() => flows.current.answer(false));
  await act(async () => flows.current.runDesktopDownload());
  downloaded();
  expect(api.serverUpdateApply).not.toHaveBeenCalled();
  expect(api.autoUpdateInstall).not.toHaveBeenCalled();
});

test('an install that fails is told instead of restarting for ever', async () => {
  api.autoUpdateInstall.mockRejectedValueOnce(new Error('The update is damaged.'));
  const { flows, updateAll, downloaded } = openFlows([DESKTOP]);
  await updateAll();
  downloaded();
  // The rejection is handled after downloaded() has returned, hence the wait.
  await vi.waitFor(() => expect(flows.current.desktopRestarting).toBe(false));
  expect(flows.current.banner).toMatchObject({ text: 'Update failed: The update is damaged.' });
});

// The last column is the expected banner text. Null stands for a box that is still waited for: an
// HTTP 502 counts as the connection lost to the restart, not as a refusal.
test.each<[string, () => Promise<{ ok: boolean; error?: string }>, string | null]>([
  ['restarts before it answers', () => Promise.reject(new Error('HTTP 502')), null],
  ['refuses', async () => ({ ok: false, error: 'Jobs are running.' }), 'Update failed: Jobs are running.'],
  ['refuses without a word', async () => ({ ok: false }), 'Update failed: Server update failed'],
  [
    'fails',
    () => Promise.reject(new Error('self-update: fetch failed')),
    'Update failed: self-update: fetch failed',
  ],
])('the update of a box that %s', async (_, answer, failure) => {
  api.serverUpdateApply.mockImplementationOnce(answer);
  // With no targets on offer, a banner can come only from the failure.
  const { flows } = openFlows([]);
  act(() => flows.current.askServerUpdate());
  await act(async () => flows.current.answer(true));
  expect(flows.current.boxUpgrading).toBe(failure === null);
  expect(flows.current.banner?.text ?? null).toBe(failure);
});

test('a box that never comes back is given up after ten minutes, without a restart of the app', async () => {
  // Fake timers have to be in place before the update starts, or the hook would set its limit on
  // the real clock.
  vi.useFakeTimers();
  const { flows, updateAll, downloaded } = openFlows([DESKTOP, SERVER]);
  await updateAll();
  downloaded();
  // 599,999 ms plus 1 ms makes exactly the limit of 600,000 ms.
  act(() => vi.advanceTimersByTime(599_999));
  expect(flows.current.boxUpgrading).toBe(true);
  act(() => vi.advanceTimersByTime(1));
  expect(flows.current).toMatchObject({ boxUpgrading: false, inFlight: false, banner: { tone: 'accent' } });
  // Giving up ends the box's update without marking its step as done, so the finished download
  // still doesn't restart the app.
  expect(api.autoUpdateInstall).not.toHaveBeenCalled();
  vi.useRealTimers();
});

test('a single tool is updated at once, and a retry that works leaves no failure behind', async () => {
  api.serverCliUpdate.mockRejectedValueOnce(new Error('npm failed'));
  const { flows } = openFlows([CODEX]);
  await act(async () => flows.current.onBannerAction());
  expect(store().targetUpdateErrors).toEqual({ codex: 'npm failed' });
  await act(async () => flows.current.onBannerAction());
  expect(api.serverCliUpdate).toHaveBeenCalledTimes(2);
  // Starting an update sets the target's error to null and keeps the key, so the entry is null
  // rather than absent.
  expect(store()).toMatchObject({ targetUpdateErrors: { codex: null }, updatingTargetId: null });
});

test('a tool that was updated is not offered again while the box is asked what is left', async () => {
  let tell = (_: ServerUpdateCheck) => {};
  // The check stays open until the test calls tell. Until then the tool is still marked as
  // updating, and the second click returns early.
  setWindowApi({ ...api, serverUpdateCheck: () => new Promise(resolve => (tell = resolve)) });
  const { flows } = openFlows([CODEX]);
  await act(async () => flows.current.onBannerAction());
  await act(async () => flows.current.onBannerAction());
  expect(api.serverCliUpdate).toHaveBeenCalledTimes(1);
  await act(async () => tell({ ok: true, available: false, version: null, targets: [] }));
  expect(flows.current).toMatchObject({ inFlight: false, banner: null });
});

// The second column is the version the box reports on the recheck, against 1.0.0 in the offer.
// 1.1.0 differs, so nothing is run; 1.0.0 matches, so the update runs once even though available
// is false.
test.each([
  ['that another device has made since it was offered ends no turns again', '1.1.0', 0],
  ['goes ahead though the box offers none for the moment', '1.0.0', 1],
])('an update %s', async (_, current, updates) => {
  const engine: UpdateTarget = { ...CODEX, id: 'opencode', disruption: 'ends-turns' };
  const targets = [{ ...engine, current, available: false }];
  const check = { ok: true, available: false, version: null, targets };
  setWindowApi({ ...api, serverUpdateCheck: async () => check });
  const { flows } = openFlows([engine]);
  await act(async () => flows.current.onBannerAction());
  await act(async () => flows.current.answer(true));
  await vi.waitFor(() => expect(flows.current).toMatchObject({ inFlight: false, banner: null }));
  expect(api.serverCliUpdate).toHaveBeenCalledTimes(updates);
});

// The desktop's message takes its name from DESKTOP_FIXED, not from the label of the target, which
// is "desktop" here.
test.each([
  [CODEX, api.serverCliUpdate, "Couldn't update codex: no room"],
  [DESKTOP, api.autoUpdateDownload, "Couldn't update Brelo Desktop: no room"],
])('a failure of $id is told to whoever began it from the bar', async (offered, call, message) => {
  call.mockRejectedValueOnce(new Error('no room'));
  await openFlows([offered]).updateAll();
  await vi.waitFor(() => expect(store().appToasts).toMatchObject([{ tone: 'error', message }]));
});

test('an update of the box that nobody follows any more leaves no mark for the next window', async () => {
  const { updateAll, unmount } = openFlows([SERVER]);
  await updateAll();
  unmount();
  // The second hook opens on the same store without a reset, so it would see a mark that the
  // unmount had left behind.
  expect(openFlows([]).flows.current.inFlight).toBe(false);
});
