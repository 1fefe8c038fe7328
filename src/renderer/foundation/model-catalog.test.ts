/*
 * Runs the model catalog against a fake `api` on the global object: each test sets the calls it
 * offers, asks for a refresh, waits with `settled` and compares what the catalog holds. The module
 * is imported anew before each test, so nothing loaded in one is known in the next.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';

const page = globalThis as { api?: unknown };
let catalog: typeof import('./model-catalog.ts');

beforeEach(async () => {
  vi.resetModules();
  catalog = await import('./model-catalog.ts');
});
afterEach(() => void delete page.api);

/**
 * A timer fires after the promise callbacks already queued, so replies that are ready have been
 * dealt with by then.
 */
const settled = () => new Promise(resolve => setTimeout(resolve));
const models = [{ providerID: 'a', id: 'm', name: 'M' }];

test('a half that fails keeps what was known', async () => {
  // Answers once and fails from then on, so the second refresh gets a new default model but no
  // models.
  const opencodeModels = vi.fn().mockResolvedValueOnce(models).mockRejectedValue(new Error('offline'));
  const opencodeDefaultModel = vi.fn().mockResolvedValue(null);
  page.api = { opencodeModels, opencodeDefaultModel };
  catalog.refreshModelCatalog();
  await settled();
  expect(catalog.modelCatalog()).toEqual({ models, defaultModel: null });

  const defaultModel = { providerID: 'a', modelID: 'm' };
  opencodeDefaultModel.mockResolvedValue(defaultModel);
  catalog.refreshModelCatalog();
  await settled();
  expect(catalog.modelCatalog()).toEqual({ models, defaultModel });
});

test('changes that are told while a load runs cause one more, after it', async () => {
  const replies: ((models: unknown) => void)[] = [];
  const opencodeModels = () => new Promise(resolve => replies.push(resolve));
  page.api = { opencodeModels, opencodeDefaultModel: async () => null };
  // The first notice starts a load that hangs until its reply is given; the other two together add
  // one load, not two.
  for (let notice = 0; notice < 3; notice++) catalog.refreshModelCatalog();
  await settled();
  expect(replies).toHaveLength(1);

  replies[0]!([]);
  await settled();
  // This second request exists only once the first has been answered and `settled` has passed.
  replies[1]!(models);
  await settled();
  expect(replies).toHaveLength(2);
  expect(catalog.modelCatalog().models).toEqual(models);
});

test('without a box there is nothing to load', async () => {
  page.api = {};
  catalog.refreshModelCatalog();
  await settled();
  // `null` tells models that were never loaded from an empty list.
  expect(catalog.modelCatalog()).toEqual({ models: null, defaultModel: null });
});
