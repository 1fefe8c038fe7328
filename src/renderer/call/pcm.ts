/** Sound as it travels: one channel of signed 16-bit little-endian samples, in Base64. */
import { arrayBufferToBase64, base64ToBytes } from '../rules/base64.ts';

const FULL_SCALE = 32_768;

export function encodePcm(samples: Float32Array): string {
  const bytes = new DataView(new ArrayBuffer(samples.length * 2));
  samples.forEach((sample, i) => {
    // The upper limit matters: 1 scales to 32768, which setInt16 would wrap to -32768, a loud
    // click.
    bytes.setInt16(
      i * 2,
      Math.max(-FULL_SCALE, Math.min(FULL_SCALE - 1, Math.round(sample * FULL_SCALE))),
      true,
    );
  });
  return arrayBufferToBase64(bytes.buffer);
}

export function decodePcm(text: string): Float32Array<ArrayBuffer> {
  // Reads the buffer from its start, so the decoded bytes must fill it from offset 0.
  const bytes = new DataView(base64ToBytes(text).buffer);
  const length = Math.floor(bytes.byteLength / 2);
  return Float32Array.from({ length }, (_, i) => bytes.getInt16(i * 2, true) / FULL_SCALE);
}
