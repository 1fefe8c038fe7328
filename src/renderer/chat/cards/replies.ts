/**
 * How a session's cards answer its agent. A card goes as soon as it is answered. When the answer fails that is said,
 * and the card is there again, with what was written on it.
 */
import type { PermissionRequest, QuestionRequest } from '../../../shared/chat.ts';
import { boxApi } from '../../foundation/api.ts';
import { useStore } from '../../foundation/store/store.ts';
import { forgetWriting } from '../../foundation/writing.ts';
import { failureText, isUnanswered } from '../../rules/failures.ts';
import type { SessionStream } from '../../stream/session-stream.ts';
import { answerPlace, handOnWords, noteAnswered } from './written-answers.ts';

export type PermissionReply = 'once' | 'always' | 'reject';

interface Answering {
  stream: SessionStream;
  /** For a screen that shows its errors elsewhere. */
  setSendError?: (error: string | null) => void;
}

interface Lists {
  permissions: PermissionRequest[];
  questions: QuestionRequest[];
}

/** For so long a frame from before the answer can show the card again. */
const ECHO_MS = 5000;

/** When the answers that are on their way were given, by request. */
const underWay = new Map<string, number>();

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
  { stream, setSendError = stream.setSendError }: Answering,
  requestId: string,
  card: ReturnType<typeof cardOf>,
  send: () => Promise<unknown>,
  onLapsed = () => handOnWords(stream, requestId),
): Promise<boolean> {
  noteAnswered(requestId);
  const isEcho = Date.now() - (underWay.get(requestId) ?? 0) < ECHO_MS;
  if (!isEcho) underWay.set(requestId, Date.now());
  card.drop();
  if (isEcho) return false;
  try {
    await send();
    forgetWriting(answerPlace(requestId));
    return true;
  } catch (error) {
    const message = failureText(error);
    setSendError(message);
    if (isUnanswered(error)) {
      card.putBack();
      card.onGone(() => {
        if (stream.fields.sendError === message) setSendError(null);
      });
    }
    void card.refresh().then(() => card.onGone(() => !underWay.has(requestId) && onLapsed()));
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
      onLapsed,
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
