/** Whether the desktop app and the box can work together. What follows the first hyphen plays no part. */

interface CompatibilityMatrix {
  supportedMajor: number;
}

/** The one major version on which app and box work together. */
const DEFAULT_COMPATIBILITY_MATRIX: Readonly<CompatibilityMatrix> = Object.freeze({
  supportedMajor: 1,
});

export type CompatibilityVariant = 'unknown' | 'incompatible' | 'behind' | 'match';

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

const isClientTooOld = (clientVersion: unknown, minClient: unknown): boolean =>
  compareVersions(clientVersion, minClient) === -1;

/** Only the head has to be readable: "1.x" has major 1. */
function majorOf(version: unknown): number {
  const head = releaseOf(version).split('.', 1)[0]!;
  return isDigits(head) ? Number(head) : 0;
}

export function isCompatible(input: {
  desktopVersion?: string | null;
  boxVersion?: string | null;
  matrix?: CompatibilityMatrix;
}): CompatibilityVariant {
  const { desktopVersion, boxVersion, matrix = DEFAULT_COMPATIBILITY_MATRIX } = input;
  if (!desktopVersion || !boxVersion) return 'unknown';
  if (majorOf(desktopVersion) !== matrix.supportedMajor || majorOf(boxVersion) !== matrix.supportedMajor) {
    return 'incompatible';
  }
  return compareVersions(boxVersion, desktopVersion) === -1 ? 'behind' : 'match';
}

export function boxNeedsMajorUpgrade(input: {
  clientVersion?: string | null;
  boxVersion?: string | null;
  matrix?: CompatibilityMatrix;
}): boolean {
  const { clientVersion, boxVersion, matrix = DEFAULT_COMPATIBILITY_MATRIX } = input;
  if (!clientVersion || !boxVersion) return false;
  return majorOf(clientVersion) === matrix.supportedMajor && majorOf(boxVersion) < matrix.supportedMajor;
}

export const chooseUpdateSkewVariant = (
  clientVersion: string | null | undefined,
  minClient: string | null | undefined,
): 'ok' | 'outdated' =>
  clientVersion && minClient && isClientTooOld(clientVersion, minClient) ? 'outdated' : 'ok';

/** The box has come back as another version than the one that was told to upgrade. */
export const boxUpgradeLanded = (
  versionBefore: string | null | undefined,
  versionNow: string | null | undefined,
): boolean => Boolean(versionBefore && versionNow && versionBefore !== versionNow);
