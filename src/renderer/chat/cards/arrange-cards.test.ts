import { expect, test } from 'vitest';
import { arrangeCards, rollupLine, type StackCard } from './arrange-cards.ts';

const TIERS = { b: 'blocking', a: 'ambient', m: 'management' } as const;

/** "a2" is an ambient card of order 2, "a2x" another one of the same order, "a2=Retry" has a label. */
const parse = (cards: string): StackCard[] =>
  cards
    .split(' ')
    .filter(Boolean)
    .map(card => {
      const [id = '', label] = card.split('=');
      return { id, tier: TIERS[id[0] as keyof typeof TIERS], order: Number(id[1]), label, render: null };
    });

/** From top to bottom, with what is folded away in brackets. */
function print(cards: StackCard[]): string {
  const { management, blocking, ambient, ambientRollup } = arrangeCards(cards);
  const [first, ...waiting] = blocking.map(({ id }) => id);
  return [
    ...management.map(({ id }) => id),
    first,
    waiting.length > 0 && `(${waiting.join(' ')})`,
    ...ambient.map(({ id }) => id),
    ambientRollup.length > 0 && `(${rollupLine(ambientRollup)})`,
  ]
    .filter(Boolean)
    .join(' ');
}

test.each([
  ['', ''],
  ['b0', 'b0'],
  ['b0 b2 b1', 'b2 (b1 b0)'],
  ['b1 b1x b0', 'b1 (b1x b0)'],
  ['a4 a7', 'a7 a4'],
  ['a4 a5 a7', 'a7 a5 (a4)'],
  ['a1=B a7 a2=B a6 a3=A', 'a7 a6 (A · B ×2)'],
  ['m1 m2 m3', 'm3 m2 m1'],
  ['a5 m1 b0 a7 b1 a6', 'm1 b1 (b0) a7 a6 (a5)'],
])('"%s" gives "%s"', (cards, shown) => {
  expect(print(parse(cards))).toBe(shown);
});
