import type { Stop } from './api.ts';

/** A set of callbacks. Adding one returns the function that removes it. */
export class Listeners<Payload = void> {
  private readonly set = new Set<{ callback: (payload: Payload) => void }>();

  add(callback: (payload: Payload) => void): Stop {
    const entry = { callback };
    this.set.add(entry);
    return () => this.set.delete(entry);
  }

  get size(): number {
    return this.set.size;
  }

  tell(payload: Payload): void {
    for (const { callback } of [...this.set]) callback(payload);
  }
}
