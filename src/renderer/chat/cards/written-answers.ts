/**
 * What the user writes or chooses on a card outlives it: one that comes back goes on from there, and when its request
 * has gone unanswered, the words go on in the composer.
 */
import { useEffect } from 'react';
import type { ComposerController } from '../../composer/controller.ts';
import { appendBelow, writingAt } from '../../composer/writing.ts';
import { boxApi } from '../../foundation/api.ts';
import { ofBox } from '../../foundation/box-left.ts';
import { forgetWriting, writtenAt } from '../../foundation/writing.ts';
import { type ErrorPlace, withdrawError } from '../../stream/action-errors.ts';
import { questionsIn, type SessionStream } from '../../stream/session-stream.ts';

export const answerPlace = (requestId: string): string => `answer ${requestId}`;

/** The form's answers. A plan's card has one text. */
export interface AnswerDraft {
  /** Full labels, in the order in which they were chosen. */
  chosen: readonly ReadonlySet<string>[];
  typed: readonly string[];
}

const wordsAt = (requestId: string): string => {
  const held = writtenAt<AnswerDraft | string>(answerPlace(requestId));
  return typeof held === 'string' ? held : (held?.typed ?? []).reduce(appendBelow, '');
};

/** By request that has gone: what was chosen on its card. A box that is starting may ask again in a moment. */
export const chosenBefore = ofBox(new Map<string, AnswerDraft['chosen']>());

const takeWords = (requestId: string): string => {
  const words = wordsAt(requestId);
  const held = writtenAt<AnswerDraft | string>(answerPlace(requestId));
  if (typeof held === 'object') chosenBefore.set(requestId, held.chosen);
  forgetWriting(answerPlace(requestId));
  return words;
};

/** Those that were answered here. What becomes of their words is known when the answer has ended. */
const answered = ofBox(new Set<string>());

/** When the answers that are on their way were given, by request. */
export const underWay = ofBox(new Map<string, number>());

/** Answers that got no reply, by request: each finds out what is to become of its words. */
export const unreplied = ofBox(new Map<string, () => unknown>());

export const noteAnswered = (requestId: string): void => void answered.add(requestId);

/** By the session's stream: who takes the words of a request that has gone. */
const heirs = new WeakMap<SessionStream, (requestId: string) => void>();

/** For an answer that has failed, when its request is gone by then. */
export const handOnWords = (stream: SessionStream, requestId: string): void => heirs.get(stream)?.(requestId);

/** By session: the requests that its chat last showed, and those whose words are still here. */
const shown = ofBox(new Map<string, readonly string[]>());

const writtenIn = (sessionId: string): readonly string[] =>
  (shown.get(sessionId) ?? []).filter(id => writtenAt(answerPlace(id)) !== undefined);

const noteShown = (sessionId: string, questions: readonly { id: string }[]): void =>
  void shown.set(sessionId, [...new Set([...writtenIn(sessionId), ...questions.map(({ id }) => id)])]);

/**
 * When a session is cleared or closed, its cards go with it: their words join what stands in its field. An answer that is
 * on its way still has its own, and one without a reply may have arrived.
 */
export function leaveWords(sessionId: string): void {
  const left = writtenIn(sessionId).filter(id => !underWay.has(id));
  for (const id of left) unreplied.get(id)?.();
  const words = left.flatMap(id => (unreplied.has(id) ? [] : takeWords(id))).reduce(appendBelow, '');
  shown.delete(sessionId);
  if (words) writingAt(sessionId).setState(({ input }) => ({ input: appendBelow(input, words) }));
}

const GONE = 'The agent no longer waits for this answer. What you wrote is in the composer.';

/** `errors` is for a screen that shows them elsewhere. */
export function useWordsOfGoneRequests(
  stream: SessionStream,
  composer: ComposerController,
  errors: ErrorPlace = stream,
): void {
  useEffect(() => {
    const gone = new Set<string>();
    const inherit = (requestId: string) => {
      const words = takeWords(requestId);
      if (!words.trim()) return;
      // Whoever writes goes on at the end of their own sentence, wherever it was begun.
      const isInField = document.activeElement === composer.inputRef.current;
      composer.leaveHistory();
      composer.changeWriting(({ input }) => ({
        input: isInField ? appendBelow(words, input) : appendBelow(input, words),
      }));
      gone.add(requestId);
      errors.setSendError(GONE);
    };
    heirs.set(stream, inherit);
    // A request may have gone while its chat wasn't there to hear of it.
    const left = writtenIn(stream.sessionId);
    const lookAfterThem = async () => {
      const asked = questionsIn(await boxApi().opencodeQuestions(stream.sessionId));
      const isAsked = (id: string) => asked?.some(question => question.id === id) ?? true;
      for (const id of left) if (!isAsked(id) && !underWay.has(id)) inherit(id);
    };
    if (left.length > 0) lookAfterThem().catch(() => {});
    noteShown(stream.sessionId, stream.fields.questions);
    return stream.store.subscribe(({ questions }, { questions: before }) => {
      if (questions === before) return;
      const asked = new Set(questions.map(({ id }) => id));
      noteShown(stream.sessionId, questions);
      if (questions.some(({ id }) => gone.delete(id))) withdrawError(errors, GONE);
      for (const { id } of before) if (!asked.has(id) && !answered.has(id)) inherit(id);
    });
  }, [stream, composer, errors]);
}
