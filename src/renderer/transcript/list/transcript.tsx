/** One session's conversation: a long list of messages whose end stays in sight while it grows. */
import { AnimatePresence, motion, useReducedMotion } from 'motion/react';
import {
  memo,
  type ReactNode,
  type Ref,
  useEffect,
  useImperativeHandle,
  useLayoutEffect,
  useMemo,
  useReducer,
  useRef,
} from 'react';
import { Virtuoso } from 'react-virtuoso';
import type { ProgressRecord } from '../../../shared/box-services.ts';
import type { SlashCommand } from '../../../shared/chat.ts';
import type { Message, TodoItem } from '../../../shared/transcript.ts';
import { useBoxCapability } from '../../foundation/capabilities.ts';
import { ClocksRun } from '../../foundation/clock.ts';
import { ErrorBoundary } from '../../foundation/kit/error-boundary.tsx';
import { useIsPressing } from '../../foundation/kit/held-presses.ts';
import { MOTION_FAST } from '../../foundation/kit/motion.ts';
import { PANE } from '../../foundation/kit/panes.ts';
import { late } from '../../foundation/late.tsx';
import { type RunMap, useRunMap } from '../../foundation/run-map.ts';
import { useBusy } from '../../foundation/use-busy.ts';
import { keepSame } from '../../rules/keep-same.ts';
import { hideCardPendingRows } from '../../rules/parts.ts';
import { createEntryMotionState, updateEntryMotion } from '../../stream/entry-motion.ts';
import { layoutTranscript, locateVisibleRow, type TranscriptLayout } from '../../stream/layout.ts';
import type { LiveFields } from '../../stream/live-fields.ts';
import type { SessionStream } from '../../stream/session-stream.ts';
import type { TranscriptState } from '../../stream/transcript.ts';
import { TRANSCRIPT_TAIL_LIMIT } from '../../stream/transcript-fetch.ts';
import { computeLiveTurn, type LiveTurn } from '../../stream/turns.ts';
import { useLive } from '../../stream/use-live.ts';
import { BackgroundRunCards } from '../tools/job-cards.tsx';
import { anchorBackgroundCards, type BackgroundCard, type CardAnchors } from '../tools/jobs.ts';
import { TaskContext } from '../tools/task-card.tsx';
import { NoteOnItsWay } from '../voice/in-rows.tsx';
import { drawRow, LIST, type ListContext } from './draw-row.tsx';
import { type LiveEmbeds, useLiveEmbeds } from './embeds.ts';
import { type LocateRow, useMessageJumps } from './jump.ts';
import { chooseRows, hasFooter, NO_ROWS, nextRows, type RowChoice, type Rows } from './rows.ts';
import type { TranscriptScroll } from './scroll.ts';
import styles from './transcript.module.css';

const ChildTranscript = late(() => import('./child-transcript.tsx').then(code => code.ChildTranscript));

const NO_CARDS: BackgroundCard[] = [];
const NO_COMMANDS: SlashCommand[] = [];
const NO_IDS: ReadonlySet<string> = new Set();
const NO_MESSAGES: Message[] = [];

/** The list sets `outline: none` on itself, which would hide where the keyboard's focus is. */
const KEEPS_FOCUS_RING = { outline: undefined };

/** Three clicks select a paragraph up to the start of what follows, whose empty lines would be copied along. */
function leaveNextBlock(): void {
  const selection = getSelection();
  const range = selection?.rangeCount ? selection.getRangeAt(0) : null;
  const endsAtStart = range?.endOffset === 0 && selection?.focusNode === range.endContainer;
  if (endsAtStart && !range.collapsed) selection?.modify('extend', 'backward', 'character');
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

interface TranscriptViewProps extends TranscriptProps, Pick<LiveFields, 'running' | 'finishByMessageId'> {
  messages: Message[];
  isPressing: boolean;
  /** There are at least as many messages as a first load brings, counting those that get no row. */
  isLong: boolean;
  loadedAll: boolean;
  executed: LiveFields['commandByMessageId'];
  runMap: RunMap;
  runsAvailable: boolean | null;
  embeds: LiveEmbeds;
  locate: Ref<LocateRow>;
}

export function Transcript(props: TranscriptProps) {
  const { transcript, stream, scroll, isActive, pendingIds = NO_IDS } = props;
  const messages = useLive(transcript.store, fields => fields.messages);
  const locate = useRef<LocateRow>(null);
  useMessageJumps({ transcript, scroll, locate, isActive });
  const tasks = useMemo(() => ({ transcript, stream, ChildTranscript }), [transcript, stream]);
  return (
    <TaskContext value={tasks}>
      <ClocksRun value={isActive}>
        <RestingView
          {...props}
          isPressing={useIsPressing()}
          locate={locate}
          messages={hideCardPendingRows(messages, pendingIds) ?? NO_MESSAGES}
          isLong={(messages?.length ?? 0) >= TRANSCRIPT_TAIL_LIMIT}
          loadedAll={useLive(transcript.store, fields => fields.loadedAll)}
          running={useLive(stream.store, fields => fields.running)}
          finishByMessageId={useLive(stream.store, fields => fields.finishByMessageId)}
          executed={useLive(stream.store, fields => fields.commandByMessageId)}
          runMap={useRunMap(transcript.sessionId)}
          runsAvailable={useBoxCapability('transcript-runs-1')}
          embeds={useLiveEmbeds(transcript.sessionId)}
        />
      </ClocksRun>
    </TaskContext>
  );
}

/** The list has lost its rows, and is drawn as if it were new. */
interface Restart {
  count: number;
  /** The edition of its rows. */
  of: number;
  /** The row that its reader was on the way to. */
  at: number | null;
}

/** Computes a value from its previous one, so that parts which didn't change can stay the same objects. */
function useNext<Value>(next: (held: Value | null) => Value): Value {
  const held = useRef<Value>(null);
  held.current = next(held.current);
  return held.current;
}

/**
 * Rests while it is hidden: it couldn't measure new rows then, and they would move its reader. And while somebody
 * presses a button: calls move from the working line into their message, and the press would find nothing there.
 */
const RestingView = memo(TranscriptView, (_, { isActive, isPressing }) => !isActive || isPressing);

function TranscriptView({
  transcript,
  scroll,
  isActive,
  showThinking,
  progress = null,
  boxCommands = NO_COMMANDS,
  todos = null,
  onDismissTodos,
  backgroundCards = NO_CARDS,
  children,
  messages,
  isLong,
  loadedAll,
  running,
  finishByMessageId: truncations,
  executed,
  runMap: { runs, minGen },
  runsAvailable,
  embeds,
  locate,
}: TranscriptViewProps) {
  const layout = useNext<TranscriptLayout>(held =>
    layoutTranscript(messages, { running, showThinking, runs, minGen, runsAvailable }, held),
  );
  const { chosen } = useNext<RowChoice>(held => chooseRows(held, { messages, layout, truncations, embeds }));
  const rows = useNext<Rows>(held => nextRows(held ?? NO_ROWS, chosen));
  const anchors = useNext<CardAnchors>(held => anchorBackgroundCards(backgroundCards, rows.messages, held));
  const liveTurn = useNext<LiveTurn | null>(held =>
    running ? keepSame(held, computeLiveTurn(messages)) : null,
  );
  const entering = useEntering(transcript, messages, isActive);

  useImperativeHandle(locate, () => id => locateVisibleRow(id, messages, rows.messages, layout));

  const { run: onLoadEarlier, busy: loadingEarlier } = useBusy(() => transcript.loadEarlier());

  const [restart, beginAnew] = useReducer(
    ({ count }: Restart): Restart => ({ count: count + 1, of: rows.edition, at: scroll.target }),
    { count: 0, of: 0, at: null },
  );
  const last = rows.messages.at(-1);
  const context: ListContext = {
    rows: rows.messages,
    firstIndex: rows.firstIndex,
    layout,
    truncations,
    executed,
    boxCommands,
    entering,
    anchors,
    embeds,
    isLong,
    showLoadEarlier: isLong && !loadedAll,
    loadingEarlier,
    onLoadEarlier,
    keepToTail: scroll.keepToTail,
    beginAnew,
    running,
    isEnded: last !== undefined && hasFooter(last, truncations),
    liveTurn,
    progress,
    toolGroup: layout.trailing,
    showThinking,
    todos,
    onDismissTodos,
    cards: children,
  };
  const edition = `${rows.edition}.${restart.count}`;
  const resumesAt = restart.of === rows.edition ? restart.at : null;
  const isEmpty = rows.messages.length === 0;
  useEffect(() => {
    // Whatever was read before, a conversation that begins anew is read from its end.
    if (isEmpty) scroll.follow(true);
  }, [scroll, isEmpty]);
  useLayoutEffect(() => {
    if (edition !== '0.0' && resumesAt === null) scroll.toTail();
  }, [scroll, edition, resumesAt]);
  return (
    <div className={styles.transcript} onCopy={leaveNextBlock}>
      <ErrorBoundary data={[messages, todos, progress]}>
        {!isEmpty && (
          <Virtuoso
            key={edition}
            ref={handle => {
              scroll.list = handle;
            }}
            scrollerRef={scroll.attach as (scroller: HTMLElement | Window | null) => void}
            role="region"
            aria-label="Transcript"
            {...PANE}
            components={LIST}
            context={context}
            data={rows.messages}
            {...(resumesAt !== null && { initialTopMostItemIndex: { index: resumesAt, align: 'center' } })}
            firstItemIndex={rows.firstIndex}
            alignToBottom
            increaseViewportBy={{ top: 600, bottom: 200 }}
            skipAnimationFrameInResizeObserver
            totalListHeightChanged={scroll.keepToTail}
            itemSize={exactHeight}
            style={KEEPS_FOCUS_RING}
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
              <NoteOnItsWay />
              {backgroundCards.length > 0 && (
                <ErrorBoundary data={backgroundCards}>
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
