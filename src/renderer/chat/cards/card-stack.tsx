/** Draws the cards above the composer. It knows nothing of what they mean. */
import { type ReactNode, useState } from 'react';
import { CardMount } from '../../foundation/kit/card-mount.tsx';
import { MeasureColumn } from '../../foundation/kit/layout.tsx';
import { countOf } from '../../rules/format.ts';
import { arrangeCards, rollupLine, type StackCard } from './arrange-cards.ts';
import styles from './card-stack.module.css';

interface CardStackProps {
  cards: readonly StackCard[];
  sessionId: string;
}

/** Another session begins with everything folded. */
export const CardStack = ({ cards, sessionId }: CardStackProps) => <Stack key={sessionId} cards={cards} />;

function Stack({ cards }: Pick<CardStackProps, 'cards'>) {
  const { management, blocking, ambient, ambientRollup } = arrangeCards(cards);
  const [showsBlocking, setShowsBlocking] = useState(false);
  const [showsAmbient, setShowsAmbient] = useState(false);
  if (cards.length === 0) return null;
  const [first, ...waiting] = blocking;
  return (
    <>
      <MeasureColumn>{management.map(card => drawn(card))}</MeasureColumn>
      <div className={styles.scroller}>
        <MeasureColumn>
          {first && (
            <CardMount show k={first.id}>
              <Slot>{first.render}</Slot>
            </CardMount>
          )}
          {waiting.length > 0 && (
            <>
              <CardMount show={showsBlocking} k="blocking-more">
                {waiting.map(({ id, render }) => (
                  <Slot key={id}>{render}</Slot>
                ))}
              </CardMount>
              <Fold open={showsBlocking} onToggle={setShowsBlocking}>
                {countOf(waiting.length, 'more request')}
              </Fold>
            </>
          )}
          {ambient.map(card => drawn(card))}
          {ambientRollup.map(card => drawn(card, showsAmbient))}
          {ambientRollup.length > 0 && (
            <Fold open={showsAmbient} onToggle={setShowsAmbient} title="Show all">
              {rollupLine(ambientRollup)}
            </Fold>
          )}
        </MeasureColumn>
      </div>
    </>
  );
}

const drawn = ({ id, render }: StackCard, show = true) => (
  <CardMount key={id} show={show} k={id}>
    <Slot>{render}</Slot>
  </CardMount>
);

/** The card and the space below it, which grow and shrink together. */
const Slot = ({ children }: { children: ReactNode }) => <div className={styles.slot}>{children}</div>;

interface FoldProps {
  open: boolean;
  onToggle: (open: boolean) => void;
  title?: string;
  children: ReactNode;
}

const Fold = ({ open, onToggle, title, children }: FoldProps) => (
  <button
    type="button"
    className={styles.fold}
    title={open ? undefined : title}
    aria-expanded={open}
    onClick={() => onToggle(!open)}
  >
    {open ? 'Show fewer' : <>{children} ›</>}
  </button>
);
