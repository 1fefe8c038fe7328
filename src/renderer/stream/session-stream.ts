/**
 * One session as it lives: hears the box's frames, hands to the transcript what belongs there, and holds the rest.
 */
import { useEffect, useMemo } from 'react';
import { createStore } from 'zustand/vanilla';
import type { StreamEnvelope } from '../../shared/events.ts';
import type { RunningSet } from '../../shared/workspace.ts';
import { openAccountsSettings } from '../foundation/accounts.ts';
import { boxApi } from '../foundation/api.ts';
import { ingestRunFrame, type ToolRunsFrame } from '../foundation/run-map.ts';
import { useStore } from '../foundation/store/store.ts';
import { failureText } from '../rules/failures.ts';
import { keepSame } from '../rules/keep-same.ts';
import { authProviderSeatId } from '../rules/seat-providers.ts';
import { shortReason } from '../rules/text.ts';
import { isNonEmptyText, isObj, recordOf, textIn } from '../rules/values.ts';
import { bumpAllFileGenerations, bumpFileGeneration, FILE_CHANGING_TOOLS } from './file-generation.ts';
import { type FirstSight, takeFirstSight } from './first-sight.ts';
import { createInboxTracker, type InboxTracker } from './inbox.ts';
import { markFirstToken, markRendered } from './latency.ts';
import {
  changeBy,
  compactionAfter,
  hydrateQuestion,
  isRequest,
  type LiveFields,
  noLiveFields,
} from './live-fields.ts';
import type { TranscriptState } from './transcript.ts';

/** A turn that ends and at once goes on doesn't flicker to idle in between. */
const TURN_SETTLE_MS = 400;

/** How long it shows that a compaction is over, and that the box saved context by itself. */
const COMPACTED_SHOWN_MS = 3000;
const NOTICE_SHOWN_MS = 10_000;

type Frame = Record<string, unknown>;
type TimerName = 'settle' | 'compacted' | 'notice';

const isLive = (sessionId: string): boolean => useStore.getState().liveRunning[sessionId] === true;

const permissionsIn = (reply: FirstSight['permissions'] | undefined) =>
  Array.isArray(reply) ? reply.filter(isRequest) : null;
export const questionsIn = (reply: FirstSight['questions'] | undefined) =>
  Array.isArray(reply) ? reply.filter(isRequest).map(hydrateQuestion) : null;

export class SessionStream {
  readonly store = createStore<LiveFields>(noLiveFields);

  readonly sessionId: string;
  private inbox: InboxTracker | undefined;
  private readonly timers = new Map<TimerName, ReturnType<typeof setTimeout>>();
  /** The error line says no more than that the user stopped the agent. */
  private showsAborted = false;
  /** The end of this turn has had its refetch. */
  private endRefetched = false;
  /** The folder whose branch shows. */
  private folder = '';
  /** The number of the last connection whose first "runningSet" frame has come. */
  private heardConnection = -1;
  /** Numbers the reads of fields, because replies come in any order. */
  private reads = 0;
  private readonly landedReads = new Map<keyof LiveFields, { number: number; value: unknown }>();

  constructor(
    private readonly transcript: TranscriptState,
    /** Told when the box switches plan mode. */
    private readonly onPlanMode: (on: boolean) => void = () => {},
  ) {
    this.sessionId = transcript.sessionId;
  }

  get fields(): LiveFields {
    return this.store.getState();
  }

  /** Loads the transcript and follows the session until the returned function is called. */
  start(hasInbox = true): () => void {
    const { epoch, connGen } = useStore.getState().runEpoch;
    this.heardConnection = epoch === null ? connGen - 1 : connGen;
    if (isLive(this.sessionId)) this.turnRuns();

    this.store.setState({ inboxItems: [] });
    const inbox = hasInbox
      ? createInboxTracker(inboxItems => this.store.setState({ inboxItems }))
      : undefined;
    this.inbox = inbox;
    void this.refreshInbox();
    void this.transcript.load();
    const api = boxApi();
    const stops = [api.onStreamEvent(this.receive), api.onRunningSet(this.receiveRunningSet)];
    this.refreshContext();

    return () => {
      for (const stop of stops) stop();
      inbox?.dispose();
      this.inbox = undefined;
      for (const timer of this.timers.values()) clearTimeout(timer);
    };
  }

  /**
   * Shows the session as working from the moment the user sends. Call the returned function once: with true when the
   * box has taken the prompt, with false when nothing was sent.
   */
  beginSend(): (taken: boolean) => void {
    this.transcript.sendsUnderWay += 1;
    this.turnRuns();
    return taken => {
      this.transcript.sendsUnderWay -= 1;
      if (!taken) this.store.setState({ running: isLive(this.sessionId) });
    };
  }

  setSendError = (sendError: string | null): void => {
    this.showsAborted = false;
    this.store.setState({ sendError, authReconnect: null });
  };

  openAuthReconnect(): void {
    const { authReconnect } = this.fields;
    if (authReconnect) openAccountsSettings(authProviderSeatId(authReconnect.providerID) ?? undefined);
  }

  async refreshInbox(): Promise<void> {
    const { inbox } = this;
    if (!inbox) return;
    const stamp = inbox.beginRequest();
    try {
      inbox.offerResponse(stamp, await boxApi().opencodeInbox(this.sessionId));
    } catch (error) {
      console.warn("[inbox] couldn't read the pending messages:", error);
    }
  }

  private refreshContext(): void {
    void this.read('contextPayload', () => boxApi().opencodeContext(this.sessionId));
    void this.read('cachePayload', () => boxApi().opencodeCache(this.sessionId));
  }

  refreshPermissions(): Promise<void> {
    return this.read('permissions', async () =>
      permissionsIn(await boxApi().opencodePermissions(this.sessionId)),
    );
  }

  refreshQuestions(): Promise<void> {
    return this.read('questions', async () => questionsIn(await boxApi().opencodeQuestions(this.sessionId)));
  }

  /** Shows what the start has asked for, if it was this session's. Reads that begin after this call count as newer. */
  async showFirstSight(): Promise<boolean> {
    const coming = takeFirstSight(this.sessionId);
    if (!coming) return false;
    const [sight] = await Promise.all([
      coming,
      this.read('permissions', async () => permissionsIn((await coming)?.permissions)),
      this.read('questions', async () => questionsIn((await coming)?.questions)),
    ]);
    if (sight) this.transcript.showFirstSight(sight.messages);
    return sight !== null;
  }

  /** An answer for a folder that the session has left meanwhile doesn't count. */
  async refreshBranch(folder: string): Promise<void> {
    if (folder !== this.folder) this.store.setState({ branch: null });
    this.folder = folder;
    const branch = await boxApi()
      .opencodeVcsBranch(folder)
      .catch(() => undefined);
    if (isNonEmptyText(branch) && folder === this.folder) this.store.setState({ branch });
  }

  /** What the agent asks in this session itself. */
  get ownQuestions(): LiveFields['questions'] {
    return this.fields.questions.filter(({ sessionID }) => sessionID === this.sessionId);
  }

  /** Dismisses these, on the box too, unless they have been answered meanwhile. */
  async rejectQuestions(
    asked: LiveFields['questions'],
  ): Promise<{ ok: true } | { ok: false; error: string }> {
    const own = this.ownQuestions.filter(({ id }) => asked.some(each => each.id === id));
    if (own.length === 0) return { ok: true };
    const results = await Promise.allSettled(
      own.map(
        ({ requestId, sessionID }) => requestId && boxApi().opencodeQuestionReject(requestId, sessionID),
      ),
    );
    const dismissed = new Set(own.filter((_, i) => results[i]?.status === 'fulfilled').map(({ id }) => id));
    this.store.setState(({ questions }) => ({ questions: questions.filter(({ id }) => !dismissed.has(id)) }));
    const failure = results.find(({ status }) => status === 'rejected') as PromiseRejectedResult | undefined;
    if (failure)
      return { ok: false, error: failureText(failure.reason, "Couldn't dismiss the pending question") };
    if (this.ownQuestions.length === 0) useStore.getState().setChatAttention(this.sessionId, null);
    return { ok: true };
  }

  /** What a frame or the user changed while the reply was on its way is newer than it, and so is a later read. */
  private async read<K extends keyof LiveFields>(
    field: K,
    ask: () => Promise<LiveFields[K] | null>,
  ): Promise<void> {
    this.reads += 1;
    const number = this.reads;
    let isOutdated = false;
    const stop = this.store.subscribe(({ [field]: now }, { [field]: before }) => {
      isOutdated ||= now !== before && now !== this.landedReads.get(field)?.value;
    });
    const answer = await ask().catch(() => null);
    stop();
    if (answer === null || isOutdated || number < (this.landedReads.get(field)?.number ?? 0)) return;
    const value = keepSame(this.fields[field], answer);
    this.landedReads.set(field, { number, value });
    this.store.setState({ [field]: value });
  }

  private after(name: TimerName, ms: number, run: () => void): void {
    clearTimeout(this.timers.get(name));
    this.timers.set(name, setTimeout(run, ms));
  }

  private turnRuns(): void {
    clearTimeout(this.timers.get('settle'));
    this.endRefetched = false;
    this.store.setState({ running: true });
  }

  private turnStops(): void {
    clearTimeout(this.timers.get('settle'));
    this.store.setState({ running: false });
  }

  private settle(): void {
    if (this.endRefetched) this.turnStops();
    else this.turnEnds();
  }

  private turnEnds(): void {
    this.turnStops();
    this.endRefetched = true;
    this.transcript.scheduleRefetch();
  }

  private noteRunning(running: boolean): void {
    if (running && this.showsAborted) this.setSendError(null);
    if (running) this.turnRuns();
    else this.turnEnds();
  }

  /** A turn may have begun or ended while the line was down: the first set of each connection tells. */
  private receiveRunningSet = ({ sessions }: RunningSet): void => {
    const { connGen } = useStore.getState().runEpoch;
    if (this.heardConnection === connGen) return;
    this.heardConnection = connGen;
    // The box may not know yet what the user has just sent.
    if (this.transcript.sendsUnderWay > 0) return;
    const running = sessions.some(({ sessionId }) => sessionId === this.sessionId);
    if (running || this.fields.running) this.noteRunning(running);
  };

  private receive = ({ sub, sessionId, payload }: StreamEnvelope): void => {
    if (sub === 'resync') this.readAgain();
    else if (sessionId === this.sessionId) this.hear(sub, payload);
    else if (this.transcript.childSessionIds.has(sessionId)) this.hearSubagent(sub, sessionId, payload);
  };

  /** After the line was down. */
  private readAgain(): void {
    bumpAllFileGenerations();
    this.inbox?.markResync();
    void this.refreshInbox();
    this.transcript.scheduleRefetch();
    for (const id of this.transcript.store.getState().expandedTasks) this.transcript.scheduleChildRefetch(id);
    void this.refreshPermissions();
    void this.refreshQuestions();
    this.refreshContext();
    // The end of these may have been missed. Of subagents, the transcript tells.
    this.store.setState({ retryInfo: null, compactionState: null, liveChildStatus: new Map() });
    // So it does of todos, which may have moved on.
    if (this.fields.liveTodos?.length) this.store.setState({ liveTodos: null });
  }

  private hear(sub: string, payload: unknown): void {
    const { transcript, sessionId } = this;
    const frame = recordOf(payload);
    switch (sub) {
      case 'flush':
        this.flush(frame);
        break;
      case 'messageChanged':
        markFirstToken('raw', sessionId);
        transcript.spliceMessage(textIn(frame.messageID));
        markRendered('raw', sessionId);
        break;
      case 'toolRuns':
        if (ingestRunFrame(sessionId, frame as unknown as ToolRunsFrame)) transcript.scheduleRefetch();
        break;
      case 'toolBoundary':
        if (FILE_CHANGING_TOOLS.has(frame.tool)) bumpFileGeneration(sessionId);
        break;
      case 'childSession':
      case 'subagent.child':
        if (isNonEmptyText(frame.childSessionId)) transcript.childSessionIds.add(frame.childSessionId);
        break;

      case 'running':
        this.noteRunning(frame.running === true);
        break;
      case 'turnComplete':
        if (frame.running === true) this.turnRuns();
        else this.after('settle', TURN_SETTLE_MS, () => this.settle());
        break;
      case 'aborted':
        this.setSendError('Aborted');
        this.showsAborted = true;
        this.turnStops();
        break;
      case 'sessionError':
        this.showError(frame);
        this.turnEnds();
        break;

      case 'compaction':
        this.compact(frame);
        break;
      case 'transcriptStale':
        this.store.setState({ compactionState: null });
        transcript.scheduleRefetch();
        break;
      case 'optimizer.compacted':
        if (!isNonEmptyText(frame.text)) break;
        this.store.setState({ compactionNotice: { text: frame.text } });
        this.after('notice', NOTICE_SHOWN_MS, () => this.store.setState({ compactionNotice: null }));
        break;

      case 'planMode':
        this.onPlanMode(frame.on === true);
        break;
      case 'inbox':
        this.inbox?.offerFrame(payload);
        break;
      default: {
        const change = changeBy(sub, payload, this.fields);
        if (change) this.store.setState(change);
      }
    }
  }

  private flush({ messageID, partID, field, text }: Frame): void {
    if (!isNonEmptyText(messageID) || !isNonEmptyText(partID)) return;
    const { transcript, sessionId } = this;
    markFirstToken('interpreted', sessionId);
    const piece = { messageID, partID, field: textIn(field) || 'text', text: textIn(text) };
    const isPlaced = transcript.isActive && transcript.applyStreamFlush(piece) === 0;
    if (transcript.isActive) markRendered('interpreted', sessionId);
    else transcript.keepUnseen(piece);
    if (!isPlaced) transcript.scheduleRefetch();
  }

  private showError(frame: Frame): void {
    const { text, reconnect } = recordOf(frame.display);
    this.setSendError(shortReason(textIn(text) || textIn(frame.message)) || null);
    if (!isObj(reconnect)) return;
    const { providerID, label } = reconnect;
    this.store.setState({ authReconnect: { providerID: textIn(providerID), label: textIn(label) } });
  }

  private compact(frame: Frame): void {
    const compactionState = compactionAfter(this.fields.compactionState, frame);
    this.store.setState({ compactionState });
    clearTimeout(this.timers.get('compacted'));
    if (compactionState?.phase !== 'done') return;
    this.after('compacted', COMPACTED_SHOWN_MS, () => this.store.setState({ compactionState: null }));
  }

  private hearSubagent(sub: string, childId: string, payload: unknown): void {
    const { transcript, sessionId } = this;
    const frame = recordOf(payload);
    switch (sub) {
      case 'flush':
      case 'messageChanged':
        if (transcript.store.getState().expandedTasks.has(childId)) transcript.scheduleChildRefetch(childId);
        break;
      case 'toolRuns':
        ingestRunFrame(childId, frame as unknown as ToolRunsFrame);
        break;
      case 'toolBoundary':
        if (!FILE_CHANGING_TOOLS.has(frame.tool)) break;
        bumpFileGeneration(childId);
        bumpFileGeneration(sessionId);
        break;
      case 'running': {
        const status = frame.running === true ? 'running' : 'idle';
        const { liveChildStatus } = this.fields;
        if (liveChildStatus.get(childId) !== status) {
          this.store.setState({ liveChildStatus: new Map(liveChildStatus).set(childId, status) });
        }
        // The task's result stands in this session's transcript.
        if (status === 'idle') transcript.scheduleRefetch();
      }
    }
  }
}

interface SseBusOptions {
  transcript: TranscriptState;
  setPlanOn: (on: boolean) => void;
  /** The overseeing agent's conversation has none. */
  inbox?: boolean;
}

/** Follows a session for as long as its panel is mounted. */
export function useSseBus({ transcript, setPlanOn, inbox = true }: SseBusOptions): SessionStream {
  const stream = useMemo(() => new SessionStream(transcript, setPlanOn), [transcript, setPlanOn]);
  useEffect(() => stream.start(inbox), [stream, inbox]);
  return stream;
}
