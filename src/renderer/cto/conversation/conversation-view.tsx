/** A chat whose sends go through the box's queue. */
import { useEffect, useMemo, useState } from 'react';
import { useStore as useStoreOf } from 'zustand';
import { CardArea, useKeysIntoCards } from '../../chat/cards/card-area.tsx';
import { useWordsOfGoneRequests } from '../../chat/cards/written-answers.ts';
import { ChatGuests } from '../../chat/guests.tsx';
import { useFocusOnArrival } from '../../chat/panel-effects.ts';
import { OpenResourceCard } from '../../chat/resources/resource-cards.tsx';
import { useSessionResources } from '../../chat/resources/use-session-resources.ts';
import { Composer } from '../../composer/composer.tsx';
import { useComposerController } from '../../composer/controller.ts';
import { DropZone } from '../../composer/drop-zone.tsx';
import { Button } from '../../foundation/kit/buttons.tsx';
import { ErrorBoundary } from '../../foundation/kit/error-boundary.tsx';
import { MeasureColumn } from '../../foundation/kit/layout.tsx';
import { useModelCatalog } from '../../foundation/model-catalog.ts';
import type { SessionStream } from '../../stream/session-stream.ts';
import type { TranscriptState } from '../../stream/transcript.ts';
import { useLive } from '../../stream/use-live.ts';
import { TranscriptScroll } from '../../transcript/list/scroll.ts';
import { Transcript } from '../../transcript/list/transcript.tsx';
import { useTranscriptArea } from '../../transcript/list/use-transcript-area.ts';
import { notesAt } from '../../transcript/voice/notes.ts';
import { CTO_SCOPE } from './admission.ts';
import { Asks, useAsks } from './asks.tsx';
import styles from './conversation.module.css';
import type { CtoConversationProps } from './cto-conversation.tsx';
import { bringIntoSight } from './into-sight.ts';
import { pendingBubbles, queueWords, summarizeQueue } from './queue.ts';
import { NotesOnTheirWay, PendingRows, SendLines } from './send-state.tsx';
import { submitFrom } from './submit.ts';
import { useSendingWays } from './use-sending-ways.ts';
import { WorkStageCards, type WorkState } from './work-cards.tsx';
import { WorkInspector } from './work-inspector.tsx';

/**
 * Made once, outside the component, so that the composer controller gets the same object on each
 * render.
 */
const CTO_PLACE = { project: CTO_SCOPE, window: 0 };

interface ConversationViewProps extends CtoConversationProps {
  transcript: TranscriptState;
  stream: SessionStream;
  /** The user's messages that have reached the transcript. */
  delivered: ReadonlySet<string>;
  /**
   * With null no work cards are drawn.
   */
  work: WorkState | null;
}

/**
 * Ties three sources together: the composer, the admission's own record of sends, and the box's
 * queue. A send leaves through `submitFrom` and shows as a pending row while it is in `outgoing`.
 * After that its row comes from the queue, until its status is no longer a pending one or
 * `delivered` holds its message id. A send whose abort outcome is uncertain keeps its row even
 * when delivered.
 */
export function ConversationView(props: ConversationViewProps) {
  const { sessionId, queue, admission, inspectorOpen, shown, transcript, stream, delivered, work } = props;
  const composer = useComposerController({
    transcript,
    place: CTO_PLACE,
    writingKey: CTO_SCOPE,
    cwd: '',
    configDefaultModel: useModelCatalog().defaultModel,
  });
  useSendingWays(composer, admission);
  useFocusOnArrival(composer, shown);
  useKeysIntoCards(composer);
  useWordsOfGoneRequests(stream, composer, admission);
  // The arrow returns what `subscribe` gives, so React runs it as the cleanup when the admission
  // or the composer changes.
  useEffect(() => admission.returning.subscribe(() => composer.leaveHistory()), [admission, composer]);

  // One object for the life of the view, made by the state's initializer: the transcript area and
  // `submit` have to share it, or a send would move a scroll that nothing is drawn with.
  const [scroll] = useState(() => new TranscriptScroll());
  // The composer gets this object as `voice` and its `submit` as its own, so both go down the same
  // path. It is memoized so that it changes only with the composer, the admission or the scroll,
  // not with each change of the queue.
  const voice = useMemo(
    () => ({
      // `submitFrom` gives false for an empty composer or a refused attachment, and then the
      // transcript stays where the reader has it.
      submit: () => submitFrom(composer, admission) && scroll.toTail(),
      errors: admission,
      notes: notesAt(CTO_SCOPE),
      keepsTake: true,
    }),
    [composer, admission, scroll],
  );

  const resources = useSessionResources(sessionId, shown);
  // Taken whole, without a selector: `pendingBubbles` needs the outgoing, unknown and dismissed
  // sends and the local texts together.
  const own = useStoreOf(admission.store);
  const notes = useStoreOf(voice.notes, fields => fields.pending);
  const asks = useAsks(stream);
  const running = useLive(stream.store, fields => fields.running);
  // The stream tells of a running turn by itself, while the queue is only as fresh as its last
  // read, so the words are made from both. With no queue yet and a turn running, `canInterrupt` is
  // false, but the status is still "Working — sends queue up".
  const summary = summarizeQueue(queue);
  const words = queueWords(summary, running);
  const submitting = own.outgoing.length > 0;
  // The load isn't awaited: what is drawn afterwards follows from `transcriptLoadError` and
  // `messages` in the transcript's store.
  const retryLoad = () => {
    void transcript.load();
    // The button leaves with its line.
    composer.focusInput();
  };

  // The composer's `running` is the queue's `canInterrupt`, not the stream's flag: with nothing
  // open but an `interrupt_pending` send it is false, even while the turn still runs. The panel's
  // `key` matters too. `bringIntoSight` is the same function on each render, so React calls it
  // only when the element mounts; a new key mounts a new one, and the next panel is scrolled into
  // view as well.
  return (
    <DropZone onFiles={composer.addDroppedFiles}>
      <TranscriptArea {...{ transcript, stream, scroll, shown }} onRetry={retryLoad} />
      <CardArea inputRef={composer.inputRef} className={styles.above}>
        <ErrorBoundary store={stream.store}>
          <Asks {...asks} {...{ stream, sessionId, admission }} />
        </ErrorBoundary>
        <SendLines admission={admission} />
        {inspectorOpen && <WorkInspector queue={queue} />}
        {work && <WorkStageCards {...work} stacked />}
        <PendingRows rows={pendingBubbles(queue, own, delivered)} {...{ admission, submitting }} />
        <NotesOnTheirWay {...{ notes, composer, voice }} />
        {resources.openPanel && (
          <div key={resources.openPanel} ref={bringIntoSight}>
            <OpenResourceCard resources={resources} isCto />
          </div>
        )}
      </CardArea>
      <MeasureColumn>
        <p role="status" className={styles.status}>
          {words.status}
        </p>
      </MeasureColumn>
      <Composer
        composer={composer}
        isActive={shown}
        running={summary.canInterrupt}
        submit={voice.submit}
        voice={voice}
        abort={admission.interrupt}
        textareaAriaLabel="Message the CTO"
        placeholderOverride={submitting ? 'Sending…' : words.placeholder}
        {...resources.toolbar}
      />
    </DropZone>
  );
}

interface TranscriptAreaProps extends Pick<ConversationViewProps, 'transcript' | 'stream' | 'shown'> {
  /**
   * The same object that a successful send moves to the tail.
   */
  scroll: TranscriptScroll;
  onRetry: () => void;
}

/**
 * The transcript and the error line are decided apart. Before the first load both are absent and
 * the area is empty; after a failed one the line stands alone; if messages are there and an error
 * is set, both show.
 */
function TranscriptArea({ transcript, stream, scroll, shown, onRetry }: TranscriptAreaProps) {
  const loadError = useLive(transcript.store, fields => fields.transcriptLoadError);
  // An empty transcript would greet the user as a newcomer.
  const isLoaded = useLive(transcript.store, ({ messages }) => messages !== null);
  const { area } = useTranscriptArea(transcript, scroll);

  return (
    <div ref={area} className={styles.transcript}>
      <ChatGuests transcript={transcript}>
        {isLoaded && <Transcript {...{ transcript, stream, scroll }} isActive={shown} showThinking={false} />}
      </ChatGuests>
      {loadError && (
        <p role="alert" className={styles.unloaded}>
          Couldn’t load the conversation: {loadError}
          <Button tone="default" size="sm" onClick={onRetry}>
            Retry
          </Button>
        </p>
      )}
    </div>
  );
}
