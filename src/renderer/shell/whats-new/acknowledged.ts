/** Which releases of a box the user has seen, and in which revision of their notes. */
import type { ChangelogEntry } from '../../../shared/box-services.ts';
import { pageStorage, readJson } from '../../foundation/page-storage.ts';
import { isObj } from '../../rules/values.ts';

const WHATS_NEW_STORAGE_PREFIX = 'brelo:whats-new:';
const MAX_SHOWN_ENTRIES = 5;
const MAX_STORED_VERSIONS = 50;

/** Each version's fingerprint, the first acknowledged first. */
export type Acknowledged = ReadonlyMap<string, string>;

/** Null when nothing usable is stored. */
function normalizeStored(raw: unknown): Acknowledged | null {
  if (!isObj(raw) || !isObj(raw.versions)) return null;
  const entries = Object.entries(raw.versions);
  return new Map(entries.filter((entry): entry is [string, string] => typeof entry[1] === 'string'));
}

export const readStored = (serverId: string): Acknowledged | null =>
  normalizeStored(readJson(WHATS_NEW_STORAGE_PREFIX + serverId));

export function writeStored(serverId: string, acknowledged: Acknowledged): void {
  try {
    const record = { versions: Object.fromEntries(acknowledged) };
    pageStorage().setItem(WHATS_NEW_STORAGE_PREFIX + serverId, JSON.stringify(record));
  } catch (error) {
    console.error("[whats-new] couldn't save acknowledgements:", error);
  }
}

const fingerprintOf = ({ fingerprint }: ChangelogEntry): string => fingerprint ?? '';

/** The releases to show, the newest first; null on the first meeting with a box, which only sets the baseline. */
export function decideWhatsNew(
  stored: Acknowledged | null,
  entries: readonly ChangelogEntry[],
): ChangelogEntry[] | null {
  if (entries.length === 0) return [];
  if (!stored) return null;
  return entries
    .filter((entry, index) => {
      const seen = stored.get(entry.version);
      // Corrections of older notes are no news.
      return seen === undefined || (index === 0 && seen !== fingerprintOf(entry));
    })
    .slice(0, MAX_SHOWN_ENTRIES);
}

export function acknowledge(stored: Acknowledged | null, entries: readonly ChangelogEntry[]): Acknowledged {
  const next = new Map(stored);
  for (const entry of entries.toReversed()) next.set(entry.version, fingerprintOf(entry));
  return new Map([...next].slice(-MAX_STORED_VERSIONS));
}

/** The version that the user last saw, unless it is the newest one's notes that have changed. */
export function previousVersion(
  stored: Acknowledged | null,
  entries: readonly ChangelogEntry[],
  unseen: readonly ChangelogEntry[],
): string | null {
  const [newest] = unseen;
  if (!stored || !newest || stored.has(newest.version)) return null;
  const listed = entries.find(({ version }) => stored.has(version));
  return listed?.version ?? [...stored.keys()].at(-1) ?? null;
}
