/** Figures and texts that the transcript, the chat and the streams between them agree on. */

/** A transcript opens with this many of its newest messages. */
export const TRANSCRIPT_TAIL_LIMIT = 100;
export const INITIAL_FETCH_TIMEOUT_MS = 15_000;
export const INITIAL_FETCH_RETRY_DELAY_MS = 2000;
/** A turn that ends and at once goes on doesn't flicker to idle in between. */
export const TURN_SETTLE_MS = 400;
export const CATCH_UP_PILL_DELAY_MS = 200;

export const CATCH_UP_HELD_FAILED_COPY =
  "Not sent: couldn't load the latest steps. Retry, or press Enter to send anyway.";

/** Of the cards above the composer that can wait, only so many stand open. */
export const MAX_AMBIENT_EXPANDED = 2;
