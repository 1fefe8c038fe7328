/** What the user types or opens to reach a box. */
import { isSubmittableCode } from '../../shared/claim.ts';
import { CHANNELS } from '../../shared/release-channels.ts';
import {
  boxDirectUrl,
  isPrivateServerUrl,
  isValidBoxToken,
  withoutTrailingSlashes,
} from '../../shared/transport.ts';

/** Null for an address that is neither http nor https. */
export function normalizeServerUrl(raw: string | null | undefined): string | null {
  const url = withoutTrailingSlashes((raw ?? '').trim());
  return url.startsWith('http://') || url.startsWith('https://') ? url : null;
}

/** The typed address, else the one that the box's id stands for. Throws when the id is none. */
export const resolveSetupServerUrl = ({ boxId, serverUrl }: { boxId: string; serverUrl?: string }): string =>
  normalizeServerUrl(serverUrl) ?? boxDirectUrl(boxId.trim());

/** Whether the form holds enough to claim a code. An address makes the box's id unimportant. */
export const canConnectSetup = ({
  boxId,
  code,
  serverUrl = '',
  submitting,
}: {
  boxId: string;
  code: string;
  serverUrl?: string;
  submitting: boolean;
}): boolean =>
  !submitting &&
  isSubmittableCode(code) &&
  (serverUrl.trim() === '' ? isValidBoxToken(boxId.trim()) : normalizeServerUrl(serverUrl) !== null);

export interface PairPayload {
  boxId: string;
  code: string;
  /** A private network's address. */
  serverUrl?: string;
}

/** The system hands each build the links of its own release, so all of them count. */
const LINK_SCHEMES = new Set(Object.values(CHANNELS).map(({ urlScheme }) => `${urlScheme}:`));

function isPairLink({ protocol, hostname, pathname }: URL): boolean {
  if (LINK_SCHEMES.has(protocol)) return hostname === 'pair' || pathname.replace(/^\/+/, '') === 'pair';
  return (protocol === 'https:' || protocol === 'http:') && /^\/m(\/|$)/.test(pathname);
}

/** What a pair link says, or null for any other text. */
export function parsePairPayload(link: unknown): PairPayload | null {
  let url: URL;
  try {
    url = new URL(String(link ?? '').trim());
  } catch {
    return null;
  }
  if (!isPairLink(url)) return null;

  const boxId = (url.searchParams.get('box') ?? '').trim();
  // People write the code with a blank or a hyphen in the middle.
  const code = (url.searchParams.get('code') ?? url.searchParams.get('token') ?? '').replace(/[^0-9]/g, '');
  if (!isValidBoxToken(boxId) || !isSubmittableCode(code)) return null;

  const server = url.searchParams.get('server');
  if (!server) return { boxId, code };
  const serverUrl = normalizeServerUrl(server);
  return serverUrl && isPrivateServerUrl(serverUrl) ? { boxId, code, serverUrl } : null;
}
