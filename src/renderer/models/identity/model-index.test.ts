/*
 * Runs `matchModel` over a table of ids against one small catalogue that all cases share. Each row
 * gives the endpoint's id, its facts, the expected catalogue ids and, where it matters, the
 * evidence. Adding an entry to the catalogue can therefore change the outcome of other rows.
 */
import { expect, test } from 'vitest';
import type { CatalogueEntry } from '../../../shared/catalogue.ts';
import { MODEL_HUB_HOST } from '../../rules/hosts.ts';
import { createModelIndex, type EndpointFacts } from './model-index.ts';

const QWEN = 'qwen2.5-coder-32b-instruct';
const SONNETS = ['claude-3-5-sonnet-20241022', 'claude-3-5-sonnet-latest'];

const index = createModelIndex([
  { id: 'gpt-4o', family: 'gpt-4o' },
  { id: 'gpt-4o-2024-08-06', family: 'gpt-4o' },
  { id: 'gpt-4o-mini' },
  null as unknown as CatalogueEntry,
  {
    id: QWEN,
    weights: [{ url: `https://${MODEL_HUB_HOST}/Qwen/Qwen2.5-Coder-32B-Instruct?x` }],
    limit: { context: 131_072 },
    modalities: { input: ['text'] },
  },
  ...SONNETS.map(id => ({ id, family: 'claude-sonnet' })),
  { id: 'o3' },
  { id: 'lab-2-north' },
  { id: 'lab-2-south' },
  { id: 'lab-2-east' },
]);

// The context limit is 131,072 × 1.025 = 134,348.8, so 134,000 passes and 140,000 doesn't. "lab-2"
// is five edits from "lab-2-east" and six from the others, while "lab-2-xxxth" is three from both
// north and south, so all three stay.
test.each<[string, EndpointFacts | undefined, string[], string?]>([
  ['GPT_4o', undefined, ['gpt-4o'], 'catalogue id'],
  ['claude-sonnet', undefined, SONNETS, 'model name'],
  ['Qwen/Qwen2.5-Coder-32B-Instruct-AWQ', undefined, [QWEN], 'weights repo qwen/qwen2-5-coder-32b-instruct'],
  ['openai/gpt-4o', {}, ['gpt-4o']],
  ['openai/gpt-4o', undefined, ['gpt-4o', 'gpt-4o-mini'], 'name and size match'],
  ['claude-3-5-sonnet', {}, [SONNETS[0]!]],
  ['qwen2.5-coder:32b', { context: 134_000 }, [QWEN]],
  ['qwen2.5-coder:32b', { context: 140_000 }, []],
  ['qwen2.5-coder:32b', { modalities: ['audio'] }, []],
  ['qwen2.5-coder:7b', {}, []],
  ['lab-2', {}, ['lab-2-east']],
  ['lab-2-xxxth', {}, ['lab-2-north', 'lab-2-south', 'lab-2-east']],
  ['sonnet-fast', {}, []],
  ['o3-2025', {}, []],
  ['constructor', {}, []],
])('%s with %j is %j', (id, facts, ids, evidence) => {
  const match = index.matchModel(id, facts);
  expect(match.candidates.map(entry => entry.id)).toEqual(ids);
  // The kind follows from the number of ids: none, one, or more.
  expect(match).toMatchObject({
    kind: ['none', 'exact'][ids.length] ?? 'ambiguous',
    ...(evidence && { evidence }),
  });
});
