/*
 * Pins down the routing rules as tables: which boundary a turn crosses, and whether the incumbent
 * then gives way. Rows that meet several conditions fix the order of precedence, and rows around a
 * limit fix the side on which the limit itself falls. The last test covers the reading of excluded
 * keys.
 */
import { expect, test } from 'vitest';
import type { ProviderModel } from '../../shared/chat.ts';
import { crossesBoundary, providersFromExcludedKeys, shouldSwitch, type TurnConditions } from './routing.ts';

const textOnly: ProviderModel = {
  providerID: 'a',
  id: 'm',
  name: 'M',
  capabilities: { input: { text: true, image: false } },
};

// The third column is the boundary, null for none. In the first-turn row the agent has changed
// too, and the earlier rule wins. stillCapable is worked out apart from that, so it can be false
// under "agent-changed".
test.each<[string, TurnConditions, string | null, boolean]>([
  ['nothing at all', {}, null, true],
  [
    'no routed model yet',
    { hasRoutedModel: false, agent: 'plan', previousAgent: 'build' },
    'first-turn',
    true,
  ],
  ['a first agent', { agent: 'plan' }, null, true],
  [
    'another agent and too much context',
    { agent: 'plan', previousAgent: 'build', contextTokens: 11, incumbentContextLimit: 10 },
    'agent-changed',
    false,
  ],
  ['a full context', { contextTokens: 10, incumbentContextLimit: 10 }, null, true],
  ['one token more', { contextTokens: 11, incumbentContextLimit: 10 }, 'constraint', false],
  ['a picture for none', { requiredModalities: ['image'], incumbentModel: textOnly }, 'constraint', false],
  ['a picture for an unknown model', { requiredModalities: ['image'] }, null, true],
  ['a provider that is down', { incumbentHealthy: false, justCompacted: true }, 'constraint', true],
  ['a compaction and a wish', { justCompacted: true, userRequested: true }, 'compacted', true],
  ['a wish', { userRequested: true }, 'user-requested', true],
])('%s: %s', (_, turn, boundary, stillCapable) =>
  expect(crossesBoundary(turn)).toEqual({ crossed: boundary !== null, boundary, stillCapable }),
);

/**
 * Four models against a default top of three, so ranked[3] is the first place that no longer
 * protects the incumbent.
 */
const ranked = ['a/1', 'a/2', 'a/3', 'a/4'].map(key => {
  const [providerID, modelID] = key.split('/');
  return { providerID, modelID };
});

// Saving 2 over 10 turns merely equals the cost of 20, and the model stays; 2.01 gives 20.1 and it
// goes. The first row names its model by id instead of modelID and still matches.
test.each([
  [{ incumbent: { providerID: 'a', id: '3' } }, 'incumbent-retained'],
  [{ incumbent: ranked[3] }, 'incumbent-dropped-out'],
  [{ incumbent: ranked[0], incumbentStillEligible: false }, 'incumbent-ineligible'],
  [{ incumbent: ranked[0], incumbentStillCapable: false }, 'incumbent-incapable'],
  [{ incumbent: ranked[0], incumbentHealthy: false }, 'incumbent-unhealthy'],
  [{ savingsPerTurn: 2, rewarmCost: 20 }, 'rewarm-not-worth-it'],
  [{ savingsPerTurn: 2.01, rewarmCost: 20 }, 'incumbent-dropped-out'],
  [{ savingsPerTurn: 0, rewarmCost: null }, 'incumbent-dropped-out'],
  [{ savingsPerTurn: 0, rewarmCost: 100, freeSwitch: true }, 'incumbent-dropped-out'],
])('%o: %s', (question, why) =>
  expect(shouldSwitch({ ranked, ...question })).toEqual({
    switch: why !== 'incumbent-retained' && why !== 'rewarm-not-worth-it',
    why,
  }),
);

test('each provider left out is named once', () => {
  // 'bad' has no slash, '/x' has an empty provider and 7 isn't text, so these three drop out.
  const excluded = ['anthropic/a', 'openai/b', 'anthropic/c', 'bad', '/x', 7];
  expect(providersFromExcludedKeys(excluded)).toEqual(['anthropic', 'openai']);
  expect(providersFromExcludedKeys('anthropic/a')).toEqual([]);
});
