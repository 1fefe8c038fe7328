/**
 * What a release's feed offers. The words of a failure decide what the user is told of it
 * (main/services/updates.ts), so they never quote the feed.
 */
import { verify } from 'node:crypto';
import { recordOf } from '../../shared/records.ts';

export interface Offer {
  version: string;
  /** The archive's name beside the feed. */
  file: string;
  size: number;
  /** In base64. */
  sha512: string;
}

export const VERSION = /^\d+\.\d+\.\d+$/;

/** Below 0 when the first is the older one. */
export const byAge = (a: string, b: string): number => a.localeCompare(b, 'en', { numeric: true });

function parse(text: string): Record<string, unknown> | null {
  try {
    return recordOf(JSON.parse(text));
  } catch {
    return null;
  }
}

/** Nothing of the feed's text is believed, or even parsed, before its signature holds. */
export function readFeed(feed: string, ours: { publicKey: string; channel: string; target: string }): Offer {
  const envelope = parse(feed);
  // A hotel's sign-in page is no reason to alarm anybody.
  if (envelope === null) throw new Error('The answer did not come from the update server');
  const { text, signature } = envelope;
  const signed =
    typeof text === 'string' &&
    typeof signature === 'string' &&
    verify(null, Buffer.from(text), ours.publicKey, Buffer.from(signature, 'base64'));
  if (!signed) throw new Error("The feed's signature is wrong");

  const { channel, target, version, file, size, sha512 } = parse(text) ?? {};
  const readable =
    typeof version === 'string' &&
    VERSION.test(version) &&
    typeof file === 'string' &&
    typeof size === 'number' &&
    typeof sha512 === 'string';
  if (!readable) throw new Error('Cannot parse update info');
  if (channel !== ours.channel || target !== ours.target) {
    throw new Error('No files provided for this channel and system');
  }
  return { version, file, size, sha512 };
}
