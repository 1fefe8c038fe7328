import { useRef, useState } from 'react';

export interface Turns {
  /** The key of the action that runs. */
  busy: string | null;
  /** Does nothing while another action runs. The action deals with its own failures. */
  run: (key: string, action: () => Promise<unknown>) => Promise<void>;
}

/** For a list whose rows share one action at a time, and show which of them it is. */
export function useTurns(): Turns {
  const [busy, setBusy] = useState<string | null>(null);
  const running = useRef(false);
  async function run(key: string, action: () => Promise<unknown>): Promise<void> {
    if (running.current) return;
    running.current = true;
    setBusy(key);
    try {
      await action();
    } finally {
      running.current = false;
      setBusy(null);
    }
  }
  return { busy, run };
}
