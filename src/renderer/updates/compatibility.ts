/** Whether the desktop app and the box can work together. */

import { useEffect, useState } from 'react';
import { installedApi } from '../foundation/api.ts';
import { keepSame } from '../rules/keep-same.ts';
import { recordOf, strOrNull } from '../rules/values.ts';
import { compareVersions, majorOf } from './version.ts';

/**
 * Callers may pass another matrix; without one, the default below applies.
 */
interface CompatibilityMatrix {
  supportedMajor: number;
}

/** The one major version on which app and box work together. */
const DEFAULT_COMPATIBILITY_MATRIX: Readonly<CompatibilityMatrix> = Object.freeze({
  supportedMajor: 1,
});

/**
 * The card is shown for 'behind' and 'incompatible'. 'unknown' means that at least one version
 * hasn't been read.
 */
export type CompatibilityVariant = 'unknown' | 'incompatible' | 'behind' | 'match';

/**
 * Just -1 counts as too old; whatever else the comparison yields lets the client pass.
 */
const isClientTooOld = (clientVersion: unknown, minClient: unknown): boolean =>
  compareVersions(clientVersion, minClient) === -1;

/**
 * The order of the checks matters: missing versions first, then the majors, and the finer
 * comparison last. App 1.5.0 with box 2.0.0 is 'incompatible', although the box is the newer one.
 */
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
  // Reached with both majors supported. A box newer than the app still counts as a match.
  return compareVersions(boxVersion, desktopVersion) === -1 ? 'behind' : 'match';
}

/**
 * Narrower than 'incompatible': the app must be on the supported major and the box below it. App
 * 1.5.0 with box 0.9.0 gives true, with box 2.0.0 false. An unread version gives false, so nobody
 * is asked to upgrade on a guess.
 */
export function boxNeedsMajorUpgrade(input: {
  clientVersion?: string | null;
  boxVersion?: string | null;
  matrix?: CompatibilityMatrix;
}): boolean {
  const { clientVersion, boxVersion, matrix = DEFAULT_COMPATIBILITY_MATRIX } = input;
  if (!clientVersion || !boxVersion) return false;
  return majorOf(clientVersion) === matrix.supportedMajor && majorOf(boxVersion) < matrix.supportedMajor;
}

/**
 * Needs both versions to say 'outdated'; a missing one counts as 'ok'.
 */
export const chooseUpdateSkewVariant = (
  clientVersion: string | null | undefined,
  minClient: string | null | undefined,
): 'ok' | 'outdated' =>
  clientVersion && minClient && isClientTooOld(clientVersion, minClient) ? 'outdated' : 'ok';

interface Versions {
  clientVersion: string | null;
  serverVersion: string | null;
  /** The oldest app that the box works with. */
  serverMinClient: string | null;
}

/** Whether this client and the paired box understand each other. */
export interface CompatibilityCard extends Versions {
  variant: CompatibilityVariant;
  dismissed: boolean;
  dismiss: () => void;
  showCard: boolean;
}

/** Empty when nobody answers. */
async function answerOf(ask: (() => Promise<unknown>) | undefined): Promise<Record<string, unknown>> {
  // The await stands inside the try, so a rejected call ends here as well as one that throws at
  // once. A missing method yields undefined, which goes through `recordOf` like an answer.
  try {
    return recordOf(await ask?.());
  } catch {
    return {};
  }
}

/** Every new key reads the versions again. What can't be read stays as it was. */
export function useCompatibilityCard(refreshKey: number): CompatibilityCard {
  const [versions, setVersions] = useState<Versions>({
    clientVersion: null,
    serverVersion: null,
    serverMinClient: null,
  });
  const [dismissed, setDismissed] = useState(false);

  // biome-ignore lint/correctness/useExhaustiveDependencies: the key asks for another reading.
  useEffect(() => {
    // Cleared when the key changes or the component goes, so that a slow answer to an older
    // reading can't overwrite a newer one.
    let wanted = true;
    const { getClientVersion, getServerVersion } = installedApi();
    // `answerOf` turns failures into empty records, so one call that fails doesn't cost the
    // other's answer.
    void Promise.all([answerOf(getClientVersion), answerOf(getServerVersion)]).then(([client, server]) => {
      if (!wanted) return;
      // Each field falls back by itself: a box that doesn't answer keeps its old version while the
      // client's is renewed.
      setVersions(held =>
        keepSame(held, {
          clientVersion: strOrNull(client.version) ?? held.clientVersion,
          serverVersion: strOrNull(server.version) ?? held.serverVersion,
          serverMinClient: strOrNull(server.minClient) ?? held.serverMinClient,
        }),
      );
    });
    return () => {
      wanted = false;
    };
  }, [refreshKey]);

  const variant = isCompatible({
    desktopVersion: versions.clientVersion,
    boxVersion: versions.serverVersion,
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: another verdict is news again.
  useEffect(() => setDismissed(false), [variant]);

  return {
    ...versions,
    variant,
    dismissed,
    // Holds until the verdict changes: going from box 2.0.0 to 2.1.0 stays 'incompatible' and
    // stays dismissed.
    dismiss: () => setDismissed(true),
    showCard: !dismissed && (variant === 'behind' || variant === 'incompatible'),
  };
}
