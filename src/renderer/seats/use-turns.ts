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

export interface RowTurns {
  /** The rows that have an action running. */
  busy: ReadonlySet<string>;
  run: (key: string, action: () => Promise<unknown>) => Promise<void>;
}

const NONE: ReadonlySet<string> = new Set();

/** For rows that each wait for themselves: an action that gets no answer holds up no other row. */
export function useRowTurns(): RowTurns {
  const [busy, setBusy] = useState(NONE);
  const running = useRef(new Set<string>());
  async function run(key: string, action: () => Promise<unknown>): Promise<void> {
    if (running.current.has(key)) return;
    running.current.add(key);
    setBusy(new Set(running.current));
    try {
      await action();
    } finally {
      running.current.delete(key);
      setBusy(new Set(running.current));
    }
  }
  return { busy, run };
}
