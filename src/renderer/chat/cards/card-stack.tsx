/** Draws the cards above the composer. It knows nothing of what they mean. */
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { CardMount } from '../../foundation/kit/card-mount.tsx';
import { classes } from '../../foundation/kit/classes.ts';
import { ErrorBoundary } from '../../foundation/kit/error-boundary.tsx';
import edges from '../../foundation/kit/fading-edges.module.css';
import { MeasureColumn } from '../../foundation/kit/layout.tsx';
import { MOTION_BASE } from '../../foundation/kit/motion.ts';
import { keepUnpressed } from '../../foundation/kit/stray-presses.ts';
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
  const [first, ...waiting] = blocking;
  const [area, setArea] = useState<HTMLElement | null>(null);
  const asked = first?.id;
  // A new request is read from its beginning.
  useEffect(() => {
    if (asked && area) area.scrollTop = 0;
  }, [asked, area]);
  // When one comes or goes, the others move beneath the pointer. Those that wait unseen move nothing.
  const requests = (showsBlocking ? blocking : blocking.slice(0, 1)).map(({ id }) => id).join('\n');
  // biome-ignore lint/correctness/useExhaustiveDependencies: see above.
  useEffect(() => keepUnpressed(area), [requests, area]);
  // A lower window, or a longer message, leaves the cards less room.
  useEffect(() => {
    if (!area) return;
    const sizes = new ResizeObserver(() => showSubject(area));
    sizes.observe(area);
    return () => sizes.disconnect();
  }, [area]);
  if (cards.length === 0) return null;
  return (
    <>
      <div className={classes(edges.fades, styles.scroller, styles.management)}>
        <MeasureColumn>{management.map(card => drawn(card))}</MeasureColumn>
      </div>
      <div ref={setArea} className={classes(edges.fades, styles.scroller)}>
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

/** Marks what a request is about: the command, or the rules. */
export const SUBJECT = { 'data-subject': '' };

/** Scrolls back as far as it, since the buttons below may be in sight. */
function showSubject(area: Element | null | undefined): void {
  const subject = area?.querySelector('[data-asks] [data-subject]');
  if (!area || !subject) return;
  const isCut = subject.getBoundingClientRect().top < area.getBoundingClientRect().top;
  if (isCut) subject.scrollIntoView({ block: 'start' });
}

/**
 * A request may fill the area by itself, so what the user must not miss is scrolled to, once it has grown into its
 * place: as far as the request's subject stays in sight, since its buttons do. Each new `news` does that again; null is
 * none.
 */
export function useShownWhenNew<Shown extends HTMLElement>(news: string | null) {
  const element = useRef<Shown>(null);
  useEffect(() => {
    if (news === null) return;
    // Also when it is no news any more by then.
    const show = () => {
      element.current?.scrollIntoView({ block: 'nearest' });
      showSubject(element.current?.closest(`.${styles.scroller}`));
    };
    setTimeout(show, MOTION_BASE * 1000 + 50);
  }, [news]);
  return element;
}

const drawn = ({ id, render }: StackCard, show = true) => (
  <CardMount key={id} show={show} k={id}>
    <Slot>{render}</Slot>
  </CardMount>
);

/** The card and the space below it, which grow and shrink together. */
const Slot = ({ children }: { children: ReactNode }) => (
  <div className={styles.slot}>
    <ErrorBoundary data={[children]}>{children}</ErrorBoundary>
  </div>
);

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
