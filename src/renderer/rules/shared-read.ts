/** A read that has no answer after so long may never get one, and no longer holds up the next. */
export const READ_PATIENCE_MS = 30_000;

/** For whoever waits for a read that may never end. Null when it is overdue. */
export const orOverdue = <T>(read: Promise<T>, patienceMs = READ_PATIENCE_MS): Promise<T | null> =>
  Promise.race([read, new Promise<null>(resolve => setTimeout(() => resolve(null), patienceMs))]);

function doneOrOverdue(read: Promise<void>, patienceMs: number): Promise<void> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(resolve, patienceMs);
    read.then(resolve, reject).finally(() => clearTimeout(timer));
  });
}

/** One read at a time, however many ask for it. The read deals with its own failures. */
export function sharedRead(read: () => Promise<void>, patienceMs = READ_PATIENCE_MS) {
  let running = false;
  let outdated = false;
  let begun = 0;
  let newestEnded = 0;
  async function readOnce(): Promise<void> {
    const turn = ++begun;
    await read();
    // An overdue read may have put its old answer over a newer one.
    if (turn < newestEnded) void refresh();
    else newestEnded = turn;
  }
  async function ensure(): Promise<void> {
    if (running) return;
    running = true;
    try {
      do {
        outdated = false;
        await doneOrOverdue(readOnce(), patienceMs);
      } while (outdated);
    } finally {
      running = false;
    }
  }
  function refresh(): Promise<void> {
    outdated = true;
    return ensure();
  }
  return {
    /** Reads now, or waits for the read that is under way. */
    ensure,
    /** Something has changed: a read under way may have missed it, so one more follows. */
    refresh,
  };
}
