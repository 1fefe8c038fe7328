/*
 * Drives the real store through its actions and checks the fields that result, with page storage
 * in memory, fake timers and a stubbed `api` object in place of the box. Payloads arrive either
 * directly through `applySyncPayload` or as answers to `refresh`, and several tests turn on the
 * order of the two. The store is one shared object, so each test starts by resetting it.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { projectWindow } from '../../../../test/support/projects.ts';
import type { InstalledApi } from '../../../shared/api.ts';
import type { Project, SyncPayload } from '../../../shared/workspace.ts';
import { clientToken, saveCredentials } from '../credentials.ts';
import { memoryStorage, type PageStorage, replacePageStorage } from '../page-storage.ts';
import { writeSavedActiveSession } from '../preferences.ts';
import { SNAPSHOT_KEY } from './snapshot.ts';
import { loadPersistedSnapshot, useStore } from './store.ts';

let storage: PageStorage;
const store = () => useStore.getState();

const install = (api: InstalledApi) => vi.stubGlobal('api', api);

beforeEach(() => {
  vi.useFakeTimers();
  storage = memoryStorage();
  replacePageStorage(storage);
  install({});
  // `sync.ts` keeps its pairing count, the missed cursor and the credentials flag outside the
  // store's fields, where `setState` can't reach them. Unpairing resets them, but it changes
  // fields too, so the replacement by the initial state has to come after it.
  store().clearPairing();
  // The second argument replaces the whole state; a merge would let keys survive that the initial
  // state lacks.
  useStore.setState(useStore.getInitialState(), true);
});

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/** "app 0 1* 2" is a project with three windows, the second being the multiplexer's own. */
const project = (text: string): Project => {
  // "app 0 1*" gives windows 0 and 1 with the sessions `app-0` and `app-1`. `parseInt` stops at
  // the star, which only marks window 1 as active and stays in its name.
  const [tmuxSession = '', ...windows] = text.split(' ');
  return {
    tmuxSession,
    defaultCwd: `/home/dev/${tmuxSession}`,
    windows: windows.map(window => ({
      index: Number.parseInt(window, 10),
      name: `window ${window}`,
      active: window.endsWith('*'),
      paneCurrentPath: '',
      opencodeSessionId: `${tmuxSession}-${Number.parseInt(window, 10)}`,
    })),
  };
};

const payload = (seq: number, changed: SyncPayload['changed'], gen = 'g'): SyncPayload => ({
  gen,
  seq,
  changed,
});

// Each name serves as run, number and project at once: "b1" is number 1 of run "b" with a project
// "b1". Within a run only a higher number is taken, so a4 after a5 is dropped. Another run starts
// counting anew, so b1 replaces a5, and a2 then replaces b1.
test.each([
  ['a5 a4', 'a5'],
  ['a5 a5', 'a5'],
  ['a5 a7 a6', 'a7'],
  ['a5 b1', 'b1'],
  ['a5 b1 a2', 'a2'],
  ['a5 b1 b1 b3 b2', 'b3'],
])('payloads %s leave the store at %s', (arriving, held) => {
  for (const name of arriving.split(' ')) {
    store().applySyncPayload(payload(Number(name.slice(1)), { projects: [project(name)] }, name.slice(0, 1)));
  }
  const { projects, syncGen, syncSeq } = store();
  expect([projects[0]?.tmuxSession, `${syncGen}${syncSeq}`]).toEqual([held, held]);
});

test('a payload that bears the held number is not applied again', () => {
  store().applySyncPayload(payload(5, { projects: [project('app 0')] }));
  // This list comes in without a number, so the cursor stays at 5. Were the second payload 5
  // applied, "new" would be gone and the length 1.
  store().applyProjects([project('app 0'), project('new 0')]);
  store().applySyncPayload(payload(5, { projects: [project('app 0')] }));
  expect(store().projects).toHaveLength(2);
});

test('of a malformed project list, what makes sense stays', () => {
  const app = project('app 0');
  // Covers one fault per level: null entries, a window listed twice, a name that isn't text,
  // children that aren't a list, and a project without `tmuxSession`. Only that last project and
  // the null are dropped whole; the others lose just the bad parts or get empty ones.
  const odd = [
    null,
    { ...app, windows: [null, ...app.windows, ...app.windows, { index: 1, name: {} }], tree: [null] },
    { tmuxSession: 'bare', tree: [{ key: 'k', kind: 'virtual', title: null, children: 7 }] },
    { windows: [] },
  ];
  store().applySyncPayload(payload(1, { projects: odd as never }));
  // An object is truthy and so gets as far as `applyProjects`, which refuses what isn't an array
  // and leaves the list from payload 1.
  store().applySyncPayload(payload(2, { projects: {} as never }));
  expect(store().projects).toMatchObject([
    {
      tmuxSession: 'app',
      windows: [app.windows[0], { index: 1, name: '', opencodeSessionId: null }],
      tree: [],
    },
    { tmuxSession: 'bare', windows: [], tree: [{ title: '', children: [] }] },
  ]);
});

test('a part that a payload lacks stays as it is', () => {
  store().applySyncPayload(
    payload(1, { projects: [project('app 0')], config: { cacheTtl: '1h' }, stale: true }),
  );
  store().applySyncPayload(payload(2, {}));
  expect(store()).toMatchObject({ boxStale: true, cacheTtl: '1h', projects: [{ tmuxSession: 'app' }] });
  // `stale` is taken when the key is present, not when it is truthy. Otherwise `false` could never
  // lift the mark.
  store().applySyncPayload(payload(3, { stale: false }));
  expect(store().boxStale).toBe(false);
});

test('odd configuration values become the defaults', () => {
  // Values aren't converted: the text '48' doesn't become the number 48 but gives way to the
  // default 24.
  const odd = { cacheTtl: '2h', theme: 'blue', uploadCleanupHours: '48', pinnedWindows: 'app/0' };
  store().applyConfig(odd as never);
  expect(store()).toMatchObject({
    loaded: true,
    cacheTtl: '5m',
    theme: 'system',
    uploadCleanupHours: 24,
    pinnedWindows: [],
  });
});

test('what the box sends again unchanged keeps its identity, so that its rows can rest', () => {
  const told = vi.fn();
  const list = () => [project('app 0 1*'), project('web 0')];
  store().applyProjects(list());
  const before = store().projects;
  const stop = useStore.subscribe(told);
  // `list()` builds new objects on each call, so only a comparison by value can keep the
  // subscriber quiet.
  store().applyProjects(list());
  expect(told).not.toHaveBeenCalled();

  const renamed = list();
  renamed[0]!.windows[1]!.name = 'renamed';
  // The new project in front moves the others one place along, so old and new must be matched by
  // what they are and not by position. The rename may replace window 1 of "app", but neither its
  // neighbour nor "web".
  store().applyProjects([project('new 0'), ...renamed]);
  stop();
  const [, app, web] = store().projects;
  expect(web).toBe(before[1]);
  expect(app?.windows[0]).toBe(before[0]?.windows[0]);
  expect(app?.windows[1]?.name).toBe('renamed');
});

// What was in view wins if it is still listed, even over the active window: `web/1` stays although
// `web 0*` is active. If only its window is gone, the project's active window is shown. If the
// project is gone, the saved window follows, and failing that the first window of the first
// project, as in `app/3`. A project without windows counts as window 0.
describe('after a new project list, the window in view', () => {
  // held: what was in view before; saved: the last run's session in page storage
  test.each([
    { held: 'web/1', saved: 'app/0', list: ['app 0*', 'web 0* 1'], shown: 'web/1' },
    { held: 'web/7', saved: null, list: ['app 0', 'web 0 1*'], shown: 'web/1' },
    { held: 'old/0', saved: 'web/1', list: ['app 0', 'web 0* 1'], shown: 'web/1' },
    { held: 'old/0', saved: 'web/9', list: ['app 3 4', 'web 0'], shown: 'app/3' },
    { held: null, saved: null, list: ['empty', 'app 0'], shown: 'empty/0' },
    { held: 'app/0', saved: 'app/0', list: [], shown: 'null/undefined' },
  ])('$held, saved $saved, in $list is $shown', ({ held, saved, list, shown }) => {
    const [name, index] = held?.split('/') ?? [];
    if (name) store().setActive({ project: name, window: Number(index) });
    const [project_, window] = saved?.split('/') ?? [];
    writeSavedActiveSession(project_ ? { project: project_, window: Number(window) } : null);
    store().applyProjects(list.map(project));
    const { activeProjectName, activeWindowByProject } = store();
    expect(`${activeProjectName}/${activeWindowByProject[activeProjectName ?? '']}`).toBe(shown);
    // The map has one entry for each listed project, so "old" must not linger in it.
    expect(Object.keys(activeWindowByProject)).toEqual(list.map(text => text.split(' ')[0]));
  });
});

describe('the chat in front', () => {
  const chat = (index: number, id: string) => projectWindow(index, id);
  const list = (name: string, ...windows: ReturnType<typeof chat>[]): Project[] => [
    { tmuxSession: name, defaultCwd: '', windows },
  ];
  const front = () => {
    const { missingFront, activeProjectName: name, activeWindowByProject } = store();
    return missingFront ? 'missing' : `${name}/${activeWindowByProject[name!]}`;
  };

  // The chat in front is "b" in window 1 of "app", and it is followed by its session, not by its
  // place. An unknown session in its window takes over from it, but "c" was known as the chat of
  // window 2, so finding "c" in window 1 means that "b" is missing.
  test.each([
    ['has another number', list('app', chat(0, 'b'), chat(1, 'c')), 'app/0'],
    ['has gone with the old name of its project', list('new', chat(0, 'a'), chat(1, 'b')), 'new/1'],
    ['has a fresh session in its window', list('app', chat(0, 'a'), chat(1, 'fresh')), 'app/1'],
    ['has one there, and its project a new name', list('new', chat(0, 'a'), chat(1, 'fresh')), 'new/1'],
    ['has left its number to a neighbour', list('app', chat(0, 'a'), chat(1, 'c')), 'missing'],
    ['is missing with all others', [], 'missing'],
  ])('stays there when it %s', (_, next, place) => {
    const before = list('app', chat(0, 'a'), chat(1, 'b'), chat(2, 'c'));
    store().applyProjects(before);
    store().setActive({ project: 'app', window: 1 });
    store().applyProjects(next);
    expect(front()).toBe(place);
    store().applyProjects(before);
    // After a takeover the fresh session is the one in front, and the old list lacks it. In the
    // other cases "b" is back where it was.
    const isCleared = next[0]?.windows[1]?.opencodeSessionId === 'fresh';
    expect(front()).toBe(isCleared ? 'missing' : 'app/1');
  });

  test.each([
    ['was closed before this start', [], 'app/0'],
    ['is closed after a start at which the box had no news', [payload(5, {})], 'missing'],
  ])('of the last run, which %s', (_, heard, place) => {
    const projects = list('app', chat(0, 'a'), chat(1, 'b'));
    storage.setItem(SNAPSHOT_KEY, JSON.stringify({ gen: 'g', seq: 5, boxId: 'box-a', projects, config: {} }));
    writeSavedActiveSession({ project: 'app', window: 1 });
    loadPersistedSnapshot('box-a');
    // Payload 5 bears the number that the snapshot holds, so nothing in it is applied, but it
    // tells that the box has been heard. From then on the list no longer counts as merely saved,
    // and a chat that disappears is reported missing instead of being passed over.
    for (const each of heard) store().applySyncPayload(each);
    store().applySyncPayload(payload(6, { projects: list('app', chat(0, 'a')) }));
    expect(front()).toBe(place);
  });

  test('is back in its window, which was listed without it, and maybe not at all, for a while', () => {
    const whole = list('app', chat(0, 'a'), chat(1, 'b'));
    store().applyProjects(whole);
    // The chat comes back straight away, after a list without any project, or after one without
    // its window. Each round begins by listing window 1 without a session.
    for (const between of [whole, [], list('app', chat(0, 'a'))]) {
      store().applyProjects(list('app', chat(0, 'a'), projectWindow(1)));
      store().setActive({ project: 'app', window: 1 });
      store().applyProjects(between);
      store().applyProjects(whole);
      expect(front()).toBe('app/1');
    }
  });

  test('gives way when its user has closed it', () => {
    store().applyProjects(list('app', chat(0, 'a'), chat(1, 'b')));
    store().setActive({ project: 'app', window: 1 });
    store().applyProjects(list('app', chat(0, 'a')));
    // The list alone would leave the front missing, as in the cases above. Only this call lets it
    // move on to another window.
    store().leaveClosed({ project: 'app', window: 1 });
    expect(front()).toBe('app/0');
  });
});

test('the first project clears empty drafts and spares what the user has put into one', () => {
  // The first and last drafts stay empty; the three between hold text, a send under way or a file,
  // so `slice(1, 4)` are those that must survive.
  const ids = [{}, { input: 'fix the login' }, { submitting: true }, { attachments: [{}] }, {}].map(patch => {
    const id = store().createDraft('new-project');
    store().updateDraft(id, patch as never);
    return id;
  });
  store().applyProjects([project('app 0')]);
  expect(store().drafts.map(({ id }) => id)).toEqual(ids.slice(1, 4));
  expect(store().activeDraftId).toBeNull();

  // Drafts are cleared only when the list goes from none to some, so it has to be emptied before
  // that can happen again. This time the active draft holds text and stays active.
  store().applyProjects([]);
  store().setActiveDraft(ids[1]!);
  store().applyProjects([project('app 0')]);
  expect(store().activeDraftId).toBe(ids[1]);
});

describe('the snapshot', () => {
  const config = { serverUrl: 'http://10.0.0.5', cacheTtl: '1h', theme: 'light' };
  const secrets = { boxToken: 'secret-1', groqApiKey: 'secret-2', openaiApiKey: 'secret-3' };
  const saved = () => JSON.parse(storage.getItem(SNAPSHOT_KEY) ?? 'null');

  test('is written once, a second after the last payload, without credentials', () => {
    const write = vi.spyOn(storage, 'setItem');
    // Payloads come at 0, 200 and 400 ms, and the loop ends at 600. Another 799 ms make 999 since
    // the last payload, so the write falls due with the final one.
    for (const seq of [1, 2, 3]) {
      store().applySyncPayload(
        payload(seq, { config: { ...config, ...secrets }, projects: [project(`p${seq} 0`)] }),
      );
      vi.advanceTimersByTime(200);
    }
    vi.advanceTimersByTime(799);
    expect(write).not.toHaveBeenCalled();
    vi.advanceTimersByTime(1);
    expect(write).toHaveBeenCalledOnce();
    expect(saved()).toMatchObject({ gen: 'g', seq: 3, config, projects: [{ tmuxSession: 'p3' }] });
    expect(storage.getItem(SNAPSHOT_KEY)).not.toContain('secret');
  });

  const sound = { gen: 'g', seq: 5, boxId: 'box-a', projects: [project('app 0')], config };

  // Each change is laid over a sound snapshot. `JSON.stringify` leaves out keys that are
  // undefined, so the last case really has no `projects`.
  test.each([
    ['of this box', {}, true],
    ['of no box in particular', { boxId: '' }, true],
    ['of another box', { boxId: 'box-b' }, false],
    ['with a broken cursor', { seq: '5' }, false],
    ['without a configuration', { config: null }, false],
    ['without projects', { projects: undefined }, false],
  ])('%s fills the store at the next start: %o gives %s', (_, change, isUsed) => {
    storage.setItem(SNAPSHOT_KEY, JSON.stringify({ ...sound, ...change }));
    saveCredentials({ brelo_server: 'https://box.example', brelo_token: 'token' });
    loadPersistedSnapshot('box-a');
    expect(store()).toMatchObject(
      isUsed
        ? {
            loaded: true,
            syncSeq: 5,
            boxStale: false,
            cacheTtl: '1h',
            boxToken: 'token',
            serverUrl: 'https://box.example',
          }
        : { loaded: false, syncSeq: null, projects: [] },
    );
    // A snapshot that can't be used is also removed from storage, while one that is used stays.
    expect(storage.getItem(SNAPSHOT_KEY) !== null).toBe(isUsed);
    if (!isUsed) return;
    vi.advanceTimersByTime(1000);
    // The write that follows a load carries the box's own ID, even where the snapshot named none.
    expect(saved().boxId).toBe('box-a');
  });

  test('has no credentials, so the first refresh fetches them, also when nothing has changed', async () => {
    storage.setItem(SNAPSHOT_KEY, JSON.stringify(sound));
    loadPersistedSnapshot('box-a');
    const configGet = vi.fn(async () => ({ ...config, ...secrets, cacheTtl: '5m' }));
    // The answer has no configuration, so the flag for lacking credentials stays up and `refresh`
    // asks for them separately. Only the two keys are taken from that: `cacheTtl` stays at the
    // snapshot's '1h' although the reply says '5m'.
    install({ syncSnapshot: async () => payload(5, {}), configGet });
    await store().refresh();
    // `refresh` doesn't wait for the keys. The second one gives them time to arrive and shows that
    // they aren't asked for twice.
    await store().refresh();
    const keys = { groqApiKey: 'secret-2', openaiApiKey: 'secret-3' };
    expect(store()).toMatchObject({ ...keys, cacheTtl: '1h' });
    expect(configGet).toHaveBeenCalledOnce();

    // An update that never settles leaves the store as it is before the box replies, and the keys
    // must already be safe there.
    install({ configUpdate: () => new Promise(() => {}) });
    void store().saveConfig({ theme: 'dark' });
    expect(store()).toMatchObject({ ...keys, theme: 'dark' });
  });

  test('is no ground to build a list on', async () => {
    const pinned = { ...sound, config: { pinnedWindows: ['app/0'] } };
    storage.setItem(SNAPSHOT_KEY, JSON.stringify(pinned));
    loadPersistedSnapshot('box-a');
    const configUpdate = vi.fn(async () => null as never);
    const config = { pinnedWindows: ['app/0', 'web/1'] };
    install({
      syncSnapshot: async () => payload(6, { config }),
      configGet: async () => config,
      configUpdate,
    });
    // The snapshot knows one pin and the box two. A list built on the snapshot would send `app/0`
    // and `app/2`, and so wipe out `web/1`.
    await store().togglePin('app/2');
    expect(configUpdate).toHaveBeenCalledWith({ pinnedWindows: ['app/0', 'web/1', 'app/2'] });
  });

  test('is gone after an unpair, with the pairing and all that the box told', async () => {
    saveCredentials({ brelo_server: 'https://box.example', brelo_token: 'token' });
    store().applySyncPayload(payload(1, { config: { ...config, ...secrets }, projects: [project('app 0')] }));
    store().setChatRunning('app-0', true);
    vi.advanceTimersByTime(1000);
    // Schedules another write, which is still waiting when the pairing is cleared and must not
    // bring the snapshot back.
    store().applySyncPayload(payload(2, {}));

    let answer = (_: SyncPayload) => {};
    install({
      syncSnapshot: () =>
        new Promise(resolve => {
          answer = resolve;
        }),
    });
    const late = store().refresh();
    store().clearPairing();
    // The answer belongs to a question from before the unpair. `refresh` noted the pairing count
    // when it asked, finds another one now and drops the payload.
    answer(payload(3, { projects: [project('app 0')], config: { ...config, ...secrets } }));
    await late;
    // Well past the one second that a write waits, so a leftover one would show in the storage.
    vi.advanceTimersByTime(5000);

    expect(storage.length).toBe(0);
    expect(clientToken()).toBeNull();
    expect(store()).toMatchObject({
      loaded: true,
      theme: 'light',
      serverUrl: '',
      boxToken: '',
      groqApiKey: '',
      syncSeq: null,
      projects: [],
      status: {},
      liveRunning: {},
    });
  });
});

test('a setting that is changed just after a pairing leads nowhere else', () => {
  const pairing = { serverUrl: 'https://box.example', boxId: 'box-a', boxToken: 'token' };
  store().applyPairing(pairing);
  install({ configUpdate: () => new Promise(() => {}) });
  // The pairing was merged into the held configuration, so changing the theme must carry server,
  // box and token along.
  void store().saveConfig({ theme: 'dark' });
  expect(store()).toMatchObject({ ...pairing, theme: 'dark' });
});

// Each entry answers one question, and null makes it fail. Change 6 arrives while the question is
// open and brings only the configuration. At 5 the answer's older theme is ignored, but its
// projects count, since no payload has told them yet.
test.each<[string, (number | null)[]]>([
  ['tells it too', [6]],
  ['is older', [5]],
  ['is lost', [null, 6]],
])(
  'a change that comes before the first list keeps nothing of it away when the answer %s',
  async (_, answers) => {
    const config = { theme: 'dark' };
    install({
      async syncSnapshot({ sinceSeq }) {
        store().applySyncPayload(payload(6, { config }));
        const seq = answers.shift();
        if (!seq) throw new Error('lost');
        const whole = { projects: [project('app 0')], config: seq === 6 ? config : { theme: 'light' } };
        // The whole comes only to a question without a cursor. After the lost answer the store
        // already holds 6, yet it must ask from the beginning again, or the projects would never
        // come.
        return payload(seq, sinceSeq === undefined ? whole : {});
      },
    });
    await store()
      .refresh()
      .catch(() => store().refresh());
    expect(store()).toMatchObject({ theme: 'dark', syncSeq: 6, projects: [{ tmuxSession: 'app' }] });
  },
);

test('what went by between two questions comes with the second answer, which a change has overtaken', async () => {
  store().applySyncPayload(payload(1, { config: { theme: 'light' }, projects: [project('app 0')] }));
  const answers: ((answer: SyncPayload) => void)[] = [];
  install({ syncSnapshot: () => new Promise(answer => answers.push(answer)) });
  // Both questions start from cursor 1. The first answer doesn't close the gap, because a later
  // question is still open.
  const questions = [store().refresh(), store().refresh()];
  answers[0]!(payload(1, {}));
  await questions[0];
  store().applySyncPayload(payload(4, { config: { theme: 'dark' } }));
  // Answer 3 arrives after change 4. The theme was told at 4 and stays dark, the projects were
  // last told at 1 and are taken, and the cursor stays at the higher 4.
  answers[1]!(payload(3, { config: { theme: 'light' }, projects: [project('web 0')] }));
  await questions[1];
  expect(store()).toMatchObject({ theme: 'dark', syncSeq: 4, projects: [{ tmuxSession: 'web' }] });
});

test('refresh asks for what came after the held cursor, and without a box for the host configuration', async () => {
  const syncSnapshot = vi.fn(async () => payload(9, { projects: [project('app 0')] }));
  install({ syncSnapshot });
  await store().refresh();
  await store().refresh();
  expect(syncSnapshot.mock.calls).toEqual([[{}], [{ sinceSeq: 9, sinceGen: 'g' }]]);

  // Without `syncSnapshot` only the configuration is read, so the projects stay as they were.
  install({ configGet: async () => ({ theme: 'dark' }) });
  await store().refresh();
  expect(store()).toMatchObject({ theme: 'dark', projects: [{ tmuxSession: 'app' }] });
});
