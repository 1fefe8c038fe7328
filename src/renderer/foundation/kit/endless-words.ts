import type { CSSProperties } from 'react';

const ENDLESS = 1000;
const UNKERNED: CSSProperties = { fontKerning: 'none' };

/**
 * The style for whatever wraps these texts. The browser shapes a kerned word anew for each line that it breaks it
 * into: 40,000 letters in one piece hold up the page for ten seconds.
 */
export const styleForWords = (...texts: unknown[]): CSSProperties | undefined =>
  texts.some(text => typeof text === 'string' && hasEndlessWord(text)) ? UNKERNED : undefined;

/** Looks at one stretch in each thousand letters, since it is asked for every piece that streams in. */
function hasEndlessWord(text: string): boolean {
  for (let end = ENDLESS; end <= text.length; end += ENDLESS) {
    if (!/\s/.test(text.slice(end - ENDLESS, end))) return true;
  }
  return false;
}
