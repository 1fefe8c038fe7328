/** Which of the cards above the composer show, and which are folded away. */
import type { ReactNode } from 'react';

/** Of the cards that can wait, only so many stand open. */
const MAX_AMBIENT_EXPANDED = 2;

export interface StackCard {
  id: string;
  /** What holds the agent up, what tells how it is doing, and what the user has opened. */
  tier: 'blocking' | 'ambient' | 'management';
  /** In its tier the highest comes first. */
  order: number;
  /** Names a card that is folded away; else its id does. */
  label?: string;
  render: ReactNode;
}

export interface CardArrangement {
  /** The first one shows, the others wait behind it. */
  blocking: StackCard[];
  ambient: StackCard[];
  ambientRollup: StackCard[];
  management: StackCard[];
}

export function arrangeCards(cards: readonly StackCard[]): CardArrangement {
  const sorted = cards.toSorted((a, b) => b.order - a.order);
  const tier = (name: StackCard['tier']) => sorted.filter(card => card.tier === name);
  const ambient = tier('ambient');
  return {
    blocking: tier('blocking'),
    ambient: ambient.slice(0, MAX_AMBIENT_EXPANDED),
    ambientRollup: ambient.slice(MAX_AMBIENT_EXPANDED),
    management: tier('management'),
  };
}

/** "A · B ×2" */
export function rollupLine(cards: readonly StackCard[]): string {
  const counts = new Map<string, number>();
  for (const { id, label = id } of cards) counts.set(label, (counts.get(label) ?? 0) + 1);
  return [...counts].map(([label, count]) => (count > 1 ? `${label} ×${count}` : label)).join(' · ');
}
