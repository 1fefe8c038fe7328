import { test } from 'vitest';
import { createModelIndex } from '../../src/renderer/models/identity/model-index.ts';
import { endpointEligibility } from '../../src/renderer/seats/accounts/account-rows.ts';
import { judge } from './measure.ts';

const name = (n: number) =>
  `${['coder', 'chat', 'vision', 'reasoner', 'mini'][n % 5]}-${n % 7}.${n % 3}-${n % 97}b`;

test('300 endpoint models against a catalogue of 3,000', () => {
  const catalogue = Array.from({ length: 3000 }, (_, n) => ({
    id: `maker-${'abcdefghijk'[n % 11]}/${name(n)}`,
    name: `Model ${n}`,
  }));
  // None is found by its id or its name, so each takes the longest way.
  const enabledModels = Array.from({ length: 300 }, (_, n) => `local/${name(7 * n)}-instruct`);
  const endpoint = { id: 'lab', name: 'Lab', baseURL: '', hasApiKey: false, enabledModels };
  // It runs once when the card opens, so there is no warming up.
  const times = Array.from({ length: 20 }, () => {
    const start = performance.now();
    endpointEligibility(endpoint, new Map(), createModelIndex(catalogue));
    return performance.now() - start;
  });
  judge('index built and every model judged', 100, times);
});
