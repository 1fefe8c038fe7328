import { useEffect, useRef, useState } from 'react';
import { useStore } from '../../foundation/store/store.ts';

/** A reply that says neither yes nor no is as good as none. */
export function verdictOf<Reply extends { ok: boolean }>(reply: Reply): Reply {
  if (typeof reply?.ok !== 'boolean') throw new Error('Unexpected response from the box.');
  return reply;
}

/** One write at a time for a whole table: a press meanwhile is dropped. `busyKey` names the row being written. */
export function useOneWrite() {
  const [busyKey, setBusyKey] = useState<string | null>(null);
  const running = useRef(false);
  const shown = useRef(false);
  useEffect(() => {
    shown.current = true;
    return () => {
      shown.current = false;
    };
  }, []);
  /** For a failure that comes when the user has left the table. */
  function toastIfGone(message: string): void {
    if (!shown.current) useStore.getState().pushAppToast({ tone: 'error', message });
  }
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
  return { busyKey, exclusively, toastIfGone };
}
