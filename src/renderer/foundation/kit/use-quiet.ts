import { useEffect, useState } from 'react';
import { isSomebodyInMidText } from './take-focus.ts';

const LOOK_EVERY_MS = 500;

/**
 * For a dialog that opens by itself: true once nobody is writing, and then for as long as it is wanted. `isAwaited`: its
 * user has asked for something that leads to it.
 */
export function useQuiet(isWanted: boolean, isAwaited = false): boolean {
  const [isQuiet, setQuiet] = useState(false);
  useEffect(() => {
    if (!isWanted) return;
    const look = () => setQuiet(held => held || !isSomebodyInMidText(!isAwaited));
    look();
    const looking = setInterval(look, LOOK_EVERY_MS);
    return () => {
      clearInterval(looking);
      setQuiet(false);
    };
  }, [isWanted, isAwaited]);
  return isWanted && isQuiet;
}
