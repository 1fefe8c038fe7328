import { useRef, useState } from 'react';
import { create } from 'zustand';
import { onBoxLeft } from '../foundation/box-left.ts';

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
const useBusyRows = create(() => ({ busy: NONE }));
onBoxLeft(() => useBusyRows.setState({ busy: NONE }));

async function runInRow(key: string, action: () => Promise<unknown>): Promise<void> {
  const { busy } = useBusyRows.getState();
  if (busy.has(key)) return;
  useBusyRows.setState({ busy: new Set(busy).add(key) });
  try {
    await action();
  } finally {
    const others = [...useBusyRows.getState().busy].filter(other => other !== key);
    useBusyRows.setState({ busy: new Set(others) });
  }
}

/**
 * For the accounts' rows, which each wait for themselves: an action that gets no answer holds up no other row. Whoever
 * leaves and comes back finds it still under way, and can't begin it a second time.
 */
export const useRowTurns = (): RowTurns => ({ busy: useBusyRows(({ busy }) => busy), run: runInRow });
