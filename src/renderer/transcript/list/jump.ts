/** Brings one message before the reader's eyes: a search hit, or what an artifact came from. */
import { type RefObject, useEffect, useEffectEvent, useRef } from 'react';
import { type MessageJump, usePageEvent } from '../../foundation/page-events.ts';
import { useStore } from '../../foundation/store/store.ts';
import { planHighlightRanges } from '../../rules/text.ts';
import type { RowLocation } from '../../stream/layout.ts';
import type { TranscriptState } from '../../stream/transcript.ts';
import { useLive } from '../../stream/use-live.ts';
import type { TranscriptScroll } from './scroll.ts';

declare global {
  interface Window {
    /** A jump into a session that is still to be opened, or loaded. */
    __breloPendingMessageScroll?: MessageJump | null;
  }
}

/** After rows have come in front, the list still moves by their height for a few frames, however long those take. */
const ROWS_SETTLE_FRAMES = 10;

async function rowsToSettle(): Promise<void> {
  for (let frame = 0; frame < ROWS_SETTLE_FRAMES; frame += 1) await new Promise(requestAnimationFrame);
}

const FLASH_MS = 1200;
const FLASH_WAIT_MS = 2000;
const FLASH_POLL_MS = 50;
const FLASH_CLASS = 'brelo-message-flash';
const SEARCH_HIGHLIGHT_NAME = 'brelo-search-hit';

/** Marks the query wherever it stands in the element. There is one mark for the whole page. */
function highlightMatchesIn(element: Element, query: string | undefined): () => void {
  const nothing = () => {};
  if (!query?.trim() || typeof CSS === 'undefined' || !CSS.highlights) return nothing;
  const nodes: Text[] = [];
  const walker = document.createTreeWalker(element, NodeFilter.SHOW_TEXT);
  while (walker.nextNode()) nodes.push(walker.currentNode as Text);
  const texts = nodes.map(({ data }) => data);
  const plan = planHighlightRanges(
    texts.map(({ length }) => length),
    texts.join(''),
    query,
  );
  if (plan.length === 0) return nothing;
  const ranges = plan.map(({ startNode, startOffset, endNode, endOffset }) => {
    const range = new Range();
    range.setStart(nodes[startNode]!, startOffset);
    range.setEnd(nodes[endNode]!, endOffset);
    return range;
  });
  const highlight = new Highlight(...ranges);
  CSS.highlights.set(SEARCH_HIGHLIGHT_NAME, highlight);
  return () => {
    if (CSS.highlights.get(SEARCH_HIGHLIGHT_NAME) === highlight) CSS.highlights.delete(SEARCH_HIGHLIGHT_NAME);
  };
}

/** Waits a while for the row, which may still be scrolling into sight. */
export function flashMessageRow(messageId: string, root: ParentNode = document, query?: string): () => void {
  const deadline = performance.now() + FLASH_WAIT_MS;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let end = () => {};
  const look = () => {
    const row = root.querySelector(`[data-message-id="${CSS.escape(messageId)}"]`);
    if (row) {
      row.classList.add(FLASH_CLASS);
      const clear = highlightMatchesIn(row, query);
      end = () => {
        row.classList.remove(FLASH_CLASS);
        clear();
      };
      timer = setTimeout(end, FLASH_MS);
    } else if (performance.now() < deadline) {
      timer = setTimeout(look, FLASH_POLL_MS);
    }
  };
  look();
  return () => {
    clearTimeout(timer);
    end();
  };
}

/** Finds the row that stands for a message. */
export type LocateRow = (messageId: string) => RowLocation | null;

interface MessageJumpsOptions {
  transcript: TranscriptState;
  scroll: TranscriptScroll;
  /** Given by the list while it shows. */
  locate: RefObject<LocateRow | null>;
  isActive: boolean;
}

/** Answers what the rest of the page asks for: at once, or as soon as the message is there. */
export function useMessageJumps({ transcript, scroll, locate, isActive }: MessageJumpsOptions): void {
  const messages = useLive(transcript.store, fields => fields.messages);
  const endFlash = useRef(() => {});

  const jump = useEffectEvent(({ messageId, query }: MessageJump) => {
    const row = locate.current?.(messageId);
    if (row) scroll.toRow(row.index);
    endFlash.current();
    endFlash.current = flashMessageRow(row?.rowId ?? messageId, scroll.scroller ?? document, query);
  });

  const isLoaded = ({ messageId }: MessageJump) =>
    transcript.messages?.some(({ info }) => info.id === messageId) === true;

  /** Loads everything, since the message is older than what a first load brings. */
  const isLoading = useRef(false);
  const loadedFor = useRef<MessageJump>(null);
  const loadUpTo = async (pending: MessageJump) => {
    isLoading.current = true;
    loadedFor.current = pending;
    const isWhole = await transcript.loadEarlier();
    if (isLoaded(pending)) await rowsToSettle();
    isLoading.current = false;
    // Another jump, or a panel that was left meanwhile, comes to it by itself.
    if (window.__breloPendingMessageScroll !== pending || !transcript.isActive) return jumpToPending();
    if (isLoaded(pending)) return jumpToPending();
    // It stays wanted: a message may be on its way.
    const message = isWhole ? 'That message is no longer there.' : "Couldn't load that message.";
    useStore.getState().pushAppToast({ tone: 'error', message });
  };

  const jumpToPending = useEffectEvent(() => {
    const pending = window.__breloPendingMessageScroll;
    if (!isActive || isLoading.current || pending?.sessionId !== transcript.sessionId || !messages) return;
    if (isLoaded(pending)) {
      window.__breloPendingMessageScroll = null;
      jump(pending);
    } else if (!transcript.store.getState().loadedAll && loadedFor.current !== pending) {
      void loadUpTo(pending);
    }
  });

  usePageEvent('brelo-scroll-to-message', detail => {
    if (detail?.sessionId !== transcript.sessionId || !detail.messageId) return;
    if (isLoaded(detail) || transcript.store.getState().loadedAll) return jump(detail);
    window.__breloPendingMessageScroll = detail;
    jumpToPending();
  });
  // It may be in front already.
  usePageEvent('brelo-open-cto', () => jumpToPending());
  // biome-ignore lint/correctness/useExhaustiveDependencies: each of them may bring the message.
  useEffect(() => jumpToPending(), [transcript, messages, isActive]);
  useEffect(() => () => endFlash.current(), []);
}
