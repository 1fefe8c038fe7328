/*
 * Plays the box and the sender for a ModelChoice: picks go out through a stubbed modelPrefsSet,
 * while follow, heed and applyRouted are called by hand where the app would call them from effects
 * or on sending. The assertions mostly read fields, above all modelOverride, which is what the
 * next prompt is sent with. A pick changes the fields at once and is settled later, when the box
 * has answered, so tests of that second step have to wait. The tests share the session 's', hence
 * the fresh storage before each one.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { modelCatalog, refreshModelCatalog } from '../foundation/model-catalog.ts';
import { memoryStorage, replacePageStorage } from '../foundation/page-storage.ts';
import { useStore } from '../foundation/store/store.ts';
import { readSessionAuto, writeSessionAuto } from '../models/session-choice.ts';
import { ModelChoice } from './model-choice.ts';

const opus = { providerID: 'anthropic', modelID: 'opus' };
const sonnet = { providerID: 'anthropic', modelID: 'sonnet' };
const boxDefault = { providerID: 'openai', modelID: 'gpt' };
/**
 * Resolves unless a test says otherwise, so the box normally accepts a pick.
 */
const modelPrefsSet = vi.fn(async () => {});

beforeEach(() => {
  replacePageStorage(memoryStorage());
  vi.stubGlobal('api', { modelPrefsSet });
  // Forgets the calls but keeps the resolving implementation; a later test asserts that there was
  // no call at all.
  modelPrefsSet.mockClear();
});

const begin = (told: ConstructorParameters<typeof ModelChoice>[1]) => new ModelChoice('s', told, boxDefault);

test('a picked model stands although the box still tells the old choice', () => {
  const model = begin({ kind: 'auto' });
  model.selectModel(sonnet);
  expect(modelPrefsSet).toHaveBeenLastCalledWith({ sessionId: 's', selection: sonnet });
  // The pick is still untold and differs from this report, so follow returns before it touches the
  // fields.
  model.follow({ kind: 'server-default' }, boxDefault);
  expect(model.fields.modelOverride).toEqual(sonnet);
  // The box now repeats sonnet, which clears untold. Only after that can the next report, opus, be
  // taken as newer.
  model.follow({ kind: 'model', model: sonnet }, boxDefault);
  model.follow({ kind: 'model', model: opus }, boxDefault);
  expect(model.fields.modelOverride).toEqual(opus);
});

test('what the box refuses gives way to what stood there, and what another device picks is followed', async () => {
  const modelPrefsGet = vi.fn(async () => ({ sessions: {} }));
  vi.stubGlobal('api', { modelPrefsSet, modelPrefsGet });
  // Puts the Auto mark into storage to match the told choice, because settling reads the choice
  // back from there.
  writeSessionAuto('s', true);
  const model = begin({ kind: 'auto' });
  modelPrefsSet.mockRejectedValueOnce(new Error('disk full'));
  model.selectModel(sonnet);
  await vi.waitFor(() => expect(model.fields.choice).toEqual({ kind: 'auto' }));
  // The refused pick must not leave the device's own mark changed: settle writes it again from the
  // choice that stood before.
  expect(readSessionAuto('s')).toBe(true);
  expect(useStore.getState().appToasts.at(-1)?.message).toMatch(/Couldn't change the model.*disk full/);

  // The box accepts the second pick but reports opus, which is neither the picked sonnet nor what
  // stood before, so settle follows it.
  modelPrefsGet.mockResolvedValue({ sessions: { s: opus } });
  model.selectModel(sonnet);
  await vi.waitFor(() => expect(model.fields.modelOverride).toEqual(opus));
});

test('on an older box, which keeps no choice, a model that is picked after Auto stands', async () => {
  writeSessionAuto('s', true);
  const model = begin({ kind: 'auto' });
  vi.stubGlobal('api', { modelPrefsSet, modelPrefsGet: async () => ({ sessions: {} }) });
  model.selectModel(sonnet);
  // Lets the pending promises finish first. Waiting for the expected value would pass at once, as
  // sonnet is already set before the box answers.
  await new Promise(resolve => setTimeout(resolve));
  expect(model.fields.modelOverride).toEqual(sonnet);
});

test('a model whose provider is disconnected comes back with it', async () => {
  const model = begin({ kind: 'model', model: opus });
  // The catalog calls a model's name id where a selection calls it modelID.
  const listed = ({ providerID, modelID }: typeof opus) => ({ providerID, id: modelID, name: modelID });
  model.heed([listed(boxDefault)]);
  // Opus is not listed, so the search goes on to the box's default. The choice keeps its kind,
  // which is what lets opus return further down.
  expect(model.fields).toMatchObject({ choice: { kind: 'model' }, modelOverride: boxDefault });
  // The default's as well: the box chooses.
  model.heed([listed(sonnet)]);
  expect(model.fields.modelOverride).toBeNull();
  model.heed([listed(boxDefault), listed(opus)]);
  expect(model.fields.modelOverride).toEqual(opus);
  // heed changes only the override. If it went through a pick, a provider's short absence would
  // overwrite the session's choice in the box.
  expect(modelPrefsSet).not.toHaveBeenCalled();

  // Nothing that is configured is there: the request names what the chip shows.
  vi.stubGlobal('api', { opencodeModels: async () => [], opencodeDefaultModel: async () => sonnet });
  refreshModelCatalog();
  await vi.waitFor(() => expect(modelCatalog().defaultModel).toEqual(sonnet));
  // With null the candidates are opus, nothing, sonnet; with the box's default they are opus, gpt,
  // sonnet. Either way the catalog's default is the first one listed.
  for (const configured of [null, boxDefault]) {
    const without = new ModelChoice('s', { kind: 'model', model: opus }, configured);
    without.heed([listed(sonnet)]);
    expect(without.fields.modelOverride).toEqual(sonnet);
  }
});

test('what the box repeats leaves the model alone that Auto has gone to', () => {
  const model = begin({ kind: 'auto' });
  expect(model.applyRouted(opus, 'strong at code')).toEqual(opus);
  // The default is a copy with the same values, so this also checks that defaults are compared by
  // content. A comparison by identity would see a new object in each report.
  model.follow({ kind: 'auto' }, { ...boxDefault });
  expect(model.fields).toMatchObject({ modelOverride: opus, routed: { incumbent: null } });
  model.applyRouted(sonnet, 'cheaper');
  // The second routing recorded opus as its incumbent, so undoing it picks opus as an explicit
  // choice and thereby ends Auto.
  model.undoRouted();
  expect(model.fields).toMatchObject({ choice: { kind: 'model', model: opus }, routed: null });
  expect(readSessionAuto('s')).toBe(false);
});

test('Auto picked after it has gone to a model makes the next prompt ask anew', () => {
  const model = begin({ kind: 'server-default' });
  model.selectAuto();
  // Auto has not gone to a model yet, so there is no earlier routing to discard.
  expect(model.pendingAutoUser).toBe(false);
  model.applyRouted(opus, 'strong at code');
  model.selectAuto();
  expect(model.pendingAutoUser).toBe(true);
});

test('an effort belongs to the chosen model, and under Auto to its own', () => {
  const model = begin({ kind: 'server-default' });
  expect(model.fields.modelOverride).toEqual(boxDefault);
  model.selectEffort({ ...opus, variant: 'high' });
  expect(model.fields.choice).toEqual({ kind: 'model', model: { ...opus, variant: 'high' } });
  // Without a variant the effort is dropped: the override is plain opus, not opus with 'high'.
  model.selectEffort(opus);
  expect(model.fields.modelOverride).toEqual(opus);

  model.selectAuto();
  model.selectEffort({ ...opus, variant: 'high' });
  // Auto has no model yet, so the effort has nothing to attach to and is ignored.
  expect(model.fields.modelOverride).toBeNull();
  model.applyRouted(sonnet, 'cheaper');
  // Under Auto only 'high' is taken from this argument; its model, opus, gives way to the routed
  // sonnet.
  model.selectEffort({ ...opus, variant: 'high' });
  expect(model.fields).toMatchObject({
    choice: { kind: 'auto' },
    modelOverride: { ...sonnet, variant: 'high' },
  });
  // The effort set under Auto outlasts the change of model, because applyRouted copies the variant
  // from the current override.
  expect(model.applyRouted(opus, 'strong at code')).toEqual({ ...opus, variant: 'high' });
});
