/** The transcript in its place: with what the agent asks at its end, and the ways into and around it. */

import { ArrowDown } from 'lucide-react';
import { memo, type ReactNode, useCallback, useEffect, useMemo, useRef } from 'react';
import type { ProgressRecord } from '../../shared/box-services.ts';
import type { HandoffRecord } from '../../shared/handoff.ts';
import { useComposerFields } from '../composer/controller.ts';
import { IconButton } from '../foundation/kit/buttons.tsx';
import { usePageEvent } from '../foundation/page-events.ts';
import { useTranscriptSelection } from '../stream/selection.ts';
import { useLive } from '../stream/use-live.ts';
import { QuoteToolbar } from '../transcript/list/quote-toolbar.tsx';
import { TranscriptScroll } from '../transcript/list/scroll.ts';
import { Transcript } from '../transcript/list/transcript.tsx';
import { useTranscriptArea } from '../transcript/list/use-transcript-area.ts';
import { type ExplorerOwner, ExplorerOwnerContext } from '../transcript/text/resolve-paths.ts';
import { useBackgroundCards } from './background-jobs.ts';
import { PinnedHandoffs, PlanQuestion, QuestionCards } from './cards/tail-cards.tsx';
import type { ChatParts } from './chat-parts.ts';
import styles from './chat-transcript.module.css';
import { type KindName, MAY } from './kind.ts';
import { usePaging } from './panel-effects.ts';
import type { Sender } from './send/send.ts';
import { useActiveTodos } from './todos.ts';

interface ChatTranscriptProps {
  parts: ChatParts;
  sender: Sender;
  isActive: boolean;
  kind: KindName;
  showThinking: boolean;
  progress: ProgressRecord | null;
  pendingIds: ReadonlySet<string>;
  /** Shown over the transcript's end, in place of the button that scrolls there. */
  pill: ReactNode;
  handoffs: HandoffRecord[];
  /** A routine's report: it ends the transcript, before whatever the agent asks later. */
  report?: ReactNode;
  /** Whose explorer opens the files that the transcript names; without one they stay text. */
  owner: ExplorerOwner | null;
}

export const ChatTranscript = memo(function ChatTranscript({
  parts,
  sender,
  isActive,
  kind,
  showThinking,
  progress,
  pendingIds,
  pill,
  handoffs,
  report,
  owner,
}: ChatTranscriptProps) {
  const { transcript, stream, composer } = parts;
  const scroll = useMemo(() => new TranscriptScroll(), []);
  const { area, isFollowing } = useTranscriptArea(transcript, scroll);
  useFollowing(parts, scroll, isActive);
  usePaging(composer, scroll);
  useEffect(() => sender.ownRow.subscribe(scroll.toTail), [sender, scroll]);

  return (
    <div ref={area} className={styles.area}>
      <Quoting parts={parts} sender={sender} kind={kind} scroll={scroll} />
      <ExplorerOwnerContext value={owner}>
        <Transcript
          transcript={transcript}
          stream={stream}
          scroll={scroll}
          isActive={isActive}
          showThinking={showThinking}
          progress={progress}
          pendingIds={pendingIds}
          boxCommands={useComposerFields(composer, fields => fields.commands) ?? undefined}
          todos={useActiveTodos(stream, transcript)}
          onDismissTodos={() => stream.store.setState({ todosDismissed: true })}
          backgroundCards={useBackgroundCards(transcript, MAY.listJobs[kind])}
        >
          <PinnedHandoffs parts={parts} records={handoffs} />
          {report}
          {MAY.answer[kind] && <QuestionCards parts={parts} />}
          {MAY.decidePlan[kind] && <PlanQuestion parts={parts} writing={sender.writing} />}
        </Transcript>
      </ExplorerOwnerContext>
      {/* It comes up under the pointer of whoever has pressed it: their wheel goes on in the transcript. */}
      <div className={styles.float} onWheel={({ deltaY }) => scroll.scroller?.scrollBy(0, deltaY)}>
        {pill ||
          (!isFollowing && (
            <span className={styles.jump}>
              <IconButton label="Jump to latest" icon={<ArrowDown size={16} />} onClick={scroll.toTail} />
            </span>
          ))}
      </div>
    </div>
  );
});

/** Shows the tail when the panel comes to the front, and when somebody is sent to its question. */
function useFollowing({ transcript, stream }: ChatParts, scroll: TranscriptScroll, isActive: boolean): void {
  useEffect(() => {
    if (!isActive) return;
    // A jump that was waiting for this panel has let go of the tail by then.
    let frame = requestAnimationFrame(() => {
      frame = requestAnimationFrame(scroll.keepToTail);
    });
    return () => cancelAnimationFrame(frame);
  }, [scroll, isActive]);

  const isAsked = useLive(stream.store, ({ questions }) => questions.length > 0);
  const wantsQuestion = useRef(false);
  const show = useCallback(() => {
    if (!isAsked || !wantsQuestion.current) return;
    wantsQuestion.current = false;
    scroll.toTail();
  }, [scroll, isAsked]);
  useEffect(show, [show]);
  usePageEvent('brelo-scroll-to-question', detail => {
    if (detail?.sessionId !== transcript.sessionId) return;
    wantsQuestion.current = true;
    show();
  });
}

interface QuotingProps extends Pick<ChatTranscriptProps, 'parts' | 'sender' | 'kind'> {
  scroll: TranscriptScroll;
}

function Quoting({ parts: { composer, transcript }, sender, kind, scroll }: QuotingProps) {
  const toolbarRef = useRef<HTMLDivElement>(null);
  const scrollerRef = useMemo(
    () => ({
      get current() {
        return scroll.scroller;
      },
    }),
    [scroll],
  );
  const { quote, quoteNow, quoteNewSessionNow } = useTranscriptSelection({
    scrollerRef,
    toolbarRef,
    sessionId: transcript.sessionId,
    onQuote(block) {
      composer.setInput(block + composer.fields.input);
      composer.focusInput();
    },
    onQuoteNewSession: block => void sender.actions.fork(block),
  });
  return (
    <QuoteToolbar
      quote={quote}
      toolbarRef={toolbarRef}
      onQuote={MAY.write[kind] ? quoteNow : undefined}
      onQuoteNewSession={sender.actions.canFork ? quoteNewSessionNow : undefined}
    />
  );
}
