/**
 * The page's key-value storage, for whoever keeps something in it. The demo puts one in its place
 * that forgets. Reads and writes throw as the browser's own do; most callers want the calm ones below.
 */
export type PageStorage = Pick<Storage, 'getItem' | 'setItem' | 'removeItem' | 'key' | 'length'>;

let replacement: PageStorage | undefined;

export const pageStorage = (): PageStorage => replacement ?? window.localStorage;

export function replacePageStorage(storage: PageStorage | undefined): void {
  replacement = storage;
}

export function memoryStorage(): PageStorage {
  const entries = new Map<string, string>();
  return {
    getItem: key => entries.get(key) ?? null,
    setItem: (key, value) => void entries.set(key, value),
    removeItem: key => void entries.delete(key),
    key: index => [...entries.keys()][index] ?? null,
    get length() {
      return entries.size;
    },
  };
}

/** The stored text, or null when there is none or storage can't be read. */
export function readText(key: string): string | null {
  try {
    return pageStorage().getItem(key);
  } catch {
    return null;
  }
}

/** None where storage is closed: it holds nothing that could be shown. */
export function storedKeys(): string[] {
  try {
    const storage = pageStorage();
    return Array.from({ length: storage.length }, (_, at) => storage.key(at) ?? '');
  } catch {
    return [];
  }
}

/** The stored value, or undefined when there is none, or it is no JSON. */
export function readJson(key: string): unknown {
  const text = readText(key);
  if (text === null) return undefined;
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

/** Null removes the entry. False where storage is full or closed: what was stored before is still there then. */
export function tryToWrite(key: string, text: string | null): boolean {
  try {
    if (text === null) pageStorage().removeItem(key);
    else pageStorage().setItem(key, text);
    return true;
  } catch {
    return false;
  }
}

/** The same where a write that fails costs a preference, never the action that set it. */
export const writeText = (key: string, text: string | null): void => void tryToWrite(key, text);

export const writeJson = (key: string, value: unknown): void => writeText(key, JSON.stringify(value));
