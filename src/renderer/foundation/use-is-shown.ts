import { useCallback, useEffect, useRef } from 'react';

/** Tells, when an answer comes, whether the user still sees the view that has asked. */
export function useIsShown(open = true): () => boolean {
  const shown = useRef(false);
  useEffect(() => {
    shown.current = open;
    return () => {
      shown.current = false;
    };
  }, [open]);
  return useCallback(() => shown.current, []);
}
