import { READS } from '../../shared/channels.ts';

/** As the page writes them into an address. Decoding whatever it asks for could fail. */
const READING_PATHS = Object.values(READS).map(channel => `/rpc/${encodeURIComponent(channel)}`);

/**
 * When a kept connection breaks before the reply, a browser sends its request once more without asking. So it is
 * left only those that change nothing on the box and are answered soon; all others are sent by the host, once.
 */
export const onlyReads = (method: string, pathname: string): boolean =>
  method === 'GET' || method === 'HEAD' || READING_PATHS.some(path => pathname.endsWith(path));
