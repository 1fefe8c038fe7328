/** The cards on which the agent is answered, and the one that tells of its provider's retries. */
import { useMemo } from 'react';
import { useStore as useStoreOf } from 'zustand';
import { RetryCard } from '../../chat/cards/notice-cards.tsx';
import { PermissionCard } from '../../chat/cards/permission-card.tsx';
import { QuestionCard } from '../../chat/cards/question-card.tsx';
import {
  makePermissionReplyHandler,
  makeQuestionRejectHandler,
  makeQuestionReplyHandler,
} from '../../chat/cards/replies.ts';
import type { SessionStream } from '../../stream/session-stream.ts';
import { useLive } from '../../stream/use-live.ts';
import type { Admission } from './admission.ts';
import { bringIntoSight } from './into-sight.ts';

/** For the view around the cards, which has to notice when one leaves with the focus. */
export const useAsks = ({ store }: SessionStream) => ({
  permissions: useLive(store, fields => fields.permissions),
  // At once: a letter that comes before the next frame would still reach a card whose words have gone.
  questions: useStoreOf(store, fields => fields.questions),
  retryInfo: useLive(store, fields => fields.retryInfo),
});

interface AsksProps extends ReturnType<typeof useAsks> {
  stream: SessionStream;
  sessionId: string;
  admission: Admission;
}

export function Asks({ permissions, questions, retryInfo, stream, sessionId, admission: errors }: AsksProps) {
  const { allow, reply, reject } = useMemo(
    () => ({
      allow: makePermissionReplyHandler({ stream, sessionId, errors }),
      reply: makeQuestionReplyHandler({ stream, errors }),
      reject: makeQuestionRejectHandler({ stream, errors }),
    }),
    [stream, sessionId, errors],
  );
  return (
    <>
      {permissions.map(perm => (
        <div key={perm.id} ref={bringIntoSight}>
          <PermissionCard perm={perm} onReply={answer => void allow(perm, answer)} />
        </div>
      ))}
      {questions.map(question => (
        <div key={question.id} ref={bringIntoSight}>
          <QuestionCard
            request={question}
            onReply={answers => void reply(question, answers)}
            onReject={() => void reject(question)}
          />
        </div>
      ))}
      {retryInfo && <RetryCard info={retryInfo} />}
    </>
  );
}
