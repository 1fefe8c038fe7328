/** A label of one line. Where its text doesn't fit, a whole copy moves past under the pointer and shows the end. */
import { type CSSProperties, type ReactNode, useLayoutEffect, useRef, useState } from 'react';
import { classes } from './classes.ts';
import styles from './marquee-label.module.css';

const MS_PER_PX = 20;

const measures = new Map<Element, () => void>();

/** One for all labels: when a panel changes its width, all of them are measured in one pass. */
const sizes =
  typeof ResizeObserver === 'undefined'
    ? null
    : new ResizeObserver(entries => {
        for (const { target } of entries) measures.get(target)?.();
      });

// Another font has other widths, while the labels keep theirs.
document.fonts?.addEventListener('loadingdone', () => {
  for (const measure of measures.values()) measure();
});

function onResize(element: Element, measure: () => void): () => void {
  measures.set(element, measure);
  sizes?.observe(element);
  return () => {
    measures.delete(element);
    sizes?.unobserve(element);
  };
}

interface MarqueeLabelProps {
  className?: string;
  title?: string;
  children: ReactNode;
}

export function MarqueeLabel({ className, title, children }: MarqueeLabelProps) {
  const resting = useRef<HTMLSpanElement>(null);
  /** The pixels that are cut off. */
  const [overflow, setOverflow] = useState(0);

  // biome-ignore lint/correctness/useExhaustiveDependencies: another text has another width.
  useLayoutEffect(() => {
    const label = resting.current!;
    const measure = () => {
      // A panel that is hidden has no widths, and keeps what it knew.
      if (label.clientWidth > 0) setOverflow(label.scrollWidth - label.clientWidth);
    };
    // The observer tells of a new element by itself, once the layout is there anyway.
    return onResize(label, measure);
  }, [children]);

  const isCut = overflow > 0;
  return (
    <span
      className={classes(styles.label, className, isCut && 'brelo-marquee')}
      title={title}
      style={isCut ? ({ '--marquee-shift': `${overflow}px` } as CSSProperties) : undefined}
    >
      <span ref={resting} className={styles.resting}>
        {children}
      </span>
      {isCut && (
        <span
          className={styles.moving}
          style={{ transitionDuration: `${overflow * MS_PER_PX}ms` }}
          aria-hidden="true"
        >
          {children}
        </span>
      )}
    </span>
  );
}
