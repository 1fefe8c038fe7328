/** The link that a phone's camera reads to pair with the box. */
import { WEB_HOST } from '../../shared/release-channels.ts';
import { isPrivateServerUrl } from '../../shared/transport.ts';
import { normalizeServerUrl, type PairPayload } from '../rules/pairing.ts';

export const buildUniversalPairLink = ({ boxId, code, serverUrl }: PairPayload): string =>
  `https://${new URL(WEB_HOST).host}/m?${new URLSearchParams({ box: boxId, code, ...(serverUrl && { server: serverUrl }) })}`;

/** A link may name only an address of a private network. Any other box is found by its id. */
export function resolveQrServerOverride(configured: string | null | undefined): string | undefined {
  const url = normalizeServerUrl(configured);
  return url && isPrivateServerUrl(url) ? url : undefined;
}
