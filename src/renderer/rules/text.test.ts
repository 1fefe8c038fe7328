/*
 * Covers the text helpers on their edge cases: quotes cut in the middle, blank lines trimmed from
 * output, the choice between final and live output, and search matches placed in split text.
 * Expected values are exact, so a changed limit or offset shows at once.
 */
import { expect, test } from 'vitest';
import { buildQuoteBlock, planHighlightRanges, resolveToolOutput, trimOutputEdges } from './text.ts';

test('a long quote keeps its beginning and its end', () => {
  // At 241 characters this is one over the limit, so the 21 hyphens between head and tail give way
  // to the ellipsis.
  const quote = buildQuoteBlock(`${'a'.repeat(140)}${'-'.repeat(21)}${'b'.repeat(80)}`);
  expect(quote).toBe(`> ${'a'.repeat(140)} … ${'b'.repeat(80)}\n\n`);
  expect(buildQuoteBlock(' two\n  lines ')).toBe('> two lines\n\n');
  expect(buildQuoteBlock(' \n ')).toBeNull();
});

test('a quote is not cut in the middle of a character', () => {
  // An emoji takes two code units. The head of 140 holds "a", 69 emoji and half of another; the
  // tail of 80 holds half of one, 39 emoji and "b". Both halves are dropped.
  const quote = buildQuoteBlock(`a${'🙂'.repeat(150)}b`);
  expect(quote).toBe(`> a${'🙂'.repeat(69)} … ${'🙂'.repeat(39)}b\n\n`);
});

test.each([
  ['\n \r\n  code\n  \n', '  code'],
  ['a\n\nb  ', 'a\n\nb  '],
  ['a  \r\n', 'a  '],
  ['\n\n', ''],
])('the output %j shows as %j', (output, shown) => expect(trimOutputEdges(output)).toBe(shown));

test('a running tool shows what it has printed so far', () => {
  expect(resolveToolOutput({ output: '', metadata: { output: 'live' } })).toBe('live');
  expect(resolveToolOutput({ output: 'all', metadata: { output: 'live' } })).toBe('all');
});

/** "ab|cab" with "ABC" marked is "0:0-1:1": from piece 0, place 0, to piece 1, place 1. */
test.each([
  ['ab|cab', 'ABC', ['0:0-1:1']],
  ['aaaa', 'aa', ['0:0-0:2', '0:2-0:4']],
  ['abc|de', 'c', ['0:2-1:0']],
  ['abc|de', 'e', ['1:1-1:2']],
  ['İstanbul a', 'a', ['0:3-0:4', '0:9-0:10']],
  ['a.c abc', 'a.c', ['0:0-0:3']],
  ['a b', ' ', []],
])('in "%s" the search for "%s" marks %s', (text, query, marks) => {
  const pieces = text.split('|');
  const lengths = pieces.map(piece => piece.length);
  // An offset on the border of two pieces belongs to the later one, so "c" in "abc|de" ends at
  // 1:0; the end of the whole text stays in the last piece.
  const ranges = planHighlightRanges(lengths, pieces.join(''), query);
  expect(ranges.map(r => `${r.startNode}:${r.startOffset}-${r.endNode}:${r.endOffset}`)).toEqual(marks);
});
