import { useCallback, useLayoutEffect, useRef, useState } from 'react';

/**
 * Only marks a control as busy while `act` is under way: other presses do nothing meanwhile, and get false. `act` tells
 * its own failures.
 */
export function useBusy<Args extends unknown[], Result>(act: (...args: Args) => Promise<Result>) {
  const [busy, setBusy] = useState(false);
  const running = useRef(false);
  const latest = useRef(act);
  useLayoutEffect(() => {
    latest.current = act;
  });
  const run = useCallback(async (...args: Args): Promise<Result | false> => {
    if (running.current) return false;
    running.current = true;
    setBusy(true);
    try {
      return await latest.current(...args);
    } finally {
      running.current = false;
      setBusy(false);
    }
  }, []);
  return { run, busy };
}
