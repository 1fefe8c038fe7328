/*
 * Checks the conversion between bytes and Base64 both ways, and the reading of data addresses.
 */
import { expect, test } from 'vitest';
import { arrayBufferToBase64, base64ToBytes, decodeDataUri } from './base64.ts';

test('a large buffer is one text, and comes back whole', () => {
  // Long enough for four slices of 32,768; the values wrap at 256, so every byte value occurs.
  const bytes = Uint8Array.from({ length: 100_000 }, (_, i) => i * 7);
  const text = arrayBufferToBase64(bytes);
  expect(text).toBe(Buffer.from(bytes).toString('base64'));
  expect(base64ToBytes(text)).toEqual(bytes);
  expect(base64ToBytes('no base64!')).toHaveLength(0);
});

// Only the first comma ends the header, and "+" stays a plus sign.
test.each([
  ['data:image/png;base64,AAH/', 'image/png', [0, 1, 255]],
  ['data:,%C3%A9+', 'application/octet-stream', [0xc3, 0xa9, 0x2b]],
  ['data:;charset=utf-8,a,b', 'application/octet-stream', [97, 44, 98]],
])('%s', (uri, mime, bytes) => expect(decodeDataUri(uri)).toEqual({ mime, bytes: Uint8Array.from(bytes) }));

test('other addresses are none, a broken one is an error', () => {
  expect([decodeDataUri('https://a/,'), decodeDataUri('data:text/plain')]).toEqual([null, null]);
  // A lone E9 byte is no valid UTF-8.
  expect(() => decodeDataUri('data:,%E9')).toThrow();
});
