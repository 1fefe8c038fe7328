/** What a subagent did, in the same rows as the transcript around it. */
import { memo, useDeferredValue, useRef } from 'react';
import type { Message } from '../../../shared/transcript.ts';
import { useBoxCapability } from '../../foundation/capabilities.ts';
import { ErrorBoundary } from '../../foundation/kit/error-boundary.tsx';
import { ErrorLine } from '../../foundation/kit/notes.tsx';
import { useRunMap } from '../../foundation/run-map.ts';
import { layoutTranscript, type TranscriptLayout } from '../../stream/layout.ts';
import type { LayoutBlock } from '../../stream/layout-blocks.ts';
import { LOAD_FAILED } from '../../stream/transcript.ts';
import { TRANSCRIPT_TAIL_LIMIT } from '../../stream/transcript-fetch.ts';
import { useLive } from '../../stream/use-live.ts';
import type { ChildTranscriptProps } from '../tools/task-card.tsx';
import styles from './child-transcript.module.css';
import { LoadEarlierHeader } from './draw-row.tsx';
import { MessageRow } from './message-row.tsx';

/**
 * Made once, so a message without blocks gets the same array at each drawing and not a new prop.
 */
const NO_BLOCKS: LayoutBlock[] = [];
/**
 * useDeferredValue compares by identity: a fresh array at each drawing would ask for one more
 * drawing in the background each time.
 */
const NO_MESSAGES: Message[] = [];

interface RowsProps extends Omit<ChildTranscriptProps, 'transcript' | 'isRunning'> {
  messages: Message[];
}

/**
 * The memo is what makes the deferral work: the urgent drawing passes the old messages, so the
 * rows are skipped until the background drawing brings the new ones.
 */
const Rows = memo(function Rows({ childId, messages, showThinking }: RowsProps) {
  const { runs, minGen } = useRunMap(childId);
  // Anything but a plain false becomes null, so the layout hears of a missing capability only
  // after a definite no.
  const runsAvailable = useBoxCapability('transcript-runs-1') === false ? false : null;
  const held = useRef<TranscriptLayout>(null);
  const options = { running: false, showThinking, runs, minGen, runsAvailable };
  // The ref carries each layout over to the next drawing, where it goes in as the third argument.
  // At the first drawing that is null.
  const layout = layoutTranscript(messages, options, held.current);
  held.current = layout;
  return messages.map(message => {
    const blocks = layout.blocksByMessage.get(message.info.id) ?? NO_BLOCKS;
    return (
      <ErrorBoundary key={message.info.id} data={[message, blocks]}>
        <MessageRow message={message} blocks={blocks} showThinking={showThinking} />
      </ErrorBoundary>
    );
  });
});

export const ChildTranscript = memo(function ChildTranscript(props: ChildTranscriptProps) {
  const { transcript, childId, isRunning, showThinking } = props;
  // Undefined while the store has no entry for the child, which is not the same as an empty list:
  // only the empty one, once the run is over, brings the line about no messages.
  const messages = useLive(transcript.store, fields => fields.childMessages.get(childId));
  const isWhole = useLive(transcript.store, fields => fields.childLoadedAll.has(childId));
  const isLoading = useLive(transcript.store, fields => fields.loadingChildEarlier.has(childId));
  const hasFailed = useLive(transcript.store, fields => fields.failedChildren.has(childId));
  // A thousand rows are built in the background, while typing and streaming go on.
  const drawn = useDeferredValue(messages ?? NO_MESSAGES);
  // Everything is loaded, but the rows on screen are still the tail of the first load. Without
  // this, the button would go as soon as the load ends, before the earlier rows are drawn. With
  // it, the button stays and reads as loading until `drawn` catches up.
  const isBehind = drawn !== messages && drawn.length === TRANSCRIPT_TAIL_LIMIT && isWhole;
  return (
    <>
      <LoadEarlierHeader
        showLoadEarlier={drawn.length >= TRANSCRIPT_TAIL_LIMIT && (!isWhole || isBehind)}
        loadingEarlier={isLoading || isBehind}
        onLoadEarlier={() => void transcript.loadEarlierChildTranscript(childId)}
      />
      {hasFailed && <ErrorLine message={LOAD_FAILED} />}
      <div className={styles.rows}>
        <Rows childId={childId} messages={drawn} showThinking={showThinking} />
      </div>
      {messages?.length === 0 && !isRunning && (
        <p className={styles.none}>(no messages — subagent finished without producing a transcript)</p>
      )}
    </>
  );
});
