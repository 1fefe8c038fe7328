/** Who a box is and where it is reached. */
import { recordOf } from './records.ts';

/** Each box has a name of its own below this one. */
const BOXES_DOMAIN = 'boxes.brelo.dev';
/** Machines of a private tailnet are named below this. The leading dot matters. */
const TAILNET_SUFFIX = '.ts.net';

const HEX_32 = /^[0-9a-f]{32}$/;

/** Box ids and box tokens have one shape: 32 lower-case hexadecimal characters. */
export const isValidBoxToken = (value: unknown): value is string =>
  typeof value === 'string' && HEX_32.test(value);

export function boxDirectUrl(boxId: string): string {
  if (!isValidBoxToken(boxId)) throw new Error('boxDirectUrl: boxId must be a 32-hex token');
  return `https://${boxId}.${BOXES_DOMAIN}`;
}

export const withoutTrailingSlashes = (url: string): string => url.replace(/\/+$/, '');

/**
 * Below this path of its own address our window's page asks the box, whose whole address follows. The host leads the
 * request there.
 */
export const LED_ON = '/.led-on/';

type TransportMode = 'http' | 'onboarding';

export const resolveTransportMode = (config: unknown): TransportMode =>
  isValidBoxToken(recordOf(config).boxToken) ? 'http' : 'onboarding';

/** The pairing that the box client starts from. */
export interface HttpClientSeed {
  brelo_server: string;
  brelo_token: string;
}

export function desktopHttpClientSeed(config: unknown): HttpClientSeed | null {
  const { serverUrl, boxToken } = recordOf(config);
  const url = typeof serverUrl === 'string' ? serverUrl.trim() : '';
  if (url === '' || !isValidBoxToken(boxToken)) return null;
  return { brelo_server: withoutTrailingSlashes(url), brelo_token: boxToken };
}

function isPrivateIPv4(host: string): boolean {
  const parts = host.split('.');
  if (parts.length !== 4) return false;
  const octets = parts.map(part => (/^(0|[1-9][0-9]{0,2})$/.test(part) ? Number(part) : 256));
  if (octets.some(octet => octet > 255)) return false;
  const [a = 0, b = 0] = octets;
  return (
    a === 10 ||
    a === 127 ||
    (a === 172 && b >= 16 && b <= 31) ||
    (a === 192 && b === 168) ||
    (a === 100 && b >= 64 && b <= 127)
  );
}

/** A pair link may name a server only when it is one that strangers can't reach. */
export function isPrivateServerUrl(text: unknown): boolean {
  if (typeof text !== 'string' || text === '') return false;
  let url: URL;
  try {
    url = new URL(text);
  } catch {
    return false;
  }
  if (url.protocol !== 'http:' && url.protocol !== 'https:') return false;
  const host = url.hostname;
  if (host === '') return false;
  return host === 'localhost' || host.endsWith(TAILNET_SUFFIX) || isPrivateIPv4(host);
}
