/*
 * Draws markdown cut to a height of some lines, with a button that opens and closes it. An effect
 * compares the content's full height with the visible one, and the result decides on the fade and
 * the button. It measures again when the text, the state or the element's size changes.
 */
import { memo, useLayoutEffect, useRef, useState } from 'react';
import { LINK_BTN } from '../../foundation/kit/buttons.tsx';
import { classes } from '../../foundation/kit/classes.ts';
import { renderMarkdown } from '../text/markdown.tsx';
import styles from './clamped-markdown.module.css';

interface ClampedMarkdownProps {
  text: string;
  lines?: number;
  bodyClass?: string;
  toggleClass?: string;
}

/** The first lines of a text, fading out, and a way to the rest. */
export const ClampedMarkdown = memo(function ClampedMarkdown({
  text,
  lines = 3,
  bodyClass,
  toggleClass,
}: ClampedMarkdownProps) {
  const [isOpen, setOpen] = useState(false);
  const [overflows, setOverflows] = useState(false);
  const body = useRef<HTMLDivElement>(null);

  // biome-ignore lint/correctness/useExhaustiveDependencies: another text, or its other state, measures otherwise.
  useLayoutEffect(() => {
    const element = body.current!;
    // Both heights are rounded to whole pixels, so a difference of one doesn't count as overflow.
    const measure = () => setOverflows(element.scrollHeight > element.clientHeight + 1);
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    return () => observer.disconnect();
  }, [text, isOpen]);

  // An opened text has no height limit and so stops overflowing; `isOpen` keeps the button there
  // to close it. Three lines make a limit of 4.5em.
  return (
    <>
      <div
        ref={body}
        className={classes(styles.body, !isOpen && overflows && styles.fading, bodyClass)}
        style={isOpen ? undefined : { maxHeight: `${lines * 1.5}em` }}
      >
        {renderMarkdown(text)}
      </div>
      {(overflows || isOpen) && (
        <button
          type="button"
          className={classes(LINK_BTN, styles.toggle, toggleClass)}
          aria-expanded={isOpen}
          onClick={() => setOpen(!isOpen)}
        >
          {isOpen ? 'Show less' : 'Show more'}
        </button>
      )}
    </>
  );
});
