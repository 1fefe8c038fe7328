type Fields = Record<string, unknown>;

const isRecord = (value: unknown): value is Fields => typeof value === 'object' && value !== null;

/** Most of what the box repeats hasn't changed, so this makes no objects on the way. */
export function isEqual(a: unknown, b: unknown): boolean {
  if (Object.is(a, b)) return true;
  if (!isRecord(a) || !isRecord(b) || Array.isArray(a) !== Array.isArray(b)) return false;
  const keys = Object.keys(a);
  return (
    keys.length === Object.keys(b).length &&
    keys.every(key => Object.hasOwn(b, key) && isEqual(a[key], b[key]))
  );
}

export const isEmpty = (fields: object): boolean => Object.keys(fields).length === 0;

/** Those fields of `next` that differ from `held`. */
export const changesTo = <Fields extends object>(held: Fields, next: Partial<Fields>): Partial<Fields> =>
  Object.fromEntries(
    Object.entries(next).filter(([field, value]) => !isEqual(held[field as keyof Fields], value)),
  ) as Partial<Fields>;

/**
 * `next`, with every part that equals its place in `held` taken from `held`. The box sends whole lists
 * when one entry changes; this way only that entry is a new object, and the rows of the others can rest.
 */
export function keepSame<T>(held: unknown, next: T): T {
  if (isEqual(held, next)) return held as T;
  if (!isRecord(held) || !isRecord(next) || Array.isArray(held) !== Array.isArray(next)) return next;
  const kept = Object.entries(next).map(([key, value]) => [key, keepSame(held[key], value)] as const);
  return (Array.isArray(next) ? kept.map(entry => entry[1]) : Object.fromEntries(kept)) as T;
}

/** Whether two lists hold the very same entries. */
export const sameItems = (a: readonly unknown[], b: readonly unknown[]): boolean =>
  a.length === b.length && a.every((item, index) => item === b[index]);

/** The same for a list whose entries move about: each is compared with the held one of its own key. */
export function keepSameByKey<T>(held: T[], next: T[], keyOf: (entry: T) => unknown): T[] {
  const byKey = new Map(held.map(entry => [keyOf(entry), entry]));
  const kept = next.map(entry => keepSame(byKey.get(keyOf(entry)), entry));
  return sameItems(held, kept) ? held : kept;
}

/** How many entries at their beginning two lists share. A piece of streamed text leaves all but the last. */
export function sharedHead(a: readonly unknown[], b: readonly unknown[]): number {
  const length = Math.min(a.length, b.length);
  let at = 0;
  while (at < length && a[at] === b[at]) at += 1;
  return at;
}
