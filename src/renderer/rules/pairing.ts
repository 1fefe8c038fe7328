/** What the user types to reach a box. */
import { boxDirectUrl, withoutTrailingSlashes } from '../../shared/transport.ts';

/** Null for an address that is neither http nor https. */
export function normalizeServerUrl(raw: string | null | undefined): string | null {
  const url = withoutTrailingSlashes((raw ?? '').trim());
  return url.startsWith('http://') || url.startsWith('https://') ? url : null;
}

/** The typed address, else the one that the box's id stands for. Throws when the id is none. */
export const resolveSetupServerUrl = ({ boxId, serverUrl }: { boxId: string; serverUrl?: string }): string =>
  normalizeServerUrl(serverUrl) ?? boxDirectUrl(boxId.trim());
