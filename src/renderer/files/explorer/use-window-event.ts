import { useEffect, useEffectEvent } from 'react';

/** Listens while the view is mounted; `callback` may be a new function at every drawing. */
export function useWindowEvent<K extends keyof WindowEventMap>(
  type: K,
  callback: (event: WindowEventMap[K]) => void,
): void {
  const hear = useEffectEvent(callback);
  useEffect(() => {
    const listener = (event: WindowEventMap[K]) => hear(event);
    window.addEventListener(type, listener);
    return () => window.removeEventListener(type, listener);
  }, [type]);
}
