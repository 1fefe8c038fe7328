/** Bytes as text, for JSON, headers and data addresses. */

/** More arguments than this at once overflow the engine's stack. */
const SLICE = 32_768;

export function arrayBufferToBase64(buffer: ArrayBuffer | Uint8Array): string {
  const bytes = new Uint8Array(buffer);
  let binary = '';
  for (let at = 0; at < bytes.length; at += SLICE) {
    binary += String.fromCharCode(...bytes.subarray(at, at + SLICE));
  }
  return btoa(binary);
}

const decode = (text: string): Uint8Array<ArrayBuffer> =>
  Uint8Array.from(atob(text), character => character.charCodeAt(0));

/** No bytes for what is no Base64. */
export function base64ToBytes(text: string | null | undefined): Uint8Array<ArrayBuffer> {
  try {
    return decode(text ?? '');
  } catch {
    return new Uint8Array();
  }
}

/** Null for what is no data address; throws when its payload can't be read. */
export function decodeDataUri(uri: string): { mime: string; bytes: Uint8Array<ArrayBuffer> } | null {
  const comma = uri.indexOf(',');
  if (!uri.startsWith('data:') || comma < 0) return null;
  const header = uri.slice('data:'.length, comma);
  const payload = uri.slice(comma + 1);
  const bytes = header.includes(';base64')
    ? decode(payload)
    : new TextEncoder().encode(decodeURIComponent(payload));
  return { mime: header.split(';', 1)[0] || 'application/octet-stream', bytes };
}
