/** Version numbers, read and compared. What follows the first hyphen plays no part. */

type VersionTriple = [major: number, minor: number, patch: number];

const isDigits = (text: string): boolean => /^\d+$/.test(text);

const releaseOf = (version: unknown): string =>
  String(version ?? '')
    .trim()
    .split('-', 1)[0]!;

/** A version with any unreadable piece counts as 0.0.0, never as half of itself. */
export function parseVersion(version: unknown): VersionTriple {
  const pieces = releaseOf(version).split('.');
  if (!pieces.every(isDigits)) return [0, 0, 0];
  const [major = 0, minor = 0, patch = 0] = pieces.map(Number);
  return [major, minor, patch];
}

export function compareVersions(a: unknown, b: unknown): -1 | 0 | 1 {
  const left = parseVersion(a);
  const right = parseVersion(b);
  const at = left.findIndex((part, i) => part !== right[i]);
  if (at < 0) return 0;
  return left[at]! < right[at]! ? -1 : 1;
}

/** Only the head has to be readable: "1.x" has major 1. */
export function majorOf(version: unknown): number {
  const head = releaseOf(version).split('.', 1)[0]!;
  return isDigits(head) ? Number(head) : 0;
}

/** The box has come back as another version than the one that was told to upgrade. */
export const boxUpgradeLanded = (
  versionBefore: string | null | undefined,
  versionNow: string | null | undefined,
): boolean => Boolean(versionBefore && versionNow && versionBefore !== versionNow);
