/**
 * `next`, with every part that equals its place in `held` taken from `held`. The box sends whole lists
 * when one entry changes; this way only that entry is a new object, and the rows of the others can rest.
 */
export function keepSame<T>(held: unknown, next: T): T {
  if (typeof next !== 'object' || next === null || held === next) return next;
  if (typeof held !== 'object' || held === null || Array.isArray(held) !== Array.isArray(next)) return next;
  const before = new Map(Object.entries(held));
  const entries = Object.entries(next).map(
    ([key, value]) => [key, keepSame(before.get(key), value)] as const,
  );
  const same =
    entries.length === before.size &&
    entries.every(([key, value]) => before.has(key) && Object.is(value, before.get(key)));
  if (same) return held as T;
  return (Array.isArray(next) ? entries.map(entry => entry[1]) : Object.fromEntries(entries)) as T;
}

/** The same for a list whose entries move about: each is compared with the held one of its own key. */
export function keepSameByKey<T>(held: T[], next: T[], keyOf: (entry: T) => unknown): T[] {
  const byKey = new Map(held.map(entry => [keyOf(entry), entry]));
  const kept = next.map(entry => keepSame(byKey.get(keyOf(entry)), entry));
  return kept.length === held.length && kept.every((entry, index) => entry === held[index]) ? held : kept;
}
