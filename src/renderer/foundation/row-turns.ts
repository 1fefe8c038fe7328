import { create } from 'zustand';
import { ofBox } from './box-left.ts';

export interface RowTurns {
  /** The rows that have an action running. */
  busy: ReadonlySet<string>;
  /** Does nothing while the row has one. The action deals with its own failures. */
  run: (row: string, action: () => Promise<unknown>) => Promise<void>;
}

const NONE: ReadonlySet<string> = new Set();
const useBusyRows = ofBox(create<Record<string, ReadonlySet<string>>>(() => ({})));

/**
 * For a list whose rows each wait for themselves: an action that gets no answer holds up no other row. Whoever leaves and
 * comes back finds it still under way, and can't begin it a second time.
 */
export function useRowTurns(list: string): RowTurns {
  const busy = useBusyRows(lists => lists[list] ?? NONE);
  const busyNow = () => useBusyRows.getState()[list] ?? NONE;
  return {
    busy,
    async run(row, action) {
      if (busyNow().has(row)) return;
      useBusyRows.setState({ [list]: new Set(busyNow()).add(row) });
      try {
        await action();
      } finally {
        useBusyRows.setState({ [list]: new Set([...busyNow()].filter(other => other !== row)) });
      }
    },
  };
}
