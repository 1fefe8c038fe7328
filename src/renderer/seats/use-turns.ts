import { useState } from 'react';
import { useBusy } from '../foundation/use-busy.ts';

export interface Turns {
  /** The key of the action that runs. */
  busy: string | null;
  /** Does nothing while another action runs. The action deals with its own failures. */
  run: (key: string, action: () => Promise<unknown>) => Promise<unknown>;
}

/** For a list whose rows share one action at a time, and show which of them it is. */
export function useTurns(): Turns {
  const [key, setKey] = useState<string | null>(null);
  const { run, busy } = useBusy((next: string, action: () => Promise<unknown>) => {
    setKey(next);
    return action();
  });
  return { busy: busy ? key : null, run };
}
