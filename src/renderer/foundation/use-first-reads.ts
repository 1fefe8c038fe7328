import { useLasting } from './use-lasting.ts';

/** An answer that takes longer finds the page drawn. */
const PATIENCE_MS = 600;

/**
 * Whether a page of several reads can be drawn: each has ended once, or is late. Drawn one after the other, its parts
 * would push away what somebody is about to press.
 */
export function useFirstReads(reads: readonly { loading: boolean }[]): boolean {
  const isWaiting = reads.some(({ loading }) => loading);
  const isLate = useLasting(isWaiting, PATIENCE_MS);
  return !isWaiting || isLate;
}
