/** Turns a text selection in the transcript into a quote, which a floating toolbar offers. */
import { type RefObject, useEffect, useState } from 'react';
import { buildQuoteBlock } from '../rules/text.ts';

export interface Quote {
  /** Markdown, ready for the composer. */
  block: string;
  /** Where the selection begins, in pixels of the window. */
  top: number;
  left: number;
}

function quoteSelection(scroller: Element | null): Quote | null {
  const selection = document.getSelection();
  // The anchor is where the user began to select. A selection that begins in the transcript and
  // ends outside it still counts, the reverse doesn't.
  if (!selection || selection.isCollapsed || !scroller?.contains(selection.anchorNode)) return null;
  const block = buildQuoteBlock(selection.toString());
  const { top, left, width, height } = selection.getRangeAt(0).getBoundingClientRect();
  return block && (width > 0 || height > 0) ? { block, top, left } : null;
}

interface TranscriptSelectionOptions {
  scrollerRef: RefObject<Element | null>;
  /** What the user does in it leaves the quote alone. */
  toolbarRef: RefObject<Element | null>;
  sessionId: string;
  onQuote: (block: string) => void;
  onQuoteNewSession: (block: string) => void;
}

export function useTranscriptSelection(options: TranscriptSelectionOptions) {
  const { scrollerRef, toolbarRef, sessionId, onQuote, onQuoteNewSession } = options;
  const [shown, setShown] = useState<{ quote: Quote; sessionId: string } | null>(null);
  // The quote is tied to its session, so it is gone in the very render that brings another
  // session, before any effect runs.
  const quote = shown?.sessionId === sessionId ? shown.quote : null;

  useEffect(() => {
    const listeners = new AbortController();
    const isInToolbar = (node: EventTarget | null) =>
      node instanceof Node && toolbarRef.current?.contains(node) === true;
    const hide = () => setShown(null);
    const show = () => {
      const quote = quoteSelection(scrollerRef.current);
      setShown(quote && { quote, sessionId });
    };
    // Scroll events of an element don't bubble, so the document hears them just in the capture
    // phase. Events from inside the toolbar are dropped, or a press on its button would hide it
    // before the click.
    const on = (name: string, act: (event: Event) => void) =>
      document.addEventListener(name, event => isInToolbar(event.target) || act(event), {
        capture: true,
        signal: listeners.signal,
      });
    on('pointerdown', hide);
    on('pointerup', show);
    on('keyup', event => ((event as KeyboardEvent).key === 'Escape' ? hide() : show()));
    on('scroll', ({ target }) => target === scrollerRef.current && hide());
    // This event comes from the document and doesn't tell where the user is, so the focused
    // element is asked instead. A missing selection counts as collapsed.
    on('selectionchange', () => {
      if (!isInToolbar(document.activeElement) && document.getSelection()?.isCollapsed !== false) hide();
    });
    return () => listeners.abort();
  }, [scrollerRef, toolbarRef, sessionId]);

  // The quote was captured by this render, so it can still be handed over after the state is
  // cleared.
  const handTo = (take: (block: string) => void) => () => {
    setShown(null);
    if (quote) take(quote.block);
  };
  return { quote, quoteNow: handTo(onQuote), quoteNewSessionNow: handTo(onQuoteNewSession) };
}
