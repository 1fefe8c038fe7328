/*
 * Checks which messages get a row, how the list's first number moves, and how a user's command is
 * recognised. Messages come from a short notation and go through the real layout before they reach
 * hasRow or chooseRows. The last test carries one choice through a series of lists and compares it
 * with a fresh one.
 */
import { expect, test } from 'vitest';
import { transcript } from '../../../../test/support/transcript-notation.ts';
import type { Message } from '../../../shared/transcript.ts';
import { layoutTranscript } from '../../stream/layout.ts';
import { NO_EMBEDS } from './embeds.ts';
import { chooseRows, commandInfoOf, FIRST_INDEX, hasRow, NO_ROWS, nextRows, type RowChoice } from './rows.ts';

const idsOf = (messages: Message[]) => messages.map(({ info }) => info.id).join(' ');

test.each([
  ['u: say / a: say', 'm1 m2'],
  ['u: job / u: blank / u: hidden / u: file', 'm4'],
  ['a: step / a: think / a: read', 'm3'],
])('of "%s" the messages %s have rows', (line, rows) => {
  const messages = transcript(line);
  const layout = layoutTranscript(messages, { running: false, showThinking: false });
  expect(idsOf(messages.filter(message => hasRow(message, layout, new Map())))).toBe(rows);
});

test('a message that ends a turn, or was cut off, has a row without anything else in it', () => {
  const [ended, cut, empty] = transcript('a: step / a: step / a: step') as [Message, Message, Message];
  // A duration of 0 must be enough, as hasFooter compares with null. The second message gets its
  // row from the truncations, by its id "m2", and the third has neither.
  ended.view = { turn: { durationMs: 0, tokens: null, verbSeedId: 'x' } };
  const layout = layoutTranscript([ended, cut, empty], { running: false, showThinking: false });
  const truncations = new Map([['m2', { kind: 'output-cap' as const, label: '', hint: '' }]]);
  expect([ended, cut, empty].map(message => hasRow(message, layout, truncations))).toEqual([
    true,
    true,
    false,
  ]);
});

const rowsOf = (ids: string) => ids.split(' ').map(id => ({ info: { id } }) as Message);

// From "c d" to "a b c d", c moves from place 0 to 2, so the number falls by 2. From "a b c" to "b
// c d", b moves from 1 to 0, and the -1 is held at 0. With "x y" nothing is kept, and the
// numbering begins anew.
test.each([
  ['c d', 'a b c d', -2],
  ['a b c', 'b c d', 0],
  ['a b', 'a b c', 0],
  ['a b', 'x y', 0],
])('from "%s" to "%s" the first number moves by %i: only what comes in front moves it', (held, next, by) => {
  const before = nextRows(NO_ROWS, rowsOf(held));
  expect(before.firstIndex).toBe(FIRST_INDEX);
  expect(nextRows(before, rowsOf(next)).firstIndex - FIRST_INDEX).toBe(by);
});

test.each([
  ['/review now', { name: 'review', arguments: '', inline: true }],
  ['/help', { name: 'help', arguments: '', inline: true }],
  ['/unknown now', null],
  ['see /review', null],
])('%s', (text, expected) => {
  const [message] = transcript('u: say') as [Message];
  Object.assign(message.parts[0]!, { text });
  const commands = [{ name: 'review' }];
  expect(commandInfoOf(message, undefined, commands)).toEqual(expected);
  const executed = { name: 'review', arguments: 'now' };
  // A command that was executed wins over the text, even where the text names an unknown one or
  // none.
  expect(commandInfoOf(message, executed, commands)).toEqual({ ...executed, inline: false });
});

test('rows that are chosen from the last change on are those of a fresh choice', () => {
  const [ask, step, read, say, more] = transcript(
    'u: say / a: step / a: read / a: say / u: say',
  ) as Message[];
  // Has the id of step but is a new object with the parts of say, so a row appears in the middle
  // of a list whose ids stay the same.
  const spoken = { ...step!, parts: say!.parts };
  // Both are made once for all rounds: chooseRows compares them by identity, and a new Map in each
  // round would make it begin at 0 and leave the reuse untested.
  const from = { truncations: new Map(), embeds: NO_EMBEDS };
  let held: RowChoice | null = null;
  for (const [list, running] of [
    [[ask, step], true],
    [[ask, step, read], true],
    // The group goes from the working line into its row, though no message has changed.
    [[ask, step, read], false],
    [[ask, spoken, read, more], false],
    [[spoken, read, more], false],
    [[ask, step, say], false],
  ] as [Message[], boolean][]) {
    const options = { running, showThinking: false, runsAvailable: false };
    held = chooseRows(held, {
      ...from,
      messages: list,
      layout: layoutTranscript(list, options, held?.layout),
    });
    // The layout to compare with is made without the held one, so a mistake in reuse can't be on
    // both sides.
    expect(idsOf(held.chosen)).toBe(
      idsOf(list.filter(message => hasRow(message, layoutTranscript(list, options), new Map()))),
    );
  }
});
