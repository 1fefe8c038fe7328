/*
 * Exercises the store's actions for windows, drafts, model opt-in and toasts through the real
 * store, with only the installed api stubbed. The tests share that one store, so before each of
 * them its state goes back to the initial one and the page storage is replaced by a new one in
 * memory.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { InstalledApi } from '../../../shared/api.ts';
import { memoryStorage, replacePageStorage } from '../page-storage.ts';
import { readSavedActiveSession } from '../preferences.ts';
import { useStore } from './store.ts';

const store = () => useStore.getState();
const install = (api: InstalledApi) => vi.stubGlobal('api', api);
const toasts = () => store().appToasts.map(({ tone, message }) => `${tone ?? 'plain'}: ${message}`);

beforeEach(() => {
  replacePageStorage(memoryStorage());
  // True replaces the whole state instead of merging, so no key added by an earlier test survives.
  useStore.setState(useStore.getInitialState(), true);
});

afterEach(() => vi.unstubAllGlobals());

test('a window that is opened is the active one, the latest and the one for the next start', async () => {
  install({ tmuxSelectWindow: () => Promise.reject(new Error('box is away')) });
  const draft = store().createDraft('new-project');
  expect(store().activeDraftId).toBe(draft);
  for (let window = 0; window < 65; window += 1) store().setActive({ project: 'app', window });
  // The box refuses and the caller hears of it, yet window 3 has to be the active one below.
  await expect(store().activateWindow({ project: 'app', window: 3 })).rejects.toThrow('box is away');

  const { activeWindowByProject, recentWindows, activeDraftId, navSeq } = store();
  // One step for the draft, 65 for the windows and one for the failed activation make 67.
  expect({ activeWindowByProject, activeDraftId, navSeq }).toEqual({
    activeWindowByProject: { app: 3 },
    activeDraftId: null,
    navSeq: 67,
  });
  expect(recentWindows.slice(0, 2)).toEqual(['app/3', 'app/64']);
  // Of windows 0 to 64 the cap of 64 drops app/0; opening 3 again moves it to the front without a
  // second entry.
  expect([recentWindows.length, recentWindows.at(-1)]).toEqual([64, 'app/1']);
  await expect.poll(readSavedActiveSession).toEqual({ project: 'app', window: 3 });
});

test('a dismissed draft gives way to a new-project draft before any other', () => {
  useStore.setState({ worktreePerSession: true });
  const [inApp, fresh, last] = [
    store().createDraft({ project: 'app' }),
    store().createDraft('new-project'),
    store().createDraft({ project: 'app' }),
  ];
  // The new-project draft starts in ~ and wants no worktree, even with worktreePerSession on.
  expect(store().drafts.map(({ cwd, wantWorktree }) => [cwd, wantWorktree])).toEqual([
    ['', true],
    ['~', false],
    ['', true],
  ]);
  // With last gone, fresh wins over the older inApp; then inApp is left, then none.
  const active = [last, fresh, inApp].map(id => {
    store().dismissDraft(id!);
    return store().activeDraftId;
  });
  expect(active).toEqual([fresh, inApp, null]);
});

test.each([
  [{ ok: true, message: 'Enabled.' }, 'plain: Enabled.'],
  [{ ok: true, message: 'Enabled later.', outcome: 'queued' }, 'error: Enabled later.'],
  [{ ok: false, message: 'No such model.' }, 'error: No such model.'],
  [new Error('no answer'), "error: Couldn't enable the model — no answer"],
])('opting in to a model, answered %o, says "%s"', async (answer, said) => {
  install({
    modelsOptIn: async () => {
      if (answer instanceof Error) throw answer;
      return answer;
    },
  });
  await store().optInModel('a/b');
  expect(toasts()).toEqual([said]);
});

test('five toasts are kept, and one id dismisses all that carry it', () => {
  for (const message of ['1', '2', '3']) store().pushAppToast({ message });
  // A shared id replaces nothing: all three are kept, and '1' drops out as the sixth.
  for (const message of ['4', '5', '6']) store().pushAppToast({ message, id: 'same' });
  expect(store().appToasts.map(({ message }) => message)).toEqual(['2', '3', '4', '5', '6']);
  store().dismissAppToast('same');
  expect(store().appToasts.map(({ message }) => message)).toEqual(['2', '3']);
});
