import { type MouseEvent, useRef } from 'react';

/** Handlers for a layer that hear clicks beside its panel, but not a drag that began inside, such as a selection. */
export function useClickBeside(panel: HTMLElement | null, onClick: (() => void) | undefined) {
  const pressedInside = useRef(false);
  const isBeside = ({ currentTarget, target }: MouseEvent) =>
    currentTarget.contains(target as Node) && !panel?.contains(target as Node);
  return {
    onMouseDown: (event: MouseEvent) => {
      pressedInside.current = !isBeside(event);
    },
    onClick: (event: MouseEvent) => {
      if (isBeside(event) && !pressedInside.current) onClick?.();
      pressedInside.current = false;
    },
  };
}
