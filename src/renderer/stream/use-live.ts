import { useCallback, useSyncExternalStore } from 'react';
import type { StoreApi } from 'zustand/vanilla';

/** A hidden window draws no frames, yet what a view does upon a change has to happen there too. */
const HIDDEN_WINDOW_MS = 250;

const waiting = new Set<() => void>();
let frameComes = false;

function onNextFrame(callback: () => void): void {
  waiting.add(callback);
  if (frameComes) return;
  frameComes = true;
  const tell = () => {
    cancelAnimationFrame(frame);
    clearTimeout(timer);
    frameComes = false;
    const callbacks = [...waiting];
    waiting.clear();
    for (const callback of callbacks) callback();
  };
  const frame = requestAnimationFrame(tell);
  const timer = setTimeout(tell, HIDDEN_WINDOW_MS);
}

/**
 * What a view shows of a session's live state. A store changes with every piece of text, hundreds of times a
 * second; its views are drawn again once for each frame of the display. `select` must hand back the same value
 * as long as nothing changed.
 */
export function useLive<Fields, Value>(store: StoreApi<Fields>, select: (fields: Fields) => Value): Value {
  const subscribe = useCallback(
    (redraw: () => void) => {
      const stop = store.subscribe(() => onNextFrame(redraw));
      return () => {
        stop();
        waiting.delete(redraw);
      };
    },
    [store],
  );
  return useSyncExternalStore(subscribe, () => select(store.getState()));
}
