/** One session's conversation: a long list of messages whose end stays in sight while it grows. */
import { AnimatePresence, motion, useReducedMotion } from 'motion/react';
import { type ComponentProps, memo, type ReactNode, useEffect, useMemo, useRef, useState } from 'react';
import { type Components, Virtuoso } from 'react-virtuoso';
import type { ProgressRecord } from '../../../shared/box-services.ts';
import type { SlashCommand } from '../../../shared/chat.ts';
import type { Message, TodoItem, TruncationInfo } from '../../../shared/transcript.ts';
import { useBoxCapability } from '../../foundation/capabilities.ts';
import { Button } from '../../foundation/kit/buttons.tsx';
import { classes } from '../../foundation/kit/classes.ts';
import { ErrorBoundary } from '../../foundation/kit/error-boundary.tsx';
import { MOTION_FAST } from '../../foundation/kit/motion.ts';
import { useRunMap } from '../../foundation/run-map.ts';
import { TRANSCRIPT_TAIL_LIMIT } from '../../rules/constants.ts';
import { createEntryMotionState, updateEntryMotion } from '../../rules/entry-motion.ts';
import { anchorBackgroundCards, type BackgroundCard, type CardAnchors } from '../../rules/jobs.ts';
import { keepSame } from '../../rules/keep-same.ts';
import type { LayoutBlock } from '../../rules/layout-blocks.ts';
import { hideCardPendingRows } from '../../rules/parts.ts';
import { computeLiveTurn, type LiveTurn } from '../../rules/turns.ts';
import { layoutTranscript, locateVisibleRow, type TranscriptLayout } from '../../stream/layout.ts';
import type { SessionStream } from '../../stream/session-stream.ts';
import type { TranscriptState } from '../../stream/transcript.ts';
import { useLive } from '../../stream/use-live.ts';
import { BackgroundRunCards } from '../tools/job-cards.tsx';
import { useMessageJumps } from './jump.ts';
import { MessageRow } from './message-row.tsx';
import { commandInfoOf, hasRow, NO_ROWS, nextRows } from './rows.ts';
import type { TranscriptScroll } from './scroll.ts';
import { type TailContext, TranscriptTail } from './tail.tsx';
import styles from './transcript.module.css';

const NO_BLOCKS: LayoutBlock[] = [];
const NO_CARDS: BackgroundCard[] = [];
const NO_COMMANDS: SlashCommand[] = [];
const NO_IDS: ReadonlySet<string> = new Set();
const NO_MESSAGES: Message[] = [];

interface ListContext extends TailContext {
  rows: Message[];
  firstIndex: number;
  layout: TranscriptLayout;
  truncations: ReadonlyMap<string, TruncationInfo>;
  executed: ReadonlyMap<string, { name: string; arguments: string }>;
  boxCommands: readonly SlashCommand[];
  entering: ReadonlySet<string>;
  anchors: CardAnchors;
  /** Its head has or had the button, and keeps the room for it: what is read must not move when it goes. */
  isLong: boolean;
  showLoadEarlier: boolean;
  loadingEarlier: boolean;
  onLoadEarlier: () => void;
}

interface LoadEarlierHeaderProps {
  showLoadEarlier: boolean;
  loadingEarlier: boolean;
  onLoadEarlier: () => void;
}

export const LoadEarlierHeader = ({
  showLoadEarlier,
  loadingEarlier,
  onLoadEarlier,
}: LoadEarlierHeaderProps) =>
  showLoadEarlier && (
    <div className={styles.earlier}>
      <Button tone="default" disabled={loadingEarlier} onClick={onLoadEarlier}>
        {loadingEarlier ? 'Loading…' : 'Load earlier messages'}
      </Button>
    </div>
  );

const LIST: Components<Message, ListContext> = {
  Header: ({ context }) => (
    <div className={classes(styles.column, styles.head, context.isLong && styles.roomy)}>
      <LoadEarlierHeader {...context} />
    </div>
  ),
  List: ({ className, context: _, ...props }: ComponentProps<'div'> & { context: unknown }) => (
    <div {...props} className={classes(className, styles.column)} />
  ),
  // Without the style that would keep the browser from holding the reader's place when a row above it grows.
  Item: ({ item: _, context: __, style: ___, ...props }) => <div {...props} />,
  Footer: TranscriptTail,
};

interface RowProps extends Pick<ComponentProps<typeof MessageRow>, 'message' | 'blocks' | 'showThinking'> {
  entering: boolean;
  startsTurn: boolean;
  truncation: TruncationInfo | undefined;
  executed: { name: string; arguments: string } | undefined;
  boxCommands: readonly SlashCommand[];
  cards: BackgroundCard[] | undefined;
}

const Row = memo(function Row({
  message,
  startsTurn,
  truncation,
  executed,
  boxCommands,
  cards,
  ...row
}: RowProps) {
  const command = useMemo(
    () => (message.info.role === 'user' ? commandInfoOf(message, executed, boxCommands) : null),
    [message, executed, boxCommands],
  );
  return (
    <div className={classes(styles.row, startsTurn && styles.turn)}>
      <ErrorBoundary>
        <MessageRow
          message={message}
          turn={message.view?.turn}
          truncation={truncation ?? message.view?.truncation}
          command={command}
          {...row}
        />
      </ErrorBoundary>
      {cards && (
        <ErrorBoundary>
          <BackgroundRunCards cards={cards} />
        </ErrorBoundary>
      )}
    </div>
  );
});

function drawRow(index: number, message: Message, context: ListContext) {
  const { id, role } = message.info;
  const before = context.rows[index - context.firstIndex - 1];
  return (
    <Row
      message={message}
      blocks={context.layout.blocksByMessage.get(id) ?? NO_BLOCKS}
      showThinking={context.showThinking}
      entering={context.entering.has(id)}
      startsTurn={before !== undefined && before.info.role !== role}
      truncation={context.truncations.get(id)}
      executed={context.executed.get(id)}
      boxCommands={context.boxCommands}
      cards={context.anchors.get(id)}
    />
  );
}

/** Rounded heights would move the page by a pixel whenever rows are drawn or let go. */
const exactHeight = (row: HTMLElement): number => row.getBoundingClientRect().height;

export interface TranscriptProps {
  transcript: TranscriptState;
  stream: SessionStream;
  scroll: TranscriptScroll;
  isActive: boolean;
  showThinking: boolean;
  progress?: ProgressRecord | null;
  /** Prompts that a card shows until the agent reads them. */
  pendingIds?: ReadonlySet<string>;
  boxCommands?: readonly SlashCommand[];
  todos?: TodoItem[] | null;
  onDismissTodos?: () => void;
  backgroundCards?: BackgroundCard[];
  /** What the agent asks: it stands below everything else. */
  children?: ReactNode;
}

/** A hidden list can't measure rows: those that come meanwhile would move its reader. */
function useWhileShown<Value>(value: Value, isActive: boolean): Value {
  const held = useRef(value);
  if (isActive) held.current = value;
  return held.current;
}

export function Transcript({
  transcript,
  stream,
  scroll,
  isActive,
  showThinking,
  progress = null,
  pendingIds = NO_IDS,
  boxCommands = NO_COMMANDS,
  todos = null,
  onDismissTodos,
  backgroundCards = NO_CARDS,
  children,
}: TranscriptProps) {
  const loaded = useLive(transcript.store, fields => fields.messages) ?? NO_MESSAGES;
  const messages = useWhileShown(hideCardPendingRows(loaded, pendingIds) ?? NO_MESSAGES, isActive);
  const loadedAll = useLive(transcript.store, fields => fields.loadedAll);
  const running = useLive(stream.store, fields => fields.running);
  const truncations = useLive(stream.store, fields => fields.finishByMessageId);
  const executed = useLive(stream.store, fields => fields.commandByMessageId);
  const { runs, minGen } = useRunMap(transcript.sessionId);
  const runsAvailable = useBoxCapability('transcript-runs-1');

  const heldLayout = useRef<TranscriptLayout>(null);
  const layout = layoutTranscript(
    messages,
    { running, showThinking, runs, minGen, runsAvailable },
    heldLayout.current,
  );
  heldLayout.current = layout;
  const heldRows = useRef(NO_ROWS);
  const rows = nextRows(
    heldRows.current,
    messages.filter(message => hasRow(message, layout, truncations)),
  );
  heldRows.current = rows;

  const heldAnchors = useRef<CardAnchors>(null);
  const anchors = anchorBackgroundCards(backgroundCards, rows.messages, heldAnchors.current);
  heldAnchors.current = anchors;

  const heldTurn = useRef<LiveTurn>(null);
  heldTurn.current = running ? keepSame(heldTurn.current, computeLiveTurn(messages)) : null;

  const entering = useEntering(transcript, messages, isActive);

  useEffect(() => {
    scroll.locate = id => locateVisibleRow(id, messages, rows.messages, layout);
  });
  useMessageJumps({ transcript, scroll, isActive });

  const [loadingEarlier, setLoadingEarlier] = useState(false);
  const onLoadEarlier = async () => {
    setLoadingEarlier(true);
    await transcript.loadEarlier();
    setLoadingEarlier(false);
  };

  const isLong = messages.length >= TRANSCRIPT_TAIL_LIMIT;
  const context: ListContext = {
    rows: rows.messages,
    firstIndex: rows.firstIndex,
    layout,
    truncations,
    executed,
    boxCommands,
    entering,
    anchors,
    isLong,
    showLoadEarlier: isLong && !loadedAll,
    loadingEarlier,
    onLoadEarlier,
    running,
    liveTurn: heldTurn.current,
    progress,
    toolGroup: layout.trailing,
    showThinking,
    todos,
    onDismissTodos,
    cards: children,
  };
  const isEmpty = rows.messages.length === 0;
  return (
    <div className={styles.transcript}>
      <ErrorBoundary>
        {!isEmpty && (
          <Virtuoso
            ref={handle => {
              scroll.list = handle;
            }}
            scrollerRef={scroll.attach as (scroller: HTMLElement | Window | null) => void}
            components={LIST}
            context={context}
            data={rows.messages}
            firstItemIndex={rows.firstIndex}
            alignToBottom
            increaseViewportBy={{ top: 600, bottom: 200 }}
            skipAnimationFrameInResizeObserver
            totalListHeightChanged={scroll.keepToTail}
            itemSize={exactHeight}
            computeItemKey={(_, message) => message.info.id}
            itemContent={drawRow}
          />
        )}
      </ErrorBoundary>
      <AnimatePresence initial={false}>
        {isEmpty && (
          <motion.div
            key="empty"
            className={styles.empty}
            exit={{ opacity: 0 }}
            transition={{ duration: MOTION_FAST }}
          >
            <div className={styles.column}>
              <p>
                <i>✻</i> Welcome. Type a message below to start.
              </p>
              {backgroundCards.length > 0 && (
                <ErrorBoundary>
                  <BackgroundRunCards cards={backgroundCards} />
                </ErrorBoundary>
              )}
              {children}
            </div>
          </motion.div>
        )}
      </AnimatePresence>
    </div>
  );
}

/** The rows that slide in. Of a list that only grows in place, nothing has to be read. */
function useEntering(
  { motionStateRef }: TranscriptState,
  messages: Message[],
  isActive: boolean,
): ReadonlySet<string> {
  const isStill = useReducedMotion();
  const first = messages[0]?.info.id;
  const last = messages.at(-1)?.info.id;
  const heldFirst = useRef(first);
  // biome-ignore lint/correctness/useExhaustiveDependencies: these tell whether messages have come or gone.
  return useMemo(() => {
    motionStateRef.current ??= createEntryMotionState();
    const rows = messages.map(({ info }) => info);
    // What is loaded in front of the others has not just come in.
    const animate = isActive && first === heldFirst.current;
    heldFirst.current = first;
    const { entering } = updateEntryMotion(motionStateRef.current, rows, animate);
    return isStill ? NO_IDS : entering;
  }, [motionStateRef, messages.length, first, last, isActive, isStill]);
}
