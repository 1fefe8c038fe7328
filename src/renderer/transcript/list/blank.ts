/** A last net for a list that has lost its rows: it wouldn't find them by itself, since it measures only what it draws. */
import { type RefObject, useEffect, useRef } from 'react';

/** After a change it may draw nothing for a moment, until it has heard where it is scrolled to. */
const SETTLE_MS = 100;

/** The list is in sight, and not one of its rows. */
export function isBlank(list: Element, scroller: Element): boolean {
  const window = scroller.getBoundingClientRect();
  const isSeen = ({ top, bottom }: { top: number; bottom: number }) =>
    top < window.bottom - 1 && bottom > window.top + 1;
  if (!isSeen(list.getBoundingClientRect())) return false;
  const [first, last] = [list.firstElementChild, list.lastElementChild];
  if (!first || !last) return true;
  return !isSeen({ top: first.getBoundingClientRect().top, bottom: last.getBoundingClientRect().bottom });
}

/** Looks a moment after the list was drawn, and not more often while it is drawn again and again. */
export function useBlankNet(list: RefObject<Element | null>, onBlank: () => void): void {
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => {
    // By the second frame it has heard of every scroll, and has measured itself, however busy the machine is.
    const lookSoon = (top?: number) =>
      setTimeout(() => requestAnimationFrame(() => requestAnimationFrame(() => look(top))), SETTLE_MS);
    const look = (top?: number) => {
      timer.current = undefined;
      const scroller = list.current?.closest('[data-virtuoso-scroller]');
      if (!scroller || !isBlank(list.current!, scroller)) return;
      // While it scrolls, its rows come after it.
      if (scroller.scrollTop === top) onBlank();
      else timer.current = lookSoon(scroller.scrollTop);
    };
    timer.current ??= lookSoon();
  });
  useEffect(() => () => clearTimeout(timer.current), []);
}
