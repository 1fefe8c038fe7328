/**
 * What the user writes or chooses on a card outlives it: one that comes back goes on from there, and when its request
 * has gone unanswered, the words go on in the composer.
 */
import { useEffect } from 'react';
import type { ComposerController } from '../../composer/controller.ts';
import { appendBelow, writingAt } from '../../composer/writing.ts';
import { onBoxLeft } from '../../foundation/box-left.ts';
import { takeWriting } from '../../foundation/writing.ts';
import type { SessionStream } from '../../stream/session-stream.ts';

export const answerPlace = (requestId: string): string => `answer ${requestId}`;

/** The form's answers. A plan's card has one text. */
export interface AnswerDraft {
  /** Full labels, in the order in which they were chosen. */
  chosen: readonly ReadonlySet<string>[];
  typed: readonly string[];
}

const takeWords = (requestId: string): string => {
  const held = takeWriting<AnswerDraft | string>(answerPlace(requestId));
  return typeof held === 'string' ? held : (held?.typed ?? []).reduce(appendBelow, '');
};

/** Those that were answered here. What becomes of their words is known when the answer has ended. */
const answered = new Set<string>();

export const noteAnswered = (requestId: string): void => void answered.add(requestId);

/** By the session's stream: who takes the words of a request that has gone. */
const heirs = new WeakMap<SessionStream, (requestId: string) => void>();

/** For an answer that has failed, when its request is gone by then. */
export const handOnWords = (stream: SessionStream, requestId: string): void => heirs.get(stream)?.(requestId);

/** By session: the requests that its chat last showed. */
const shown = new Map<string, readonly string[]>();
onBoxLeft(() => shown.clear());

/** When a session is cleared or closed, its cards go with it: their words join what stands in its field. */
export function leaveWords(sessionId: string): void {
  const words = (shown.get(sessionId) ?? []).map(takeWords).reduce(appendBelow, '');
  shown.delete(sessionId);
  if (words) writingAt(sessionId).setState(({ input }) => ({ input: appendBelow(input, words) }));
}

const GONE = 'The agent no longer waits for this answer. What you wrote is in the composer.';

/** `setSendError` is for a screen that shows its errors elsewhere. */
export function useWordsOfGoneRequests(
  stream: SessionStream,
  composer: ComposerController,
  setSendError: (error: string) => void = stream.setSendError,
): void {
  useEffect(() => {
    const inherit = (requestId: string) => {
      const words = takeWords(requestId);
      if (!words.trim()) return;
      // Whoever writes goes on at the end of their own sentence, wherever it was begun.
      const isInField = document.activeElement === composer.inputRef.current;
      composer.leaveHistory();
      composer.changeWriting(({ input }) => ({
        input: isInField ? appendBelow(words, input) : appendBelow(input, words),
      }));
      setSendError(GONE);
    };
    heirs.set(stream, inherit);
    return stream.store.subscribe(({ questions }, { questions: before }) => {
      if (questions === before) return;
      const asked = new Set(questions.map(({ id }) => id));
      shown.set(stream.sessionId, [...asked]);
      for (const { id } of before) if (!asked.has(id) && !answered.has(id)) inherit(id);
    });
  }, [stream, composer, setSendError]);
}
