import { useEffect, useState } from 'react';
import { ofBox } from '../../foundation/box-left.ts';

/** The rows that have come in. They don't come in anew when they are scrolled out of sight and back. */
const arrived = ofBox(new Set<string>());

/** Whether a part of a row slides in. Decided once, at its first drawing: only if the row is `entering` then. */
export function useArrival(id: string, entering: boolean): boolean {
  const [arrives] = useState(() => entering && !arrived.has(id));
  useEffect(() => {
    if (arrives) arrived.add(id);
  }, [arrives, id]);
  return arrives;
}
