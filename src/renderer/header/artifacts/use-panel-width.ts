/** The panel's width, which the user drags and this device remembers. */
import { type PointerEvent, useState } from 'react';
import { readText, writeText } from '../../foundation/page-storage.ts';

const WIDTH_KEY = 'brelo:artifacts:width';
const MIN_WIDTH = 280;
const MAX_WIDTH = 520;
const DEFAULT_WIDTH = 340;

const clampWidth = (width: number): number => Math.min(MAX_WIDTH, Math.max(MIN_WIDTH, width));

function loadWidth(): number {
  // Number('') is 0, which would be clamped to 280. NaN leads to the default of 340 instead.
  const stored = Number(readText(WIDTH_KEY) || Number.NaN);
  return Number.isFinite(stored) ? clampWidth(stored) : DEFAULT_WIDTH;
}

const persistWidth = (width: number): void => writeText(WIDTH_KEY, String(width));

export function usePanelWidth() {
  const [width, setWidth] = useState(loadWidth);
  const [grip, setGrip] = useState<{ x: number; width: number } | null>(null);
  const handle = {
    onPointerDown(event: PointerEvent) {
      event.preventDefault();
      event.currentTarget.setPointerCapture(event.pointerId);
      setGrip({ x: event.clientX, width });
    },
    onPointerMove({ clientX }: PointerEvent) {
      // Dragging left widens: gripped at x 900 with 340, a move to 850 gives 390. Reckoned from
      // the grip and not from the last move, so the edge meets the pointer again after passing a
      // limit.
      if (grip) setWidth(clampWidth(grip.width - (clientX - grip.x)));
    },
    onPointerUp({ clientX }: PointerEvent) {
      // Stored once, at the end of the drag.
      if (grip) persistWidth(clampWidth(grip.width - (clientX - grip.x)));
      setGrip(null);
    },
    // The width stays as last drawn but isn't stored.
    onPointerCancel: () => setGrip(null),
  };
  return { width, dragging: grip !== null, handle };
}
