/*
 * Checks the rules that pick a model, pair it with its fast twin or a planning agent, and sort a
 * prompt's attachments. Each test builds plain records, hands them to functions that keep no
 * state, and compares the results, so the order of tests doesn't matter. In the tables, a row
 * holds the inputs first and the expected values last.
 */
import { expect, test } from 'vitest';
import type { ProviderModel } from '../../shared/chat.ts';
import {
  acceptsModality,
  modelSupportsAttachments,
  resolveActiveModel,
  resolveDelegateModel,
  resolveFastToggle,
  resolvePlanToggle,
  shortModelId,
  shortModelName,
  splitSendableAttachments,
} from './models.ts';

const model = (id: string, more: Partial<ProviderModel> = {}): ProviderModel => ({
  providerID: 'a',
  id,
  name: id,
  ...more,
});

test('an override that the list lacks is not replaced by the default', () => {
  const models = [model('m')];
  const known = { providerID: 'a', modelID: 'm' };
  expect(resolveActiveModel(models, null, known)).toBe(models[0]);
  // Only the provider differs here, so a match on the model's id alone would wrongly pass. The
  // override is chosen before the list is searched, which is why a failed search ends in null.
  expect(resolveActiveModel(models, { providerID: 'b', modelID: 'm' }, known)).toBeNull();
});

// The twin's id comes from adding or cutting "-fast". A disabled twin counts as absent, and an
// effort must be among the twin's variants: "high" against a lone "low" gives no target.
test.each([
  ['m', [model('m'), model('m-fast')], null, true, 'Fast mode off — click for the faster model', 'm-fast'],
  ['m-fast', [model('m'), model('m-fast')], null, true, 'Fast mode on — click for the standard model', 'm'],
  ['m', [model('m')], null, false, 'No fast mode for this model', undefined],
  [
    'm-fast',
    [model('m', { enabled: false }), model('m-fast')],
    null,
    false,
    'Fast mode on (no standard model available)',
    undefined,
  ],
  [
    'm',
    [model('m-fast', { variants: [{ id: 'low' }] })],
    'high',
    false,
    'No fast mode at high effort',
    undefined,
  ],
])('fast mode of %s, case %#', (active, models, effort, available, title, target) => {
  const toggle = resolveFastToggle(models, model(active), effort);
  expect([toggle.available, toggle.title, toggle.target?.modelID]).toEqual([available, title, target]);
});

// The order of preference decides, not the order of the list: "brelo-plan" wins from second place.
// An agent without a mode qualifies.
test.each([
  [[{ name: 'plan' }, { name: 'brelo-plan' }], 'brelo-plan'],
  [[{ name: 'plan', mode: 'subagent' }], undefined],
])('planning needs a primary agent, case %#', (agents, agent) => {
  expect(resolvePlanToggle(agents, false)).toMatchObject({ available: agent !== undefined });
  expect(resolvePlanToggle(agents, false).agent).toBe(agent);
});

test("a plan's model falls back when it can no longer be had", () => {
  const [picked, remembered, session] = ['p', 'r', 's'].map(modelID => ({ providerID: 'a', modelID }));
  const selections = { picked, remembered, session };
  // Null groups rule nothing out, so the pick stands unchecked.
  expect(resolveDelegateModel(selections, null)).toEqual({ model: picked, overridden: true });
  expect(resolveDelegateModel(selections, [['a', [model('r')]]])).toEqual({
    model: remembered,
    overridden: true,
  });
  // An empty list, unlike null, rules out both choices. The session's model is never looked up in
  // it.
  expect(resolveDelegateModel(selections, [])).toEqual({ model: session, overridden: false });
});

test.each([
  [undefined, true, true],
  [{ input: { text: true, image: false } }, false, false],
  [{ input: ['text', 'image'] }, true, true],
  [{ input: ['text', 'pdf'] }, false, true],
])('a model with %o takes pictures: %s, attachments: %s', (capabilities, pictures, attachments) => {
  const given = model('m', { capabilities });
  expect([acceptsModality(given, 'image'), modelSupportsAttachments(given)]).toEqual([pictures, attachments]);
});

test('only what has reached the box is sent, and paths are not media', () => {
  const file = (status: string, more = {}) => ({ status, mime: 'image/png', filename: 'f', ...more });
  const ready = file('ready', { remotePath: '/f' });
  const path = file('ready', { remotePath: '/g', asPathRef: true });
  // Sending needs both the "ready" status and a remote path: the failed file has only the path,
  // the last one only the status.
  const attachments = [file('uploading'), ready, path, file('failed', { remotePath: '/h' }), file('ready')];
  expect(splitSendableAttachments(attachments)).toEqual({
    sent: [ready, path],
    media: [{ remotePath: '/f', mime: 'image/png', filename: 'f' }],
  });
});

// Just a final stamp of eight digits is cut, so "-2025" stays. "/" would shorten to nothing and is
// returned whole. Brands match by exact case, so "GPT" is kept.
test.each([
  [shortModelId, 'anthropic/claude-sonnet-4-20250514', 'claude-sonnet-4'],
  [shortModelId, 'gpt-5-2025', 'gpt-5-2025'],
  [shortModelId, '/', '/'],
  [shortModelName, 'Claude Opus 4', 'Opus 4'],
  [shortModelName, 'Claude', 'Claude'],
  [shortModelName, 'GPT 5', 'GPT 5'],
])('%o("%s") is "%s"', (shorten, name, short) => expect(shorten(name)).toBe(short));
