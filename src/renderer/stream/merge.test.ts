/*
 * Checks how a fetched transcript, streamed text and the rows already held become one list.
 * Transcripts are written as short strings: `parse` turns them into messages and `print` turns the
 * result back, so a case reads as plain text on both sides. The first table runs `mergeList` on
 * three transcripts: the one at the time of asking, the fetched one and the one held on landing.
 * The tests after it cover object identity, `mergeMessage` and `mergeBufferedDeltas`. No state is
 * shared between the tests.
 */
import { expect, test } from 'vitest';
import type { Message } from '../../shared/transcript.ts';
import { mergeBufferedDeltas, mergeList, mergeMessage } from './merge.ts';

/** "u1:Hi a2:Hello" is a prompt made at 1 and an answer made at 2. A star marks the page's own row. */
const parse = (transcript: string): Message[] =>
  transcript
    .split(' ')
    .filter(Boolean)
    .map(word => {
      // A star may stand anywhere in the word and isn't part of the text: "u2:*y" gives id "u2",
      // text "y" and an optimistic row. Texts can't hold a space or a colon.
      const [id = '', text = ''] = word.replace('*', '').split(':');
      // The digits of the id are the creation time, so "optimistic-user-9" is made at 9. No
      // message gets a completion time, so an assistant's message counts as unfinished in the
      // merge.
      return {
        info: {
          id,
          sessionID: 's',
          role: id.startsWith('a') ? 'assistant' : 'user',
          time: { created: Number(id.replace(/\D/g, '')) },
          ...(word.includes('*') && { optimistic: true as const }),
        },
        parts: [{ id: `${id}.text`, messageID: id, type: 'text', text }],
      };
    });

/**
 * The star is not printed, so an expected "u2:y" may be the page's own row or the box's message.
 * Null prints like an empty list.
 */
const print = (messages: Message[] | null): string =>
  (messages ?? [])
    .map(({ info, parts: [part] }) => `${info.id}:${part?.type === 'text' ? part.text : ''}`)
    .join(' ');

interface Case {
  /**
   * The transcript when the fetch was asked for. What `held` has beyond it came in while the fetch
   * was on its way.
   */
  before: string;
  fetched: string;
  /** What is held when the fetch lands. */
  held: string;
  gives: string;
  /** Fetched alone, later, and landed already. */
  landed?: string;
  /**
   * Left out, a held message that the fetch doesn't contain goes, unless it landed later by itself
   * or is a newly sent row.
   */
  keepsEarlier?: boolean;
  early?: [part: string, text: string];
  /**
   * The message that has to be fetched once more. Left out, the merge must report none.
   */
  torn?: string;
}

// After a gap, "H" has become "Ho" when "Hell" lands. The "o" that came in since isn't the end of
// "Hell", so a1 is torn. With "Hello" it is the end, and nothing is missing. In "HelloHe" the
// fetched "He" already stands at the end, so the text was begun anew and the fetched one counts.
test.each<[name: string, of: Case]>([
  ['the box’s text counts', { before: 'a1:Helo', fetched: 'a1:Hello', held: 'a1:Helo', gives: 'a1:Hello' }],
  ['even when it grew shorter', { before: 'u1:Hello', fetched: 'u1:Hel', held: 'u1:Hello', gives: 'u1:Hel' }],
  [
    'text that streamed in meanwhile stays',
    { before: 'a1:He', fetched: 'a1:Hel', held: 'a1:Hello', gives: 'a1:Hello' },
  ],
  [
    'a text that the engine hasn’t stored yet stays',
    { before: 'a1:Hel', fetched: 'a1:', held: 'a1:Hel', gives: 'a1:Hel' },
  ],
  ['also while it grows', { before: 'a1:He', fetched: 'a1:', held: 'a1:Hello', gives: 'a1:Hello' }],
  [
    'also that of a part that was not there yet',
    { before: '', fetched: 'a1:Hel', held: '', early: ['a1.text', 'Hello'], gives: 'a1:Hello' },
  ],
  [
    'a reply in progress keeps its words when the engine has stored only their beginning',
    { before: 'a1:Hello', fetched: 'a1:Hel', held: 'a1:Hello', gives: 'a1:Hello' },
  ],
  ['and goes on from them', { before: 'a1:Hell', fetched: 'a1:He', held: 'a1:Hello', gives: 'a1:Hello' }],
  ['unless it was begun anew', { before: 'a1:Hello', fetched: 'a1:He', held: 'a1:HelloHe', gives: 'a1:He' }],
  [
    'or frames that an earlier fetch had overtaken have added its end once more',
    { before: 'a1:Hellollo', fetched: 'a1:Hello', held: 'a1:Hellollo', gives: 'a1:Hello' },
  ],
  [
    'after a gap the box’s text counts, and what came in since is asked for again',
    { before: 'a1:H', fetched: 'a1:Hell', held: 'a1:Ho', gives: 'a1:Hell', torn: 'a1' },
  ],
  [
    'unless the box’s text has it already',
    { before: 'a1:H', fetched: 'a1:Hello', held: 'a1:Ho', gives: 'a1:Hello' },
  ],
  [
    'a message that landed by itself stays as it is',
    { before: 'a1:x', fetched: 'a1:x', held: 'a1:done', landed: 'a1', gives: 'a1:done' },
  ],
  [
    'in its place, when the list doesn’t know it yet',
    { before: '', fetched: 'u1:x a3:y', held: 'u1:x a2:z a3:y', landed: 'a2', gives: 'u1:x a2:z a3:y' },
  ],
  [
    'what the box no longer has goes',
    { before: 'u1:x a2:y', fetched: 'u1:x', held: 'u1:x a2:y', gives: 'u1:x' },
  ],
  [
    'what has left the newest messages stays for its reader, and so does a turn that was fetched in part',
    {
      before: 'u1:x a2:y u3:z',
      fetched: 'a2:cut u3:z u4:x',
      held: 'u1:x a2:y u3:z',
      keepsEarlier: true,
      gives: 'u1:x a2:y u3:z u4:x',
    },
  ],
  [
    'a prompt that was sent meanwhile stays',
    { before: 'u1:x', fetched: 'u1:x', held: 'u1:x u2:*y', gives: 'u1:x u2:y' },
  ],
  [
    'until its message is there',
    {
      before: 'u1:x',
      fetched: 'u1:x u2:/go',
      held: 'u1:x optimistic-user-9:*/go',
      gives: 'u1:x u2:/go',
    },
  ],
])('a list lands: %s', (_, { before, fetched, held, gives, landed, early, torn, keepsEarlier }) => {
  // The list has number 1 and a message in `landed` has 2, so that message was asked for later and
  // its held version wins.
  const merged = mergeList(
    parse(held),
    { value: parse(fetched), number: 1, before: parse(before) },
    {
      landed: new Map(landed ? [[landed, 2]] : []),
      early: new Map(early ? [early] : []),
      keepsEarlier,
    },
  );
  expect(print(merged.messages)).toBe(gives);
  expect(merged.torn.join()).toBe(torn ?? '');
});

test('what a fetch repeats stays the same object', () => {
  const held = parse('u1:x a2:y a3:z');
  const list = (transcript: string) =>
    mergeList(
      held,
      { value: parse(transcript), number: 1, before: held },
      { landed: new Map(), early: new Map() },
    ).messages;
  expect(list('u1:x a2:y a3:z')).toBe(held);
  // The held "y" is what was there at the time of asking, so nothing streamed in and the fetched
  // "Y" replaces it.
  const changed = list('u1:x a2:Y a3:z');
  expect(changed.map((message, i) => message === held[i])).toEqual([true, false, true]);
});

// a2 is replaced in its place, and a3 goes in before a4 by its time. b4 is as old as a4 and goes
// behind it, since a newcomer is put before the first message that is strictly later.
test.each([
  ['a2:new', 'u1:x a2:new a4:z'],
  ['a3:new', 'u1:x a2:y a3:new a4:z'],
  ['b4:new', 'u1:x a2:y a4:z b4:new'],
])('a single message %s gives %s', (message, gives) => {
  const held = parse('u1:x a2:y a4:z');
  const merged = mergeMessage(held, { value: parse(message)[0]!, number: 1, before: held }, new Map());
  expect(print(merged.messages)).toBe(gives);
});

test('a message that is read alone keeps the turn that it ended', () => {
  const turn = { durationMs: 5, tokens: 9, verbSeedId: 'a2' };
  // Both held messages carry the turn, while the fetched a2 has no view at all. The merge has to
  // copy it over.
  const held = parse('u1:x a2:y').map(message => ({ ...message, view: { turn } }));
  const { messages } = mergeMessage(held, { value: parse('a2:z')[0]!, number: 1, before: held }, new Map());
  expect(messages[1]!.view).toEqual({ turn });
});

test('streamed text joins its part, and only that part is a new object', () => {
  const held = parse('u1:x a2:He');
  const piece = (text: string) => ({ messageID: 'a2', field: 'text', text });
  // "He" grows to "Hel" here and to "Hello" below. The second call must start from the first one's
  // result, since the held list isn't changed in place.
  const first = mergeBufferedDeltas(held, new Map([['a2.text', piece('l')]])).messages;
  const { messages, unmatched } = mergeBufferedDeltas(
    first,
    new Map([
      ['a2.text', piece('lo')],
      ['a2.later', piece('?')],
    ]),
  );
  expect(print(messages)).toBe('u1:x a2:Hello');
  expect(messages![0]).toBe(held[0]);
  expect(unmatched).toEqual(['a2.later']);
  // With nothing to append, the held array itself comes back.
  expect(mergeBufferedDeltas(held, new Map([['none', piece('?')]])).messages).toBe(held);
});
