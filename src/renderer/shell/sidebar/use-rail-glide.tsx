import { type PointerEvent, useMemo, useRef } from 'react';
import { classes } from '../../foundation/kit/classes.ts';
import styles from './rail.module.css';

/**
 * One highlight that follows the pointer from row to row. It is moved by hand, since the pointer passes many rows
 * while the rail scrolls, and drawing the rail anew for each would cost frames.
 */
export function useRailGlide() {
  const container = useRef<HTMLDivElement>(null);
  const highlight = useRef<HTMLDivElement>(null);
  const hovered = useRef<Element | null>(null);

  return useMemo(() => {
    const hide = () => {
      hovered.current = null;
      if (highlight.current) highlight.current.dataset.shown = 'false';
    };

    const onPointerOver = ({ target }: PointerEvent) => {
      const [rail, glide] = [container.current, highlight.current];
      const row = (target as Element).closest('[data-rail-row]');
      if (!rail || !glide || !row || !rail.contains(row)) return hide();
      if (row === hovered.current) return;
      hovered.current = row;

      const [at, from] = [row.getBoundingClientRect(), rail.getBoundingClientRect()];
      const box = {
        top: at.top - from.top + rail.scrollTop,
        left: at.left - from.left + rail.scrollLeft,
        width: at.width,
        height: at.height,
      };
      if (glide.dataset.shown === 'false') {
        // Hidden before, it starts out here and doesn't slide in from where it last was.
        glide.dataset.snap = 'true';
        requestAnimationFrame(() => {
          // Reading its place makes the browser take the new one in while nothing animates.
          if (glide.offsetTop >= 0) glide.dataset.snap = 'false';
        });
      }
      for (const [side, px] of Object.entries(box)) glide.style.setProperty(side, `${px}px`);
      glide.dataset.shown = 'true';
    };

    return {
      containerProps: { ref: container, onPointerOver, onPointerLeave: hide },
      // Drawn once with these values, which React leaves alone from then on.
      glide: (
        <div
          ref={highlight}
          className={classes('rail-glide', styles.glide)}
          data-shown="false"
          data-snap="false"
          aria-hidden="true"
        />
      ),
    };
  }, []);
}
