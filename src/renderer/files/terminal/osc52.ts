/** A program on the box may write this machine's clipboard. It may never read it. */

function decode(base64: string): string | null {
  let binary: string;
  try {
    binary = atob(base64);
  } catch {
    return null;
  }
  try {
    const bytes = Uint8Array.from(binary, character => character.charCodeAt(0));
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  } catch {
    return binary;
  }
}

/** True when it wrote. What is copied may be a secret, so only lengths are logged. */
export function handleOsc52(data: string, writeText: (text: string) => void): boolean {
  console.log('[osc52]', data.length);
  const cut = data.indexOf(';');
  const text = cut < 0 ? null : decode(data.slice(cut + 1));
  if (!text) return false;
  writeText(text);
  console.log('[osc52] -> clipboard:', text.length);
  return true;
}
