import { afterEach, beforeEach, expect, test, vi } from 'vitest';

const page = globalThis as { api?: unknown };
let catalog: typeof import('./model-catalog.ts');

beforeEach(async () => {
  vi.resetModules();
  catalog = await import('./model-catalog.ts');
});
afterEach(() => void delete page.api);

const settled = () => new Promise(resolve => setTimeout(resolve));
const models = [{ providerID: 'a', id: 'm', name: 'M' }];

test('a half that fails keeps what was known, and one load runs at a time', async () => {
  const opencodeModels = vi.fn().mockResolvedValueOnce(models).mockRejectedValue(new Error('offline'));
  const opencodeDefaultModel = vi.fn().mockResolvedValue(null);
  page.api = { opencodeModels, opencodeDefaultModel };
  catalog.refreshModelCatalog();
  catalog.refreshModelCatalog();
  await settled();
  expect(opencodeModels).toHaveBeenCalledTimes(1);
  expect(catalog.modelCatalog()).toEqual({ models, defaultModel: null });

  const defaultModel = { providerID: 'a', modelID: 'm' };
  opencodeDefaultModel.mockResolvedValue(defaultModel);
  catalog.refreshModelCatalog();
  await settled();
  expect(catalog.modelCatalog()).toEqual({ models, defaultModel });
});

test('without a box there is nothing to load', async () => {
  page.api = {};
  catalog.refreshModelCatalog();
  await settled();
  expect(catalog.modelCatalog()).toEqual({ models: null, defaultModel: null });
});
