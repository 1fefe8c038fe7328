/*
 * Checks the small pure rules behind the panel's texts and buttons by plain values: which options
 * are offered, when a figure is ready, where evidence leads, and how short labels are put
 * together.
 */
import { expect, test } from 'vitest';
import {
  blockerOptions,
  countdownRemaining,
  digestEvidenceAction,
  nowRailMeta,
  probeSecretKey,
  runnableSuggestionOption,
  statDisplay,
} from './cto.ts';

const option = (label: string, type: string) => ({ label, action: { type, payload: {} } });

test('a blocker offers what it may, and a suggestion never writes to outside tools', () => {
  // `plan` has a label and is still left out, so a label alone doesn't make an option one that a
  // blocker offers.
  const options = [option('Go on', 'resume-cto'), option('', 'dismiss-card'), option('Plan', 'plan')];
  expect(blockerOptions(options)).toEqual([{ label: 'Go on', type: 'resume-cto' }]);
  // The labels are all empty, so the type alone decides.
  const runnable = [option('', 'plan'), option('', 'tool-write'), option('', 'new')];
  expect(runnable.map(runnableSuggestionOption)).toEqual([true, false, false]);
});

// A figure needs both enough samples and a value: 3 of 3 with an empty value is still collecting.
// With 2 of 3 the value is held back, and the figure's own text replaces the count.
test.each([
  [{ n: 3, min: 3, value: '40%' }, '40%', true],
  [{ n: 3, min: 3, value: '' }, 'collecting (3 / 3)', false],
  [{ n: 2, min: 3, value: '40%', collectingText: 'soon' }, 'soon', false],
])('the figure %o', (stat, text, ready) => expect(statDisplay(stat)).toEqual({ text, ready }));

test('evidence leads to the first session that can be opened, else it is copied', () => {
  // `a` can't be opened, so the jump goes on to `b`. If none can, the first is copied, and the
  // spare id serves only when there is no evidence at all.
  const openable = new Set(['b']);
  expect(digestEvidenceAction(['a', 'b'], openable)).toEqual({ kind: 'jump', ref: 'b' });
  expect(digestEvidenceAction(['a'], openable, 'id')).toEqual({ kind: 'copy', ref: 'a' });
  expect(digestEvidenceAction([], openable, 'id')).toEqual({ kind: 'copy', ref: 'id' });
});

test('small readings', () => {
  // The quoted "a" comes first but is passed over for the one that looks like a key.
  expect(probeSecretKey('Set "a" or "API_KEY" on the secrets surface')).toBe('API_KEY');
  // At the deadline itself nothing remains, which gives null and not 0.
  expect([countdownRemaining(10, 10), countdownRemaining(11, 10)]).toEqual([null, 1]);
  // The empty middle part is dropped along with its separator.
  expect(nowRailMeta('api', '', '5m')).toBe('api · 5m');
});
