/**
 * Starts the work, or, while it is under way, sees to it that it runs once more afterwards: however many
 * ask meanwhile, one more run serves them all.
 */
export function oneAtATime(work: () => Promise<unknown>): () => void {
  let running = false;
  let wanted = false;
  return async () => {
    wanted = true;
    if (running) return;
    running = true;
    while (wanted) {
      wanted = false;
      await work().catch(() => {});
    }
    running = false;
  };
}
