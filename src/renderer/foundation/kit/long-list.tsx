import { type ReactNode, type Ref, useCallback, useImperativeHandle, useRef, useState } from 'react';
import { Virtuoso, type VirtuosoHandle } from 'react-virtuoso';

/** Enough for any height, until that is measured. */
export const FIRST_ROWS = 24;

export interface LongListHandle {
  show(index: number): void;
}

function scrollerAround(element: HTMLElement): HTMLElement | null {
  const around = element.parentElement;
  if (!around || /auto|scroll/.test(getComputedStyle(around).overflowY)) return around;
  return scrollerAround(around) ?? around;
}

/** Finds the element that scrolls what `place`, as a ref, is given to. Null until it is there. */
export function useScroller() {
  const [scroller, setScroller] = useState<HTMLElement | null>(null);
  const place = useCallback(
    (element: HTMLElement | null) => setScroller(element && scrollerAround(element)),
    [],
  );
  return { scroller, place };
}

interface LongListProps<Row> {
  ref?: Ref<LongListHandle>;
  rows: readonly Row[];
  /** About how high most rows are, in pixels. */
  rowPx: number;
  keyOf: (row: Row) => string;
  children: (row: Row) => ReactNode;
}

/** Draws only the rows in sight, however many there are. What is around it scrolls. */
export function LongList<Row>({ ref, rows, rowPx, keyOf, children: draw }: LongListProps<Row>) {
  const list = useRef<VirtuosoHandle>(null);
  const { scroller, place } = useScroller();
  useImperativeHandle(ref, () => ({ show: index => list.current?.scrollIntoView({ index }) }), []);
  return (
    <div ref={place}>
      {scroller && (
        <Virtuoso
          ref={list}
          customScrollParent={scroller}
          data={rows}
          defaultItemHeight={rowPx}
          increaseViewportBy={6 * rowPx}
          initialItemCount={Math.min(rows.length, FIRST_ROWS)}
          skipAnimationFrameInResizeObserver
          computeItemKey={(_, row) => keyOf(row)}
          itemContent={(_, row) => draw(row)}
        />
      )}
    </div>
  );
}
