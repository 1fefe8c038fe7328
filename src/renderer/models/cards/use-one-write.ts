import { useRef, useState } from 'react';

/** One write at a time for a whole table: a press meanwhile is dropped. `busyKey` names the row being written. */
export function useOneWrite() {
  const [busyKey, setBusyKey] = useState<string | null>(null);
  const running = useRef(false);
  async function exclusively<Result>(key: string, write: () => Promise<Result>): Promise<Result | undefined> {
    if (running.current) return;
    running.current = true;
    setBusyKey(key);
    try {
      return await write();
    } finally {
      running.current = false;
      setBusyKey(null);
    }
  }
  return { busyKey, exclusively };
}
