/*
 * Runs the migration on an in-memory storage with fake box calls, then compares the keys left
 * behind with the calls made. Each test starts with a storage of its own, and a second run in the
 * same test plays the next start of the app. Together the tests fix what moves, what stays, and
 * that a failure halfway loses nothing.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { installFake } from '../../../test/support/fake-api.ts';
import { memoryStorage, type PageStorage, replacePageStorage } from '../foundation/page-storage.ts';
import { migrateModelPrefs } from './migrate-prefs.ts';

let storage: PageStorage;
beforeEach(() => {
  storage = memoryStorage();
  replacePageStorage(storage);
});
afterEach(() => {
  replacePageStorage(undefined);
  vi.unstubAllGlobals();
});

/**
 * Strings go in raw: through JSON.stringify, 'auto' would gain quotes and no longer be the old
 * format.
 */
const fill = (entries: Record<string, unknown>) => {
  for (const [key, value] of Object.entries(entries)) {
    storage.setItem(key, typeof value === 'string' ? value : JSON.stringify(value));
  }
};
const keys = () => Array.from({ length: storage.length }, (_, index) => storage.key(index)).sort();

const model = { providerID: 'p', modelID: 'm', variant: 'high' };
const MARKER = 'brelo:model-prefs:migrated';

test('each old choice moves to its new place, once, and what is none stays', async () => {
  // None is an old choice, each for another reason: broken JSON, no modelID, an empty session id,
  // no session part, another ending.
  const strange = {
    'brelo:chat:s3:model': 'not json',
    'brelo:chat:s4:model': { providerID: 'p' },
    'brelo:chat::model': 'auto',
    'brelo:chat:model': 'auto',
    'brelo:chat:s1:plan': '1',
  };
  // The session id 'a:b' holds a colon itself, and the extra note must not reach the box.
  fill({ 'brelo:chat:s1:model': 'auto', 'brelo:chat:a:b:model': { ...model, note: 1 }, ...strange });
  const modelPrefsSeed = vi.fn(async () => undefined);
  const modelPrefsSet = vi.fn(async () => undefined);
  installFake({ modelPrefsSeed, modelPrefsSet });
  await migrateModelPrefs();

  expect(modelPrefsSeed.mock.calls).toEqual([[{ sessions: { 'a:b': model } }]]);
  expect(modelPrefsSet.mock.calls).toEqual([[{ sessionId: 's1', selection: null }]]);
  expect(keys()).toEqual([...Object.keys(strange), 'brelo:model-auto:s1', MARKER].sort());

  // The marker is set by now, so even a valid old key is left alone and the seed count stays at
  // one.
  fill({ 'brelo:chat:s5:model': model });
  await migrateModelPrefs();
  expect(modelPrefsSeed).toHaveBeenCalledOnce();
});

test('a model leaves this device only when the box has taken it, and a later pick is not undone', async () => {
  fill({ 'brelo:chat:s1:model': 'auto', 'brelo:chat:s2:model': model });
  // The first run fails after 'auto' has moved: s2 keeps its old key and no marker is written.
  const modelPrefsSeed = vi.fn().mockRejectedValueOnce(new Error('offline')).mockResolvedValue(undefined);
  installFake({ modelPrefsSeed });
  await migrateModelPrefs();
  expect(keys()).toEqual(['brelo:chat:s2:model', 'brelo:model-auto:s1']);

  // Stands for a later pick in s1. The second run must not write the key again, and can't, as the
  // old 'auto' key went in the first run.
  storage.removeItem('brelo:model-auto:s1');
  await migrateModelPrefs();
  expect(keys()).toEqual([MARKER]);
});
