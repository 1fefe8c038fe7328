/*
 * Checks what an account row says and which control it falls back to. `accounts` makes an
 * `Accounts` that is empty except where a test fills it in, `endpoint` makes a custom endpoint
 * with the given models, and `matcher` is an index that holds the single model `known`. The first
 * test sends a table of declarations through `buildAccountRows` and compares the help line; the
 * second takes the built rows on to `fallbackRowState`.
 */
import { expect, test } from 'vitest';
import type { DeclaredModel } from '../../../shared/catalogue.ts';
import { createModelIndex } from '../../models/identity/model-index.ts';
import { type Accounts, buildAccountRows, fallbackRowState, mapOf } from './account-rows.ts';

const matcher = createModelIndex([{ id: 'known', family: 'sonnet' }]);
const endpoint = (id: string, enabledModels: string[]) => ({
  id,
  name: id,
  baseURL: '',
  hasApiKey: false,
  enabledModels,
});
const accounts = (more: Partial<Accounts>): Accounts => ({
  statuses: [],
  endpoints: [],
  health: new Map(),
  probeKeys: new Map(),
  modelHealth: new Map(),
  declared: new Map(),
  ...more,
});

// A case is the enabled models, their declarations and the end of the help line. In the last one
// 'free' yields no price text, so the second model's 0.075 is shown, rounded to $0.08, with the
// undeclared output as $0.00.
test.each<[string[], Record<string, DeclaredModel>, string]>([
  [[], {}, 'Auto needs: which model, what it costs, whether it caches, and how it compares'],
  [['known'], {}, 'Auto needs: what it costs, and whether it caches'],
  [['known'], { 'lab/known': { price: { input: 3 } } }, 'Auto needs: whether it caches'],
  [['odd'], { 'lab/odd': { catalogId: 'unlisted', price: 'free' } }, 'declared'],
  [
    ['known', 'odd'],
    {
      'lab/known': { price: 'free' },
      'lab/odd': { catalogId: 'known', price: { input: 0.075 }, caches: false },
    },
    'declared · $0.08 / $0.00 per M',
  ],
])('an endpoint with %j, declared as %j', (models, declared, help) => {
  const [row] = buildAccountRows(
    accounts({ endpoints: [endpoint('lab', models)], declared: mapOf(declared) }),
    matcher,
  );
  expect(row?.help).toBe(`Custom · ${help}`);
});

test('a box that has no words for its rows still gets the right control on each', () => {
  const status = (id: string, connected: boolean, managedExternally = false) => ({
    id,
    label: id,
    connected,
    managedExternally,
  });
  // The subscription `on` hides the endpoint with the same id, so six entries give five rows.
  // `constructor` is a name that plain objects inherit; a lookup in a Map doesn't find it.
  const held = accounts({
    statuses: [status('off', false), status('on', true), status('cli', true, true), status('broke', true)],
    endpoints: [endpoint('on', []), endpoint('constructor', [])],
    health: mapOf({ broke: { state: 'out-of-credit' } }),
  });
  const told = buildAccountRows(held, null).map(row => `${row.id}: ${fallbackRowState(row, held).control}`);
  expect(told).toEqual(['off: connect', 'on: disconnect', 'cli: none', 'broke: retry', 'constructor: none']);
});
