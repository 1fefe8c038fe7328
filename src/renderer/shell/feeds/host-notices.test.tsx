import { act, renderHook } from '@testing-library/react';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { installFake } from '../../../../test/support/fake-api.ts';
import { projectWindow } from '../../../../test/support/projects.ts';
import type { DesktopNotifyPayload } from '../../../shared/box-services.ts';
import type { BreloPreload, ScreenshotEvent } from '../../../shared/bridge.ts';
import { saveClientToken } from '../../foundation/credentials.ts';
import { memoryStorage, replacePageStorage } from '../../foundation/page-storage.ts';
import { useStore } from '../../foundation/store/store.ts';
import { useNotifications } from './notifications.ts';
import { usePairLinksFeed } from './pair-links.ts';
import { useScreenshotsFeed } from './screenshots.ts';

const TOKEN = 'a'.repeat(32);
const LINK = `brelo-dev://pair?box=${'b'.repeat(32)}&code=123456`;

const store = () => useStore.getState();
const setRoutinesView = vi.fn();

class FakeNotification {
  static permission = 'granted';
  static requestPermission = vi.fn(async () => 'granted');
  static shown: FakeNotification[] = [];
  onclick?: () => void;
  constructor(
    readonly title: string,
    readonly options: NotificationOptions,
  ) {
    FakeNotification.shown.push(this);
  }
}

/** The shell on a bridge whose notices the test sends by hand. */
function mount(bridge: Partial<BreloPreload> = {}) {
  let link: (url: string) => void = () => {};
  let screenshot: (event: ScreenshotEvent) => void = () => {};
  vi.stubGlobal('__breloPreload', {
    onPairLink: (callback: typeof link) => {
      link = callback;
      return () => {};
    },
    onScreenshotDetected: (callback: typeof screenshot) => {
      screenshot = callback;
      return () => {};
    },
    ...bridge,
  });
  const { emit } = installFake();
  renderHook(() => {
    useNotifications({ activeSessionId: 'seen', setRoutinesView });
    usePairLinksFeed();
    useScreenshotsFeed();
  });
  return {
    notify: (notice: Partial<DesktopNotifyPayload>) => emit('onDesktopNotify', notice),
    openLink: (url: string) => link(url),
    detect: (event: ScreenshotEvent) => act(async () => screenshot(event)),
  };
}

beforeEach(() => {
  vi.spyOn(console, 'info').mockImplementation(() => {});
  vi.stubGlobal('Notification', FakeNotification);
  FakeNotification.permission = 'granted';
  FakeNotification.shown = [];
  saveClientToken('');
  replacePageStorage(memoryStorage());
  useStore.setState(useStore.getInitialState(), true);
  store().applyProjects([
    { tmuxSession: 'app', defaultCwd: '', windows: [projectWindow(0, 'seen'), projectWindow(1, 'away')] },
  ]);
});
afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
  setRoutinesView.mockClear();
});

describe('a notification', () => {
  test.each([
    ['seen', true, 'granted', 0],
    ['seen', false, 'granted', 1],
    ['away', true, 'granted', 1],
    [undefined, true, 'granted', 1],
    ['away', false, 'denied', 0],
  ])('for session %s, window in focus: %s, permission %s: %i', (sessionId, focused, permission, count) => {
    vi.spyOn(document, 'hasFocus').mockReturnValue(focused);
    FakeNotification.permission = permission;
    mount().notify({ title: 'Done', sessionId });
    expect(FakeNotification.shown).toHaveLength(count);
  });

  test.each([
    [{ sessionId: 'away' }, 1, undefined],
    [{ sessionId: 'gone' }, 0, undefined],
    [{ sessionId: 'away', routineRunId: 'r1' }, 0, { page: 'open-run', runId: 'r1' }],
  ])('with %o leads back to where it came from', (notice, windowIndex, routine) => {
    mount().notify({ ...notice, tag: 't' });
    const [shown] = FakeNotification.shown;
    expect(shown).toMatchObject({ title: 'Brelo UI', options: { body: '', tag: 't' } });
    act(() => shown?.onclick?.());
    expect(store().activeWindowByProject).toEqual({ app: windowIndex });
    expect(setRoutinesView.mock.calls[0]?.[0]).toEqual(routine);
  });

  test('needs a permission, which is asked for while it is undecided', () => {
    mount();
    FakeNotification.permission = 'default';
    mount();
    expect(FakeNotification.requestPermission).toHaveBeenCalledOnce();
  });
});

describe('a pair link', () => {
  const tell = () => {
    const { pendingPairLink, pairLinkError, onboardingForced } = store();
    return { link: pendingPairLink, isRefused: pairLinkError !== null, onboardingForced };
  };

  test.each([
    ['valid', 'paired', LINK, { link: LINK, isRefused: false, onboardingForced: true }],
    ['broken', 'paired', 'brelo://pair', { link: null, isRefused: true, onboardingForced: true }],
    ['valid', 'unpaired', LINK, { link: LINK, isRefused: false, onboardingForced: false }],
    // The link has started the app, and the box hasn't answered yet.
    ['valid', 'paired and not loaded', LINK, { link: LINK, isRefused: false, onboardingForced: true }],
  ])('that is %s, on a page that is %s', (_, pairing, link, expected) => {
    if (pairing === 'paired') store().applyConfig({ boxToken: TOKEN });
    if (pairing === 'paired and not loaded') saveClientToken(TOKEN);
    mount().openLink(link);
    expect(tell()).toEqual(expected);
  });
});

describe('a screenshot', () => {
  const bytes = new Uint8Array([1, 2, 3]);

  test.each<[ScreenshotEvent, RegExp]>([
    [{ source: 'file', path: '/home/ann/Desktop/Shot 1.png' }, /^Shot 1\.png$/],
    [{ source: 'clipboard' }, /^screenshot-\d{13}\.png$/],
  ])('from %o waits for the composer', async (event, filename) => {
    const { detect } = mount({
      readLocalFile: async path => (path.endsWith('Shot 1.png') ? bytes : Promise.reject(new Error(path))),
      clipboardReadImage: async () => bytes,
    });
    await detect(event);
    expect(store().pendingScreenshots).toEqual([
      {
        id: expect.stringMatching(/^shot-\w+-\w{4}$/),
        filename: expect.stringMatching(filename),
        bytes,
        previewUrl: expect.stringMatching(/^blob:/),
      },
    ]);
  });

  test('that can’t be read is passed over, and a closed folder is reported', async () => {
    const { detect } = mount({ readLocalFile: () => Promise.reject(new Error('gone')) });
    await detect({ source: 'file', path: '/gone.png' });
    await detect({ source: 'clipboard' });
    expect([store().pendingScreenshots, store().appToasts]).toEqual([[], []]);
    await detect({ source: 'unavailable', reason: '' });
    expect(store().appToasts).toMatchObject([
      { tone: 'error', message: expect.stringMatching(/^Screenshot detection is off — the folder can't be/) },
    ]);
  });
});
