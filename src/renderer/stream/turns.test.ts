/*
 * Checks which message starts the live turn and what it has cost, how the working line is put
 * together, and that verb indexes are stable and spread over the whole list. The messages are bare
 * stubs with just the fields that these functions read.
 */
import { expect, test } from 'vitest';
import type { Message } from '../../shared/transcript.ts';
import { computeLiveTurn, verbIndexFor, workingIndicatorLabel } from './turns.ts';

/**
 * The id's first letter sets the role, and `info` is spread last so that it can override the rest.
 */
const message = (id: string, created?: number, info: object = {}): Message =>
  ({
    info: { id, role: id[0] === 'u' ? 'user' : 'assistant', time: { created }, ...info },
    parts: [],
  }) as never;
/**
 * Worth 120 tokens, so two such answers make the 240 below.
 */
const spent = { tokens: { output: 100, reasoning: 20 } };

// Time and verb seed are picked separately: when a1 has no time, the start falls back to u1's 5
// while the seed stays a1.
test.each([
  ['nobody has asked', [message('a1', 1)], null],
  ['no reply yet', [message('u1', 5)], { startedAt: 5, tokens: 0, verbSeedId: 'u1' }],
  [
    'a reply in two messages',
    [message('u1', 5), message('a1', 7, spent), message('a2', 9, spent)],
    { startedAt: 7, tokens: 240, verbSeedId: 'a1' },
  ],
  [
    'a reply that has lost its first time',
    [message('u1', 5), message('a1'), message('a2', 9)],
    { startedAt: 5, tokens: 0, verbSeedId: 'a1' },
  ],
  [
    "a background job's result starts a turn",
    [message('u1', 5), message('a1', 7, spent), message('a2', 8, { background: true })],
    { startedAt: 8, tokens: 0, verbSeedId: 'a2' },
  ],
])('%s', (_, messages, turn) => expect(computeLiveTurn(messages)).toEqual(turn));

test.each([
  [null, 1234, 'Musing… · 12s · 1.2k tokens'],
  [{ state: 'working', step: 2, total: 5 }, 0, '· 2/5 · 12s'],
  [{ state: 'working' }, 340, '· 12s · 340 tokens'],
])('the indicator says %#', (progress, tokens, line) =>
  expect(workingIndicatorLabel(progress, 'Musing', '12s', tokens)).toBe(line),
);

test('a message keeps its verb, on every machine', () => {
  expect([verbIndexFor('abc'), verbIndexFor('')]).toEqual([6, 0]);
  // Enough differing ids to reach each of the twelve verbs.
  const indexes = Array.from({ length: 500 }, (_, i) => verbIndexFor(`msg_${i}zzzzzzzz`));
  expect(new Set(indexes)).toEqual(new Set([0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11]));
});
