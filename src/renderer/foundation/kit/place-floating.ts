export type Placement = 'above' | 'below';
export type Align = 'start' | 'center' | 'end';

export interface Placed {
  top: number;
  left: number;
  side: Placement;
}

/** What floats keeps this far from the window's edges. */
const EDGE = 8;

/** Puts a surface next to its anchor, on the other side only when it doesn't fit and there is more room. */
export function placeFloating(
  anchor: Pick<DOMRect, 'top' | 'bottom' | 'left' | 'right'>,
  size: { width?: number; height?: number },
  viewport: { width: number; height: number },
  placement: Placement,
  align: Align,
  gap = 4,
): Placed {
  const { width = 0, height = 0 } = size;
  const room = { above: anchor.top - EDGE, below: viewport.height - anchor.bottom - EDGE };
  const other = placement === 'above' ? 'below' : 'above';
  const side = height + gap > room[placement] && room[other] > room[placement] ? other : placement;
  const top = side === 'below' ? anchor.bottom + gap : anchor.top - height - gap;
  const left =
    align === 'end'
      ? anchor.right - width
      : align === 'center'
        ? (anchor.left + anchor.right - width) / 2
        : anchor.left;
  return {
    top: Math.max(EDGE, Math.min(top, viewport.height - height - EDGE)),
    left: Math.max(EDGE, Math.min(left, viewport.width - width - EDGE)),
    side,
  };
}
