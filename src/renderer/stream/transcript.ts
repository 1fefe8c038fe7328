/**
 * One session's transcript as the page keeps it. Every change is merged at once, so whoever reads the store in
 * the same moment sees it; views follow with the next frame.
 */
import { useEffect, useMemo } from 'react';
import { createStore } from 'zustand/vanilla';
import type { MessageQuery } from '../../shared/box-calls.ts';
import type { Message } from '../../shared/transcript.ts';
import { forgetRunSession, opencodeMessagesTracked, opencodeMessageTracked } from '../foundation/run-map.ts';
import { keepSameByKey } from '../rules/keep-same.ts';
import { partsOf } from '../rules/parts.ts';
import { type EntryMotionState, markReconciledFromOptimistic } from './entry-motion.ts';
import {
  type Asked,
  type Fetched,
  findMessage,
  type Merged,
  mergeBufferedDeltas,
  mergeList,
  mergeMessage,
  reconcileOptimisticUser,
} from './merge.ts';
import { collectChildSessionIds } from './subagents.ts';
import { fetchTranscriptWithRetry, TRANSCRIPT_TAIL_LIMIT } from './transcript-fetch.ts';

const INITIAL_FETCH_TIMEOUT_MS = 15_000;
const INITIAL_FETCH_RETRY_DELAY_MS = 2000;

/** Changes that follow each other this closely cause one fetch, after the last. */
const QUIET_MS = 300;
/** A message's fetch that has waited this long is put off no further. */
const SPLICE_MAX_WAIT_MS = 250;

export const LOAD_FAILED = "Couldn't load the transcript. Check your connection and try again.";

interface TranscriptFields {
  /** Null until the first load. */
  messages: Message[] | null;
  /** Everything is loaded, not only the newest messages. */
  loadedAll: boolean;
  transcriptLoadError: string | null;
  /** The list is being fetched. */
  refreshing: boolean;
  catchUpStatus: 'idle' | 'catching' | 'failed';
  /** The rest tells of subagents, by their session ids. */
  expandedTasks: ReadonlySet<string>;
  childMessages: ReadonlyMap<string, Message[]>;
  childLoadedAll: ReadonlySet<string>;
  loadingChildEarlier: ReadonlySet<string>;
  /** Those whose last fetch failed. */
  failedChildren: ReadonlySet<string>;
}

type Timer = ReturnType<typeof setTimeout>;

function withMember(set: ReadonlySet<string>, id: string, isMember = true): ReadonlySet<string> {
  const next = new Set(set);
  if (isMember) next.add(id);
  else next.delete(id);
  return next;
}

interface StreamedPiece {
  messageID: string;
  partID: string;
  field: string;
  text: string;
}

export class TranscriptState {
  readonly store = createStore<TranscriptFields>(() => ({
    messages: null,
    loadedAll: false,
    transcriptLoadError: null,
    refreshing: false,
    catchUpStatus: 'idle',
    expandedTasks: new Set(),
    childMessages: new Map(),
    childLoadedAll: new Set(),
    loadingChildEarlier: new Set(),
    failedChildren: new Set(),
  }));
  /** Which rows have come in, for the view that draws them. */
  readonly motionStateRef: { current: EntryMotionState | null } = { current: null };
  /** Subagents found in the transcript or announced by the stream. */
  readonly childSessionIds = new Set<string>();
  /** Something changed while the panel was hidden. */
  refetchOwedWhileInactive = false;
  /** The reader is not at the tail: what they read mustn't go because newer messages have come. */
  readsEarlier = false;
  /** Prompts that the box may not have yet. */
  sendsUnderWay = 0;

  private active = false;
  /** Sessions, this one or subagents', that are fetched whole. */
  private readonly whole = new Set<string>();
  private refetchTimer: Timer | undefined;
  private readonly splices = new Map<string, { timer: Timer; since: number }>();
  private readonly childTimers = new Map<string, Timer>();
  private readonly owedChildren = new Set<string>();
  private refreshes = 0;
  private catchUps = 0;

  /** Numbers the fetches, because replies come in any order. */
  private fetches = 0;
  private landedList = 0;
  private readonly landedMessages = new Map<string, number>();
  private readonly landedChildren = new Map<string, number>();
  /** Text of parts that haven't been fetched yet. */
  private readonly early = new Map<string, string>();
  /** By part id: what streamed in while the panel was hidden. No fetch brings it until its text has ended. */
  private readonly unseen = new Map<string, StreamedPiece>();
  /** Something changed before there was a list to put it in. */
  private missedChange = false;

  constructor(readonly sessionId: string) {}

  get isActive(): boolean {
    return this.active;
  }

  get messages(): Message[] | null {
    return this.store.getState().messages;
  }

  /** A hidden panel asks the box for nothing and notes what it owes. */
  setActive(active: boolean): void {
    if (this.active === active) return;
    this.active = active;
    if (active) {
      for (const id of this.owedChildren) this.scheduleChildRefetch(id);
      this.owedChildren.clear();
      for (const piece of this.unseen.values()) this.applyStreamFlush(piece);
      this.unseen.clear();
      return;
    }
    this.resetCatchUp();
    this.refetchOwedWhileInactive ||= this.refetchTimer !== undefined || this.splices.size > 0;
    this.cancelRefetch();
    for (const { timer } of this.splices.values()) clearTimeout(timer);
    this.splices.clear();
    for (const [id, timer] of this.childTimers) {
      clearTimeout(timer);
      this.owedChildren.add(id);
    }
    this.childTimers.clear();
    this.early.clear();
  }

  close(): void {
    this.setActive(false);
    for (const id of [this.sessionId, ...this.childSessionIds]) forgetRunSession(id);
  }

  setMessages(next: Message[] | ((held: Message[]) => Message[])): void {
    this.store.setState({ messages: typeof next === 'function' ? next(this.messages ?? []) : next });
  }

  /** The first load, and the user's retry of it. */
  async load(): Promise<void> {
    this.store.setState({ transcriptLoadError: null });
    const limits = { timeoutMs: INITIAL_FETCH_TIMEOUT_MS, retryDelayMs: INITIAL_FETCH_RETRY_DELAY_MS };
    const fetchOnce = async () => {
      // On a slow line a long transcript never comes in time. Late, it still ends the error.
      this.landList(await this.fetchList());
      return true;
    };
    if (await this.refreshWith(() => fetchTranscriptWithRetry(fetchOnce, limits))) return;
    if (!this.messages) this.store.setState({ transcriptLoadError: LOAD_FAILED });
    else if (this.landedList === 0) {
      // What shows is from before anybody heard the frames.
      this.refetchOwedWhileInactive = true;
      this.store.setState({ catchUpStatus: 'failed' });
    }
  }

  /** Shows messages that were asked for before any fetch of its own, while the first of these is under way. */
  showFirstSight(messages: Message[]): void {
    if (this.messages || this.store.getState().transcriptLoadError) return;
    this.landList({ number: 0, before: null, value: messages, isWhole: false });
  }

  /** Loads what lies before the newest messages. Returns false when that failed. */
  async loadEarlier(): Promise<boolean> {
    this.whole.add(this.sessionId);
    const fetched = await this.fetchList().catch(() => null);
    if (fetched) this.landList(fetched);
    const { loadedAll } = this.store.getState();
    if (!loadedAll) this.whole.delete(this.sessionId);
    return loadedAll;
  }

  scheduleRefetch = (): void => {
    this.cancelRefetch();
    if (this.active) this.refetchTimer = setTimeout(() => void this.refetch(), QUIET_MS);
    else this.refetchOwedWhileInactive = true;
  };

  /** Fetches one message anew, or the list when it isn't said which. */
  spliceMessage(messageId?: string): void {
    if (!messageId || !this.active) {
      this.scheduleRefetch();
      return;
    }
    const pending = this.splices.get(messageId);
    const now = performance.now();
    if (pending && now - pending.since >= SPLICE_MAX_WAIT_MS) return;
    clearTimeout(pending?.timer);
    const timer = setTimeout(() => void this.fetchMessage(messageId), QUIET_MS);
    this.splices.set(messageId, { timer, since: pending?.since ?? now });
  }

  /** Returns how many pieces found no place: 0 or 1. */
  applyStreamFlush(delta: StreamedPiece): number {
    const { partID, ...piece } = delta;
    const held = this.messages;
    this.missedChange ||= held === null;
    const { messages, unmatched } = mergeBufferedDeltas(held, new Map([[partID, piece]]));
    if (messages !== held) this.store.setState({ messages });
    for (const id of unmatched) this.early.set(id, (this.early.get(id) ?? '') + delta.text);
    return unmatched.length;
  }

  /** Draws nothing: the piece is placed when the panel is shown again. */
  keepUnseen(piece: StreamedPiece): void {
    this.unseen.set(piece.partID, {
      ...piece,
      text: (this.unseen.get(piece.partID)?.text ?? '') + piece.text,
    });
  }

  /** Reads what was missed while the panel was hidden. "stale": hidden again, or begun anew. */
  async catchUp(): Promise<'done' | 'failed' | 'stale'> {
    this.cancelRefetch();
    this.refetchOwedWhileInactive = false;
    this.catchUps += 1;
    const own = this.catchUps;
    this.store.setState({ catchUpStatus: 'catching' });
    const fetched = await this.refreshWith(() => this.fetchList());
    if (own !== this.catchUps) return 'stale';
    if (fetched) this.landList(fetched);
    else this.refetchOwedWhileInactive = true;
    this.store.setState({ catchUpStatus: fetched ? 'idle' : 'failed' });
    return fetched ? 'done' : 'failed';
  }

  toggleTaskExpand(childId: string): void {
    const { expandedTasks } = this.store.getState();
    const isOpen = !expandedTasks.has(childId);
    this.store.setState({ expandedTasks: withMember(expandedTasks, childId, isOpen) });
    if (isOpen) void this.fetchChildTranscript(childId);
  }

  scheduleChildRefetch(childId: string): void {
    if (!this.active) {
      this.owedChildren.add(childId);
      return;
    }
    clearTimeout(this.childTimers.get(childId));
    const refetch = () => {
      this.childTimers.delete(childId);
      void this.fetchChildTranscript(childId);
    };
    this.childTimers.set(childId, setTimeout(refetch, QUIET_MS));
  }

  async loadEarlierChildTranscript(childId: string): Promise<void> {
    const setLoading = (isLoading: boolean) =>
      this.store.setState(({ loadingChildEarlier }) => ({
        loadingChildEarlier: withMember(loadingChildEarlier, childId, isLoading),
      }));
    setLoading(true);
    this.whole.add(childId);
    await this.fetchChildTranscript(childId);
    if (!this.store.getState().childLoadedAll.has(childId)) this.whole.delete(childId);
    setLoading(false);
  }

  /** The last list stays when the box doesn't answer. */
  private async fetchChildTranscript(childId: string): Promise<void> {
    const { number } = this.beginFetch();
    const isWhole = this.whole.has(childId);
    const fetched = await opencodeMessagesTracked(childId, this.queryFor(childId)).catch(() => null);
    if (number < (this.landedChildren.get(childId) ?? 0)) return;
    this.store.setState(({ failedChildren }) => ({
      failedChildren: withMember(failedChildren, childId, !fetched),
    }));
    if (!fetched) return;
    this.landedChildren.set(childId, number);
    this.store.setState(({ childMessages, childLoadedAll }) => {
      const messages = keepSameByKey(childMessages.get(childId) ?? [], fetched, ({ info }) => info.id);
      return {
        childMessages: new Map(childMessages).set(childId, messages),
        childLoadedAll: isWhole ? withMember(childLoadedAll, childId) : childLoadedAll,
      };
    });
  }

  private queryFor(sessionId: string): MessageQuery {
    return this.whole.has(sessionId) ? { view: true } : { limit: TRANSCRIPT_TAIL_LIMIT, view: true };
  }

  private beginFetch(): Asked {
    this.fetches += 1;
    const held = this.messages;
    const before = held && this.sendsUnderWay > 0 ? held.filter(({ info }) => !info.optimistic) : held;
    return { number: this.fetches, before };
  }

  private async fetchList(): Promise<Fetched<Message[]> & { isWhole: boolean }> {
    const asked = this.beginFetch();
    const isWhole = this.whole.has(this.sessionId);
    const query = this.queryFor(this.sessionId);
    const value = await opencodeMessagesTracked(this.sessionId, query, this.scheduleRefetch);
    return { ...asked, value, isWhole };
  }

  private async refreshWith<T>(fetch: () => Promise<T>): Promise<T | null> {
    this.refreshes += 1;
    this.store.setState({ refreshing: true });
    try {
      return await fetch();
    } catch {
      return null;
    } finally {
      this.refreshes -= 1;
      this.store.setState({ refreshing: this.refreshes > 0 });
    }
  }

  private async refetch(): Promise<void> {
    this.refetchTimer = undefined;
    const fetched = await this.refreshWith(() => this.fetchList());
    if (fetched) this.landList(fetched);
  }

  private async fetchMessage(id: string): Promise<void> {
    this.splices.delete(id);
    const asked = this.beginFetch();
    const value = await opencodeMessageTracked(
      this.sessionId,
      id,
      { view: true },
      this.scheduleRefetch,
    ).catch(() => null);
    if (value) this.landMessage({ ...asked, value });
    else this.scheduleRefetch();
  }

  private landList({ isWhole, ...fetched }: Fetched<Message[]> & { isWhole: boolean }): void {
    const { number, value } = fetched;
    this.noteChildren(value);
    if (number < this.landedList) return;
    const { landedMessages: landed, early, readsEarlier: keepsEarlier } = this;
    this.take(mergeList(this.messages, fetched, { landed, early, keepsEarlier }), value);
    this.landedList = number;
    for (const [id, own] of this.landedMessages) if (own < number) this.landedMessages.delete(id);
    this.store.setState({ loadedAll: isWhole, transcriptLoadError: null });
    if (this.store.getState().catchUpStatus === 'failed') this.store.setState({ catchUpStatus: 'idle' });
    if (this.missedChange) this.scheduleRefetch();
    this.missedChange = false;
  }

  private landMessage(fetched: Fetched<Message>): void {
    const { number, value } = fetched;
    const { id } = value.info;
    const held = this.messages;
    this.noteChildren([value]);
    this.missedChange ||= held === null;
    if (!held || number < Math.max(this.landedList, this.landedMessages.get(id) ?? 0)) return;
    this.landedMessages.set(id, number);
    const rest = findMessage(held, id) ? held : reconcileOptimisticUser(held, value);
    const motion = this.motionStateRef.current;
    if (rest !== held && motion) markReconciledFromOptimistic(motion, id);
    this.take(mergeMessage(rest, fetched, this.early), [value]);
  }

  private take({ messages, torn }: Merged, fetched: Message[]): void {
    if (messages !== this.messages) this.store.setState({ messages });
    if (this.early.size > 0) for (const { id } of fetched.flatMap(partsOf)) this.early.delete(id);
    if (this.unseen.size > 0) {
      for (const part of fetched.flatMap(partsOf))
        if ('text' in part && part.text) this.unseen.delete(part.id);
    }
    for (const id of torn) this.spliceMessage(id);
  }

  private noteChildren(messages: Message[]): void {
    for (const id of collectChildSessionIds(messages)) this.childSessionIds.add(id);
  }

  private cancelRefetch(): void {
    clearTimeout(this.refetchTimer);
    this.refetchTimer = undefined;
  }

  /** A catch-up that is cut off has to be made up for. */
  private resetCatchUp(): void {
    this.catchUps += 1;
    if (this.store.getState().catchUpStatus === 'idle') return;
    this.refetchOwedWhileInactive = true;
    this.store.setState({ catchUpStatus: 'idle' });
  }
}

/** Holds the transcript of one session for as long as its panel is mounted. */
export function useTranscriptState({ sessionId, isActive }: { sessionId: string; isActive: boolean }) {
  const transcript = useMemo(() => new TranscriptState(sessionId), [sessionId]);
  useEffect(() => transcript.setActive(isActive), [transcript, isActive]);
  useEffect(() => () => transcript.close(), [transcript]);
  return transcript;
}
