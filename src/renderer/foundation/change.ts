/** For what is kept outside the store: views hear of a change, and read what they show of it again. */
export function createChange() {
  const listeners = new Set<() => void>();
  return {
    /** Fits `useSyncExternalStore`. */
    subscribe(listener: () => void): () => void {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    notify(): void {
      for (const listener of listeners) listener();
    },
  };
}
