import { type RefObject, useLayoutEffect, useState } from 'react';

/** In whole pixels, and 0 until it is measured. An element that is hidden keeps the width it had. */
export function useElementWidth(element: RefObject<HTMLElement | null>): number {
  const [width, setWidth] = useState(0);
  useLayoutEffect(() => {
    const measured = element.current!;
    const measure = () => setWidth(held => measured.offsetWidth || held);
    measure();
    const sizes = new ResizeObserver(measure);
    sizes.observe(measured);
    return () => sizes.disconnect();
  }, [element]);
  return width;
}
