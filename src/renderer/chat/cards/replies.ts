/**
 * How a session's cards answer its agent. A card goes as soon as it is answered. When the answer fails that is said,
 * and the card is there again, with what was written on it.
 */
import type { PermissionRequest, QuestionRequest } from '../../../shared/chat.ts';
import { boxApi } from '../../foundation/api.ts';
import { useStore } from '../../foundation/store/store.ts';
import { forgetWriting, writtenAt } from '../../foundation/writing.ts';
import { failureText, isUnanswered } from '../../rules/failures.ts';
import { resolveToolOutput } from '../../rules/text.ts';
import { listOf } from '../../rules/values.ts';
import { beginAction, type ErrorPlace, withdrawError } from '../../stream/action-errors.ts';
import type { SessionStream } from '../../stream/session-stream.ts';
import { buildQuestionAnswers } from './questions.ts';
import {
  type AnswerDraft,
  answerPlace,
  handOnWords,
  noteAnswered,
  underWay,
  unreplied,
} from './written-answers.ts';

export type PermissionReply = 'once' | 'always' | 'reject';

interface Answering {
  stream: SessionStream;
  /** Where the screen shows its errors, if not in the stream. */
  errors?: ErrorPlace;
}

interface Lists {
  permissions: PermissionRequest[];
  questions: QuestionRequest[];
}

/** For so long a frame from before the answer can show the card again. */
const ECHO_MS = 5000;

/** One request in its list, and in the mark that the sidebar shows for its session. */
function cardOf<Kind extends keyof Lists>(
  stream: SessionStream,
  kind: Kind,
  request: Lists[Kind][number],
  sessionId: string,
) {
  const { store } = stream;
  const others = () => (store.getState()[kind] as { id: string }[]).filter(({ id }) => id !== request.id);
  const isThere = () => others().length < store.getState()[kind].length;
  const mark = (waits: boolean) => {
    const attention = kind === 'questions' ? 'question' : 'permission';
    useStore.getState().setChatAttention(sessionId, waits ? attention : null);
  };
  return {
    drop() {
      store.setState({ [kind]: others() });
      mark(false);
    },
    putBack: () => store.setState({ [kind]: [...others(), request] }),
    async refresh() {
      await (kind === 'questions' ? stream.refreshQuestions() : stream.refreshPermissions());
      if (isThere()) mark(true);
    },
    /** Calls back once, when the box no longer asks, or the user has answered again. */
    onGone(callback: () => void) {
      if (!isThere()) return callback();
      const stop = store.subscribe(() => {
        if (isThere()) return;
        stop();
        mark(false);
        callback();
      });
    },
  };
}

/**
 * Never rejects; returns whether the box has taken the answer. `onLapsed` is told when a failed answer's card has gone.
 */
async function answer(
  { stream, errors = stream }: Answering,
  requestId: string,
  card: ReturnType<typeof cardOf>,
  send: () => Promise<unknown>,
  onLapsed: () => unknown = () => handOnWords(stream, requestId),
): Promise<boolean> {
  noteAnswered(requestId);
  const lapse = () => !underWay.has(requestId) && onLapsed();
  const isEcho = Date.now() - (underWay.get(requestId) ?? 0) < ECHO_MS;
  if (!isEcho) underWay.set(requestId, Date.now());
  card.drop();
  if (isEcho) return false;
  const tell = beginAction(errors);
  try {
    await send();
    forgetWriting(answerPlace(requestId));
    return true;
  } catch (error) {
    const message = failureText(error);
    tell(message);
    unreplied.set(requestId, lapse);
    card.putBack();
    if (isUnanswered(error)) card.onGone(() => withdrawError(errors, message));
    void card.refresh().then(() => card.onGone(lapse));
    return false;
  } finally {
    underWay.delete(requestId);
  }
}

/** `sessionId` is the screen's; a subagent's request has its own. */
export const makePermissionReplyHandler =
  ({ sessionId, ...answering }: Answering & { sessionId: string }) =>
  (perm: PermissionRequest, reply: PermissionReply): Promise<boolean> => {
    const card = cardOf(answering.stream, 'permissions', perm, sessionId);
    return answer(answering, perm.id, card, () =>
      boxApi().opencodePermissionReply(perm.id, reply, perm.sessionID || sessionId),
    );
  };

/** So often the question's call is looked at, since the agent writes down its answer a little after it has come. */
const LOOKS = 4;
const LOOK_EVERY_MS = 500;
/** On a line that has just lost an answer, looks may fail for a while. They tell nothing. */
const FAILED_LOOKS = 60;

/** The box's word of an answer may be lost, and the answer have arrived: the call that has asked tells what it was given. */
async function hasArrived({ tool, sessionID }: QuestionRequest, answers: string[][]): Promise<boolean> {
  let [looks, failed] = [0, 0];
  while (tool?.messageID && looks < LOOKS && failed < FAILED_LOOKS) {
    if (looks + failed > 0) await new Promise(resolve => setTimeout(resolve, LOOK_EVERY_MS));
    const message = await boxApi()
      .opencodeMessage(sessionID, tool.messageID)
      .catch(() => undefined);
    if (message === undefined) {
      failed += 1;
      continue;
    }
    looks += 1;
    const call = listOf(message?.parts).find(part => part?.type === 'tool' && part.callID === tool.callID);
    const state = (call?.type === 'tool' && call.state) || {};
    if (state.status === 'error') return false;
    if (state.status === 'completed')
      return answers.flat().every(words => resolveToolOutput(state).includes(words));
  }
  return false;
}

function answerQuestion(
  answering: Answering,
  question: QuestionRequest,
  send: (requestId: string, sessionId: string) => Promise<unknown>,
  onLapsed?: () => void,
): Promise<boolean> {
  const { id, requestId, sessionID } = question;
  const card = cardOf(answering.stream, 'questions', question, sessionID);
  // Without the box's own id it can only be put away.
  return answer(answering, id, card, async () => requestId && send(requestId, sessionID), onLapsed);
}

export const makeQuestionReplyHandler =
  (answering: Answering) =>
  (question: QuestionRequest, answers: string[][], onLapsed?: () => void): Promise<boolean> =>
    answerQuestion(
      answering,
      question,
      (requestId, sessionId) => boxApi().opencodeQuestionReply(requestId, answers, sessionId),
      onLapsed ??
        (async () => {
          underWay.set(question.id, Date.now());
          // The user may have written on, on the card that was there again.
          const held = writtenAt<AnswerDraft>(answerPlace(question.id));
          const last = held ? buildQuestionAnswers(held.chosen, held.typed) : answers;
          const isDone = await hasArrived(question, last);
          underWay.delete(question.id);
          if (isDone) forgetWriting(answerPlace(question.id));
          else handOnWords(answering.stream, question.id);
        }),
    );

export const makeQuestionRejectHandler =
  (answering: Answering) =>
  (question: QuestionRequest): Promise<boolean> =>
    answerQuestion(
      answering,
      question,
      (requestId, sessionId) => boxApi().opencodeQuestionReject(requestId, sessionId),
      () => forgetWriting(answerPlace(question.id)),
    );
