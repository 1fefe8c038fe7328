/*
 * Draws a small toolbar for a quote through a portal on the document's body, so the transcript's
 * own boxes don't contain it. It is first rendered out of sight; the layout effect then measures
 * it through the caller's ref and sets its place before the browser paints. A new quote object
 * measures and places it again.
 */
import { type RefObject, useLayoutEffect, useState } from 'react';
import { createPortal } from 'react-dom';
import { Button } from '../../foundation/kit/buttons.tsx';
import { classes } from '../../foundation/kit/classes.ts';
import type { Quote } from '../../stream/selection.ts';
import styles from './quote-toolbar.module.css';

/** To the window's edges. */
const MARGIN = 8;
const GAP = 4;
/** Out of sight, but measurable. */
const UNPLACED = { top: -9999, left: -9999 };

interface QuoteToolbarProps {
  quote: Quote | null;
  toolbarRef: RefObject<HTMLDivElement | null>;
  /** Each is left out where it can't be done. */
  onQuote?: () => void;
  onQuoteNewSession?: () => void;
}

/** Stands above a selection and takes it into the composer. */
export function QuoteToolbar({ quote, toolbarRef, onQuote, onQuoteNewSession }: QuoteToolbarProps) {
  const [place, setPlace] = useState(UNPLACED);
  useLayoutEffect(() => {
    if (!quote) return;
    const { offsetWidth = 0, offsetHeight = 0 } = toolbarRef.current ?? {};
    // In a window 800 wide, a toolbar of 200 has a max of 600, so a quote at 700 is placed at 592.
    // Where the toolbar is wider than the window, the outer Math.max wins and it starts at 8.
    const clamp = (value: number, max: number) => Math.max(MARGIN, Math.min(value, max - MARGIN));
    setPlace({
      top: clamp(quote.top - offsetHeight - GAP, window.innerHeight - offsetHeight),
      left: clamp(quote.left, window.innerWidth - offsetWidth),
    });
  }, [quote, toolbarRef]);
  if (!quote || !(onQuote || onQuoteNewSession)) return null;
  return createPortal(
    <div
      ref={toolbarRef}
      role="toolbar"
      aria-label="Quote selection"
      className={classes('brelo-quote-toolbar', styles.toolbar)}
      style={place}
    >
      {onQuote && (
        <Button tone="ghost" size="sm" onClick={onQuote}>
          Quote
        </Button>
      )}
      {onQuoteNewSession && (
        <Button tone="ghost" size="sm" onClick={onQuoteNewSession}>
          Quote in new session
        </Button>
      )}
    </div>,
    document.body,
  );
}
