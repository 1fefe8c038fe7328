/**
 * A message whose call got no answer may have arrived or not. The box is asked until it tells, whatever becomes of
 * the panel that sent it.
 */

import { create } from 'zustand';
import type { InboxItem } from '../../../shared/chat.ts';
import type { Message } from '../../../shared/transcript.ts';
import { boxApi, installedApi } from '../../foundation/api.ts';
import { ofBox } from '../../foundation/box-left.ts';
import { onLineBack } from '../../foundation/subscriptions.ts';
import { holdWindowWhile } from '../../foundation/unsent.ts';
import { isAuthError, isUnanswered } from '../../rules/failures.ts';
import { TRANSCRIPT_TAIL_LIMIT } from '../../stream/transcript-fetch.ts';
import type { PendingMessage } from './pending-rules.ts';

/** Whether a session's transcript or its waiting messages hold what was sent. */
export type Trace = (messages: readonly Message[], inbox: readonly InboxItem[]) => boolean;

export type Verdict = 'arrived' | 'missing' | 'unknown';

/** The box may still be taking in what the broken line brought it. */
const FIRST_LOOK_MS = 1000;
const LONGEST_PAUSE_MS = 15_000;
/** A box that answers but won't tell, as of a session that is gone, is asked this often. */
const MAX_REFUSALS = 3;

/** The rows that stand for such messages meanwhile. */
export const useUnanswered = ofBox(
  create<{ rows: readonly (PendingMessage & { sessionId: string })[] }>(() => ({ rows: [] })),
);
holdWindowWhile(() => useUnanswered.getState().rows.length > 0);

async function isOnBox(sessionId: string, trace: Trace): Promise<boolean> {
  // In the order in which a message passes them, so that it can't slip through between the two.
  const { items } = await boxApi().opencodeInbox(sessionId);
  const newest = await boxApi().opencodeMessages(sessionId, { limit: TRANSCRIPT_TAIL_LIMIT });
  if (trace(newest, items)) return true;
  return newest.length >= TRANSCRIPT_TAIL_LIMIT && trace(await boxApi().opencodeMessages(sessionId), []);
}

/** A call that has had no answer for so long is looked for on the box, again and again: only its answer may be lost. */
const ANSWER_PATIENCE_MS = 10_000;
/** Then what the user has sent after it goes out, as after a broken line. */
const HOLD_UP_MS = ANSWER_PATIENCE_MS + 2000;

/**
 * True when the box has answered the call that carries a prompt, and false when it only turned out to have the prompt.
 * One that isn't there yet may still be on its way: it is neither given back nor sent again. Fails with the call.
 */
export async function untilTaken(sessionId: string, trace: Trace, call: Promise<unknown>): Promise<boolean> {
  let looking: ReturnType<typeof setInterval> | undefined;
  const isSeen = new Promise<false>(resolve => {
    const look = () => isOnBox(sessionId, trace).then(isThere => isThere && resolve(false));
    looking = setInterval(() => look().catch(() => {}), ANSWER_PATIENCE_MS);
  });
  return Promise.race([call.then(() => true), isSeen]).finally(() => clearInterval(looking));
}

/** Waits for an earlier send, or for what a send has to know, but not for ever. */
export function holdUp(awaited: Promise<unknown>): Promise<unknown> {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const isLate = new Promise(resolve => {
    timer = setTimeout(resolve, HOLD_UP_MS);
  });
  return Promise.race([awaited, isLate]).finally(() => clearTimeout(timer));
}

/**
 * Calls back once, with the outcome. Call the returned function to end the search sooner, when the message has been
 * seen.
 */
export function searchBox(
  sessionId: string,
  trace: Trace,
  row: PendingMessage | null,
  tell: (verdict: Verdict) => void,
): () => void {
  let isOver = false;
  let refusals = 0;
  let timer: ReturnType<typeof setTimeout>;

  const end = (verdict: Verdict) => {
    if (isOver) return;
    isOver = true;
    clearTimeout(timer);
    stopListening?.();
    useUnanswered.setState(({ rows }) => ({ rows: rows.filter(({ id }) => id !== row?.id) }));
    tell(verdict);
  };
  const look = async () => {
    try {
      end((await isOnBox(sessionId, trace)) ? 'arrived' : 'missing');
    } catch (error) {
      if (!isUnanswered(error) && !isAuthError(error)) refusals += 1;
      if (refusals >= MAX_REFUSALS) end('unknown');
    }
  };
  // A look may hang on a dead line, so the next one doesn't wait for it.
  const lookIn = (ms: number) => {
    clearTimeout(timer);
    timer = setTimeout(() => {
      lookIn(Math.min(2 * ms, LONGEST_PAUSE_MS));
      void look();
    }, ms);
  };

  const stopListening = onLineBack(installedApi(), () => lookIn(FIRST_LOOK_MS));
  lookIn(FIRST_LOOK_MS);
  if (row) useUnanswered.setState(({ rows }) => ({ rows: [...rows, { ...row, sending: true, sessionId }] }));
  return () => end('arrived');
}
