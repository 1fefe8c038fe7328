/** The messages that wait for a busy agent: those that the box lists, and those that are on their way to it. */
import { createStore } from 'zustand/vanilla';
import type { Delivery, InboxItem } from '../../../shared/chat.ts';
import { boxApi } from '../../foundation/api.ts';
import { boxCapability } from '../../foundation/capabilities.ts';
import { useStore } from '../../foundation/store/store.ts';
import { failureText } from '../../rules/failures.ts';
import { beginAction } from '../../stream/action-errors.ts';
import type { ChatParts } from '../chat-parts.ts';
import type { PendingMessage } from './pending-rules.ts';
import { traceOfPrompt } from './prompt.ts';
import type { SentWriting } from './sent-writing.ts';
import { searchBox } from './unanswered.ts';

/** Once sent, a message shows this long, in case the box is slow to list it. */
const LINGER_MS = 1500;
const IDLE_SEND_MS = 3000;
const HIDDEN_MS = 5000;

/** The page's row for a command: the box lists that under an id of its own. */
export const LOCAL_PREFIX = 'local-';

interface LocalRow extends PendingMessage {
  /** The box has taken it. */
  settled?: true;
}

interface PendingFields {
  localRows: readonly LocalRow[];
  /** What an idle agent takes up at once isn't waiting, though the box lists it for a moment. */
  hiddenIds: ReadonlySet<string>;
  /** Messages that the user has done something with, until the box has answered. */
  busyIds: ReadonlySet<string>;
}

/** What the card shows: the box's list, and after it what isn't in there yet. */
export function pendingItems(
  inbox: readonly InboxItem[],
  { localRows, hiddenIds }: Pick<PendingFields, 'localRows' | 'hiddenIds'>,
): PendingMessage[] {
  const listed = new Set(inbox.map(({ id }) => id));
  return [...inbox.filter(({ id }) => !hiddenIds.has(id)), ...localRows.filter(({ id }) => !listed.has(id))];
}

const without = (ids: ReadonlySet<string>, gone: readonly string[]): ReadonlySet<string> =>
  new Set([...ids].filter(id => !gone.includes(id)));

interface InboxReply {
  outcome: string;
  error?: string;
  notice?: string;
}

interface Wanted {
  outcome: string;
  failure: string;
  /** Whether the box's list shows that it has happened, answer or not. */
  isDone: (listed: InboxItem | undefined) => boolean;
}

export class PendingMessages {
  readonly store = createStore<PendingFields>(() => ({
    localRows: [],
    hiddenIds: new Set(),
    busyIds: new Set(),
  }));

  private readonly timers = new Set<ReturnType<typeof setTimeout>>();
  private idleSend = { messageId: null as string | null, known: new Set<string>(), until: 0 };

  constructor(
    private readonly parts: ChatParts,
    private readonly writing: SentWriting,
  ) {}

  start(): () => void {
    const stop = this.parts.stream.store.subscribe(({ inboxItems }, before) => {
      if (inboxItems !== before.inboxItems) this.follow(inboxItems);
    });
    return () => {
      stop();
      for (const timer of this.timers) clearTimeout(timer);
    };
  }

  add(row: PendingMessage): void {
    this.idleSend.known.add(row.id);
    this.store.setState(({ localRows }) => ({ localRows: [...localRows, { ...row, sending: true }] }));
  }

  drop(id: string): void {
    this.store.setState(({ localRows }) => ({ localRows: localRows.filter(row => row.id !== id) }));
  }

  /** The box has taken the message, and will list it or has passed it on already. */
  settle(id: string): void {
    this.store.setState(({ localRows }) => ({
      localRows: localRows.map(row => (row.id === id ? { ...row, settled: true } : row)),
    }));
    this.after(LINGER_MS, () => this.drop(id));
  }

  /**
   * An idle agent is being sent a prompt, or a command, which the box lists under an id of its own. Call the returned
   * function when that is over.
   */
  beginIdleSend(messageId: string | null): () => void {
    const known = new Set(this.parts.stream.fields.inboxItems.map(({ id }) => id));
    const idleSend = { messageId, known, until: Number.POSITIVE_INFINITY };
    this.idleSend = idleSend;
    return () => {
      idleSend.until = Date.now() + IDLE_SEND_MS;
    };
  }

  /** What the last turn has told is over, as with any other send. */
  sendNow = (item: PendingMessage): void => {
    this.parts.stream.setSendError(null);
    void this.setDelivery(item.id, 'steer');
  };

  wait = (item: PendingMessage): void => void this.setDelivery(item.id, 'queue');

  cancel = (item: PendingMessage): void => void this.withdraw(item, false);

  /** Takes the newest message back into the composer. False when there is none, nor one on its way back. */
  editLast = (): boolean => {
    const { busyIds, localRows } = this.store.getState();
    // The newest is still on its way.
    if (localRows.length > 0) return true;
    const newest = this.parts.stream.fields.inboxItems.findLast(({ id }) => !busyIds.has(id));
    if (!newest || !boxCapability('chat-cards-1')) return busyIds.size > 0;
    void this.withdraw(newest, true);
    return true;
  };

  private async withdraw(item: InboxItem, restore: boolean): Promise<void> {
    const { composer, transcript } = this.parts;
    const field = composer.inputRef.current;
    // Already now: until the words are there, a blank would press the button again.
    if (restore && document.activeElement !== field) composer.focusInput();
    const ask = async () => {
      const reply = await boxApi().opencodeInboxCancel({
        sessionId: transcript.sessionId,
        id: item.id,
        restore,
      });
      if (reply.outcome === 'cancelled') this.writing.takeBack(item, reply.restoreText);
      // Whoever writes in the middle of their text stays there.
      if (reply.restoreText && field?.selectionEnd === field?.value.length) composer.focusInput();
      return reply;
    };
    const isAnswered = await this.act(item.id, ask, {
      outcome: 'cancelled',
      failure: "Couldn't cancel the pending message",
      isDone: listed => !listed,
    });
    if (isAnswered || !restore) return;
    // It was cancelled after all, unless it still waits or the agent has taken it.
    searchBox(transcript.sessionId, traceOfPrompt(item.id), null, verdict => {
      if (verdict !== 'arrived') this.writing.takeBack(item, item.text);
    });
  }

  private async setDelivery(id: string, delivery: Delivery): Promise<void> {
    const { sessionId } = this.parts.transcript;
    await this.act(id, () => boxApi().opencodeInboxSetDelivery({ sessionId, id, delivery }), {
      outcome: 'changed',
      failure: "Couldn't change the pending message",
      isDone: listed => !listed || listed.delivery === delivery,
    });
  }

  /** One action at a time for each message. Returns whether the box has answered. */
  private async act(id: string, ask: () => Promise<InboxReply>, wanted: Wanted): Promise<boolean> {
    const { stream } = this.parts;
    if (!boxCapability('chat-cards-1') || this.store.getState().busyIds.has(id)) return true;
    this.store.setState(({ busyIds }) => ({ busyIds: new Set(busyIds).add(id) }));
    const tell = beginAction(stream);
    try {
      const { outcome, error, notice } = await ask();
      if (error) tell(error);
      if (notice) useStore.getState().setSystemNotice(notice);
      if (outcome !== wanted.outcome) void stream.refreshInbox();
      return true;
    } catch (error) {
      this.writing.complain(failureText(error, wanted.failure), () =>
        wanted.isDone(stream.fields.inboxItems.find(item => item.id === id)),
      );
      return false;
    } finally {
      this.store.setState(({ busyIds }) => ({ busyIds: without(busyIds, [id]) }));
    }
  }

  private follow(inbox: readonly InboxItem[]): void {
    const { localRows } = this.store.getState();
    const listed = new Set(inbox.map(({ id }) => id));
    // A command's row can't be found in the list: it goes with the first one that may hold the command.
    const left = localRows.filter(
      ({ id, settled }) => !listed.has(id) && !(settled && id.startsWith(LOCAL_PREFIX)),
    );
    if (left.length < localRows.length) this.store.setState({ localRows: left });

    const { messageId, known, until } = this.idleSend;
    if (Date.now() > until) return;
    const isIdleSend = (id: string) => !known.has(id) && (messageId === null || id === messageId);
    const fresh = inbox.map(({ id }) => id).filter(isIdleSend);
    if (fresh.length === 0) return;
    for (const id of fresh) known.add(id);
    this.store.setState(({ hiddenIds }) => ({ hiddenIds: new Set([...hiddenIds, ...fresh]) }));
    this.after(HIDDEN_MS, () =>
      this.store.setState(({ hiddenIds }) => ({ hiddenIds: without(hiddenIds, fresh) })),
    );
  }

  private after(ms: number, run: () => void): void {
    const timer = setTimeout(() => {
      this.timers.delete(timer);
      run();
    }, ms);
    this.timers.add(timer);
  }
}
