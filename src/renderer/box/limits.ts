/** How long a call may stay without an answer. A change counts as unanswered then: the box may have done it or not. */
import { isQuickChange } from '../../shared/channels.ts';

export const LIMIT_MS = 15_000;
export const LONG_LIMIT_MS = 3 * 60_000;

/** In bytes a millisecond. On a slower line nobody could work with a box. */
const SLOWEST_PACE = 1;
/** A timer that is set to more fires at once. */
const LONGEST_TIMER_MS = 2 ** 31 - 1;

/**
 * For a request that carries so many bytes. The browser doesn't tell how far it is with them, and one that goes on,
 * however slowly, must not be cut off. A large file has no such limit: there silence is noticed itself.
 */
export const uploadLimitOf = (bytes: number): number =>
  Math.min(LONG_LIMIT_MS + bytes / SLOWEST_PACE, LONGEST_TIMER_MS);

/**
 * In milliseconds. Whoever shows a read loses patience by itself, long before; but one that will never be answered must
 * not keep its connection for good.
 */
export const limitOf = (channel: string): number => (isQuickChange(channel) ? LIMIT_MS : LONG_LIMIT_MS);
