import { useLayoutEffect, useRef, useState } from 'react';
import { MOTION_BASE, MOTION_EASE } from '../../foundation/kit/motion.ts';

type Place = 'closed' | 'beside' | 'expanded';

/** How much of the pane is in sight, in the middle of a slide too. */
function widthInSight(pane: HTMLElement | null): number {
  const split = pane?.parentElement;
  return split ? split.getBoundingClientRect().right - pane.getBoundingClientRect().left : 0;
}

/** The width that the style sheet gives the pane where it is going. */
function restingWidth(pane: HTMLElement): number {
  const held = pane.style.width;
  pane.style.width = '';
  const width = pane.offsetWidth;
  pane.style.width = held;
  return width;
}

/**
 * Slides a pane at the right edge from place to place, but not when its split comes on screen. Meanwhile the pane
 * has to stay mounted and keep `heldWidth`, so that nothing in it is laid out again.
 */
export function useSlide(active: boolean, place: Place) {
  const pane = useRef<HTMLDivElement>(null);
  const [last, setLast] = useState({ active, place });
  const [slide, setSlide] = useState<{ from: number; place: Place } | null>(null);
  const [heldWidth, setHeldWidth] = useState(0);
  if (last.active !== active || last.place !== place) {
    const moves = active && last.active && !matchMedia('(prefers-reduced-motion: reduce)').matches;
    setLast({ active, place });
    // Measured while drawing, since afterwards the pane is where it is going.
    setSlide(moves ? { from: widthInSight(pane.current), place } : null);
  }

  useLayoutEffect(() => {
    if (!slide || !pane.current) return;
    const to = slide.place === 'closed' ? 0 : restingWidth(pane.current);
    const held = Math.round(Math.max(slide.from, to));
    setHeldWidth(held);
    const animation = pane.current.animate(
      { translate: [`${held - slide.from}px`, `${held - to}px`] },
      { duration: MOTION_BASE * 1000, easing: `cubic-bezier(${MOTION_EASE})`, fill: 'forwards' },
    );
    animation.onfinish = () => setSlide(null);
    return () => animation.cancel();
  }, [slide]);

  return { pane, heldWidth: slide ? heldWidth : undefined };
}
