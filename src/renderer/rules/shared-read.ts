/** One read at a time, however many ask for it. The read deals with its own failures. */
export function sharedRead(read: () => Promise<void>) {
  let running = false;
  let outdated = false;
  async function ensure(): Promise<void> {
    if (running) return;
    running = true;
    try {
      do {
        outdated = false;
        await read();
      } while (outdated);
    } finally {
      running = false;
    }
  }
  return {
    /** Who comes while it runs is served by it. */
    ensure,
    /** Something has changed: a read under way may have missed it, so one more follows. */
    refresh(): Promise<void> {
      outdated = true;
      return ensure();
    },
  };
}
