/**
 * The session that the conversation is bound to. It is followed from the moment it is open, so that all is there at
 * the first look; nothing of it is drawn until then.
 */
import { memo, useEffect } from 'react';
import type { CtoConversationState } from '../../../shared/cto.ts';
import { late, useEverOpened } from '../../foundation/late.tsx';
import { useSseBus } from '../../stream/session-stream.ts';
import { useTranscriptState } from '../../stream/transcript.ts';
import type { Admission } from './admission.ts';
import { useDelivered } from './use-delivered.ts';
import { useCtoWorkCards, type WorkState } from './work-cards.tsx';

const ConversationView = late(() => import('./conversation-view.tsx').then(code => code.ConversationView));

const ignore = () => {};

export interface CtoConversationProps {
  sessionId: string;
  queue: CtoConversationState | null;
  admission: Admission;
  inspectorOpen: boolean;
  /** The user can see it. */
  shown: boolean;
}

/** The works outlast a rebind; all else begins anew with the session. */
export const CtoConversation = memo(function CtoConversation(props: CtoConversationProps) {
  return <BoundSession key={props.sessionId} {...props} work={useCtoWorkCards(props.shown)} />;
});

function BoundSession(props: CtoConversationProps & { work: WorkState | null }) {
  const { sessionId, queue, admission, shown } = props;
  const transcript = useTranscriptState({ sessionId, isActive: true });
  const stream = useSseBus({ transcript, setPlanOn: ignore, inbox: false });
  const delivered = useDelivered(transcript, queue);

  useEffect(() => admission.receipt.subscribe(transcript.scheduleRefetch), [admission, transcript]);
  useEffect(
    // The queue moves on with the turns: until its next poll it would offer to stop one that has ended.
    () =>
      stream.store.subscribe(
        (now, before) => now.running !== before.running && admission.queueChange.notify(),
      ),
    [admission, stream],
  );
  useEffect(() => {
    if (!shown) return;
    // Frames tell only of what is asked from now on.
    void stream.refreshPermissions();
    void stream.refreshQuestions();
  }, [stream, shown]);

  return useEverOpened(shown) && <ConversationView {...props} {...{ transcript, stream, delivered }} />;
}
