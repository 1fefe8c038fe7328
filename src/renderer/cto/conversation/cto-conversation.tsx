/** The session that the conversation is bound to: a chat whose sends go through the box's queue. */
import { X } from 'lucide-react';
import { useEffect, useMemo, useRef, useState } from 'react';
import { useStore as useStoreOf } from 'zustand';
import type { CtoConversationState } from '../../../shared/cto.ts';
import { RetryCard } from '../../chat/cards/notice-cards.tsx';
import { PermissionCard } from '../../chat/cards/permission-card.tsx';
import { QuestionCard } from '../../chat/cards/question-card.tsx';
import {
  makePermissionReplyHandler,
  makeQuestionRejectHandler,
  makeQuestionReplyHandler,
} from '../../chat/cards/replies.ts';
import { OpenResourceCard } from '../../chat/resources/resource-cards.tsx';
import { useSessionResources } from '../../chat/resources/use-session-resources.ts';
import { Composer } from '../../composer/composer.tsx';
import { useComposerController } from '../../composer/controller.ts';
import { DropZone } from '../../composer/drop-zone.tsx';
import { Button, IconButton } from '../../foundation/kit/buttons.tsx';
import { ErrorBoundary } from '../../foundation/kit/error-boundary.tsx';
import { MeasureColumn } from '../../foundation/kit/layout.tsx';
import { useModelCatalog } from '../../foundation/model-catalog.ts';
import { type SessionStream, useSseBus } from '../../stream/session-stream.ts';
import { type TranscriptState, useTranscriptState } from '../../stream/transcript.ts';
import { useLive } from '../../stream/use-live.ts';
import { TranscriptScroll } from '../../transcript/list/scroll.ts';
import { Transcript } from '../../transcript/list/transcript.tsx';
import styles from '../panel.module.css';
import { type Admission, CTO_SCOPE } from './admission.ts';
import { humanSends, isFinished, pendingBubbles, queueWords, summarizeQueue } from './queue.ts';
import { submitFrom } from './submit.ts';
import { useCtoWorkCards, WorkStageCards } from './work-cards.tsx';
import { WorkInspector } from './work-inspector.tsx';

const CTO_HISTORY_SCOPE = { tmuxSession: CTO_SCOPE, windowIndex: 0 };
const ignore = () => {};

interface CtoConversationProps {
  sessionId: string;
  queue: CtoConversationState | null;
  admission: Admission;
  inspectorOpen: boolean;
  /** The user can see it. */
  shown: boolean;
}

export function CtoConversation({ sessionId, queue, admission, inspectorOpen, shown }: CtoConversationProps) {
  const transcript = useTranscriptState({ sessionId, isActive: true });
  const stream = useSseBus({ transcript, setPlanOn: ignore, inbox: false });
  const composer = useComposerController({
    transcript,
    historyScope: CTO_HISTORY_SCOPE,
    uploadProjectName: CTO_SCOPE,
    writingKey: CTO_SCOPE,
    cwd: '',
    configDefaultModel: useModelCatalog().defaultModel,
  });
  const resources = useSessionResources(sessionId, shown);
  const work = useCtoWorkCards();
  const own = useStoreOf(admission.store);
  const running = useLive(stream.store, fields => fields.running);
  const loadError = useLive(transcript.store, fields => fields.transcriptLoadError);
  const rows = pendingBubbles(queue, own, useDelivered(transcript, queue));
  const summary = summarizeQueue(queue);
  const words = queueWords(summary, running);
  const submitting = own.sending !== null;

  const [scroll] = useState(() => new TranscriptScroll());
  const area = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const sizes = new ResizeObserver(scroll.keepToTail);
    sizes.observe(area.current!);
    return () => sizes.disconnect();
  }, [scroll]);
  useEffect(() => {
    admission.onReceipt = transcript.scheduleRefetch;
    return () => {
      admission.onReceipt = ignore;
    };
  }, [admission, transcript]);

  const submit = () => {
    submitFrom(composer, admission);
    scroll.toTail();
  };

  return (
    <DropZone onFiles={composer.addDroppedFiles}>
      {loadError && (
        <p role="alert" className={styles.failure}>
          Couldn’t load the conversation: {loadError}
          <Button tone="default" size="sm" onClick={() => void transcript.load()}>
            Retry
          </Button>
        </p>
      )}
      <div ref={area} className={styles.transcript}>
        <Transcript
          transcript={transcript}
          stream={stream}
          scroll={scroll}
          isActive={shown}
          showThinking={false}
        />
      </div>
      <div className={styles.above}>
        <MeasureColumn>
          <div className={styles.stack}>
            <ErrorBoundary store={stream.store}>
              <Asks stream={stream} sessionId={sessionId} setSendError={admission.setSendError} />
            </ErrorBoundary>
            {own.sendError && (
              <Notice
                tone="failed"
                text={`⚠ ${own.sendError}`}
                onDismiss={() => admission.setSendError(null)}
              />
            )}
            {own.staleGenNotice && (
              <Notice
                tone="warn"
                text={own.staleGenNotice}
                onDismiss={() => admission.store.setState({ staleGenNotice: null })}
              />
            )}
            {own.interruptAck && <small role="status">{own.interruptAck}</small>}
            {inspectorOpen && <WorkInspector queue={queue} />}
            {work && (
              // biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls.
              <div className={styles.works} tabIndex={0}>
                <WorkStageCards {...work} />
              </div>
            )}
            {rows.map(({ key, text, status, unknown, retryable }) => (
              <div key={key} className={styles.pending}>
                {text && <span className={styles.line}>{text}</span>}
                <small data-status={unknown ? 'warn' : undefined}>{status}</small>
                {retryable && (
                  <>
                    <Button
                      tone="default"
                      size="sm"
                      ariaLabel="Retry send"
                      disabled={submitting}
                      onClick={admission.retryUnknown}
                    >
                      Retry
                    </Button>
                    <IconButton
                      label="Dismiss unknown send"
                      icon={<X size={14} />}
                      onClick={admission.dismissUnknown}
                    />
                  </>
                )}
              </div>
            ))}
            {resources.openPanel && <OpenResourceCard resources={resources} />}
            <small className={styles.status}>{words.status}</small>
          </div>
        </MeasureColumn>
      </div>
      <Composer
        composer={composer}
        isActive={shown}
        running={summary.canInterrupt}
        submit={submit}
        voice={{ submit, setSendError: admission.setSendError }}
        abort={() => void admission.interrupt(summary)}
        textareaAriaLabel="Message the CTO"
        placeholderOverride={submitting ? 'Sending…' : words.placeholder}
        {...resources.toolbar}
      />
    </DropZone>
  );
}

/** The messages that the transcript has shown. One that the queue names and that is missing is asked for, once. */
function useDelivered(transcript: TranscriptState, queue: CtoConversationState | null): ReadonlySet<string> {
  const [seen] = useState(() => new Set<string>());
  const asked = useRef<Set<string | undefined>>(null);
  const ids = useLive(transcript.store, ({ messages }) =>
    messages?.flatMap(({ info }) => (info.role === 'user' ? info.id : [])).join('\n'),
  );
  // A long turn pushes its prompt out of the tail: what was seen stays seen.
  for (const id of ids ? ids.split('\n') : []) seen.add(id);
  useEffect(() => {
    if (ids === undefined || !queue) return;
    const sends = humanSends(queue);
    // What had ended before the first load is older than the tail, not missing.
    asked.current ??= new Set(sends.filter(isFinished).map(({ messageID }) => messageID));
    const missing = sends.find(({ messageID: id }) => id && !seen.has(id) && !asked.current?.has(id));
    if (!missing) return;
    asked.current.add(missing.messageID);
    transcript.scheduleRefetch();
  }, [ids, queue, seen, transcript]);
  return seen;
}

interface AsksProps {
  stream: SessionStream;
  sessionId: string;
  setSendError: (error: string | null) => void;
}

function Asks({ stream, sessionId, setSendError }: AsksProps) {
  const permissions = useLive(stream.store, fields => fields.permissions);
  const questions = useLive(stream.store, fields => fields.questions);
  const retryInfo = useLive(stream.store, fields => fields.retryInfo);
  const { allow, reply, reject } = useMemo(
    () => ({
      allow: makePermissionReplyHandler({ stream, sessionId, setSendError }),
      reply: makeQuestionReplyHandler({ stream, setSendError }),
      reject: makeQuestionRejectHandler({ stream, setSendError }),
    }),
    [stream, sessionId, setSendError],
  );
  return (
    <>
      {permissions.map(perm => (
        <PermissionCard key={perm.id} perm={perm} onReply={answer => void allow(perm, answer)} />
      ))}
      {questions.map(question => (
        <QuestionCard
          key={question.id}
          request={question}
          onReply={answers => void reply(question, answers)}
          onReject={() => void reject(question)}
        />
      ))}
      {retryInfo && <RetryCard info={retryInfo} />}
    </>
  );
}

const Notice = ({ tone, text, onDismiss }: { tone: string; text: string; onDismiss: () => void }) => (
  <div role="alert" className={styles.pending}>
    <span className={styles.grow} data-status={tone}>
      {text}
    </span>
    <IconButton label="Dismiss" icon={<X size={14} />} onClick={onDismiss} />
  </div>
);
