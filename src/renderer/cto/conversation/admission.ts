/**
 * Sends to the box's admission queue, one after the other. A send keeps its id until it is known to have arrived, so
 * the box takes it once however often it is tried.
 */
import { createStore } from 'zustand/vanilla';
import type { CtoConversationState, CtoSubmitInput } from '../../../shared/cto.ts';
import type { ModelChoice } from '../../composer/model-choice.ts';
import { joinWritings, type Writing, writingAt } from '../../composer/writing.ts';
import { boxApi } from '../../foundation/api.ts';
import { createChange } from '../../foundation/change.ts';
import { failureText, isAuthError, messageOf } from '../../rules/failures.ts';
import type { SessionModelChoice } from '../../rules/models.ts';
import { beginAction } from '../../stream/action-errors.ts';
import { queueIn } from '../answers.ts';
import { isFinished, type OwnSends, summarizeQueue } from './queue.ts';

/** Names the conversation's writing, history and uploads, whatever session it is bound to. */
export const CTO_SCOPE = '__brelo_cto_conversation__';

const ACK_SHOWN_MS = 3500;
/** A box that doesn't tell by then leaves the send in doubt. */
const DOUBT_PATIENCE_MS = 5000;

const INTERRUPT_ACKS = new Map([
  ['cancelled', 'Queued send cancelled — it will not run.'],
  ['cancel_requested', 'Cancel requested for the unconfirmed send — reconciliation will settle it.'],
]);

const REBOUND =
  'The conversation was just rebound by another device — the send was not accepted. Your text is back in the composer; submit it again.';
const NEVER_RAN = 'The send failed before it reached the CTO. Your text is back in the composer.';

/** A refused token is as certain as a refused send. */
const isDefinitiveSubmitError = (error: unknown) =>
  isAuthError(error) || /different payload|invalid|empty|binding unavailable|at cap/i.test(messageOf(error));
const isStaleGenerationError = (error: unknown) => /generation/i.test(messageOf(error));

const newSubmissionId = () => `ceo_${crypto.randomUUID()}`;

interface AdmissionFields extends OwnSends {
  sendError: string | null;
  staleGenNotice: string | null;
  interruptAck: string | null;
}

/** How the next message goes out, as the user has last settled it. */
export interface SendingWays {
  planOn?: boolean;
  /** Only that of words which were given back, until they go out again: any other is the session's. */
  choice?: SessionModelChoice;
}

interface Send {
  payload: CtoSubmitInput;
  /** The composer's contents that this send took, to be given back if it fails. */
  writing: Writing;
}

/** The same words, typed again, take the place of a send whose files have left the composer with it. */
function withFilesOf(earlier: Send, { payload, writing }: Send): Send {
  const attachments = [...(earlier.payload.attachments ?? []), ...(payload.attachments ?? [])];
  const media = earlier.writing.attachments.filter(({ asPathRef }) => !asPathRef);
  return {
    payload: { ...payload, ...(attachments.length > 0 && { attachments }) },
    writing: { ...writing, attachments: [...media, ...writing.attachments] },
  };
}

export class Admission {
  readonly store = createStore<AdmissionFields>(() => ({
    outgoing: [],
    unknownPending: [],
    localTexts: new Map(),
    dismissed: new Set(),
    sendError: null,
    staleGenNotice: null,
    interruptAck: null,
  }));
  /** They belong to the words and not to a session: the conversation moves on to others. */
  readonly ways = createStore<SendingWays>(() => ({}));
  /** Of the latest composer. */
  model: ModelChoice | undefined;
  /** Of the latest binding seen. */
  generation: number | undefined;
  /** The user sees the conversation, and with it what becomes of a send. */
  isInSight = false;
  /** Tells that the box's queue may have changed. */
  readonly queueChange = createChange();
  /** Tells that the transcript may have changed. */
  readonly receipt = createChange();
  /** Tells that a send's words are about to go back into the composer. */
  readonly returning = createChange();

  private queue: CtoConversationState | null = null;
  /** By id: those that may still have to be tried again, or given back. */
  private readonly sends = new Map<string, Send>();
  /** The last send that didn't settle. */
  private memo: CtoSubmitInput | null = null;
  /** By id: those that the user has stopped here. */
  private readonly stopped = new Set<string>();
  private isInterrupting = false;
  private isForgotten = false;
  private ackTimer: ReturnType<typeof setTimeout> | undefined;

  get fields(): AdmissionFields {
    return this.store.getState();
  }

  setSendError = (sendError: string | null): void => this.store.setState({ sendError });

  submitTurn(input: Omit<CtoSubmitInput, 'id' | 'expectedGeneration'>, writing: Writing): Promise<void> {
    const { unknownPending, dismissed } = this.store.getState();
    // Words that are on their way and are said again are another message.
    const isSame = (earlier: { id: string; text: string } | null) =>
      earlier?.text === input.text && !this.isOutgoing(earlier.id);
    const unknown = unknownPending.find(isSame);
    const id = unknown?.id ?? (isSame(this.memo) ? this.memo!.id : newSubmissionId());
    // Whoever sends it anew wants to hear of it again.
    this.store.setState({ dismissed: new Set([...dismissed].filter(each => each !== id)) });
    this.ways.setState({ choice: undefined });
    const send = { payload: { id, ...input, expectedGeneration: this.generation }, writing };
    const earlier = unknown && this.sends.get(id);
    return this.enqueue(earlier ? withFilesOf(earlier, send) : send);
  }

  async retryUnknown(id: string): Promise<void> {
    const send = this.sends.get(id);
    if (send && !this.isOutgoing(id)) await this.enqueue(send);
  }

  dismissUnknown(id: string): void {
    this.store.setState(({ dismissed }) => ({ dismissed: new Set(dismissed).add(id) }));
    this.settle(id);
  }

  /** With the box that it belongs to: what still waits must not reach the next one. */
  forget(): void {
    this.isForgotten = true;
    this.store.setState({ outgoing: [] });
  }

  /** Asks the box what has become of a send, and returns whether that is still unknown. */
  async isInDoubt(id: string): Promise<boolean> {
    const asked = boxApi()
      .ctoConversationState()
      .then(queue => this.isForgotten || this.see(queueIn(queue)))
      .catch(() => {});
    await Promise.race([asked, new Promise(resolve => setTimeout(resolve, DOUBT_PATIENCE_MS))]);
    return !this.isForgotten && this.isUnknown(id);
  }

  see(queue: CtoConversationState): void {
    this.queue = queue;
    this.generation = queue.binding.generation ?? this.generation;
    for (const each of queue.submissions) {
      const { id, status, messageID } = each;
      this.settle(id);
      if (status === 'failed' && !messageID) this.giveBack([id], { sendError: NEVER_RAN });
      if (status === 'cancelled' && this.stopped.has(id)) this.giveBack([id]);
      if (status !== 'accepted' && !isFinished(each)) continue;
      this.sends.delete(id);
      // From here on the same words are a new message.
      if (id === this.memo?.id) this.memo = null;
    }
  }

  interrupt = async (): Promise<void> => {
    const { active, waiting } = summarizeQueue(this.queue);
    const target = active ?? waiting[0];
    if (!target || this.isInterrupting) return;
    this.isInterrupting = true;
    const tell = beginAction(this);
    this.stopped.add(target.id);
    try {
      const reply = await boxApi().ctoConversationInterrupt({ id: target.id });
      if (this.isForgotten) return;
      this.store.setState({
        interruptAck:
          INTERRUPT_ACKS.get(reply?.status) ??
          'Interrupt requested — the abort is being applied to the running turn.',
      });
      clearTimeout(this.ackTimer);
      this.ackTimer = setTimeout(() => this.store.setState({ interruptAck: null }), ACK_SHOWN_MS);
    } catch (error) {
      if (!this.isForgotten) tell(failureText(error));
    }
    this.isInterrupting = false;
    this.queueChange.notify();
  };

  private isUnknown(id: string): boolean {
    return this.store.getState().unknownPending.some(each => each.id === id);
  }

  private isOutgoing(id: string): boolean {
    return this.store.getState().outgoing.some(each => each.id === id);
  }

  private settle(id: string): void {
    if (!this.isUnknown(id)) return;
    this.store.setState(held => ({ unknownPending: held.unknownPending.filter(each => each.id !== id) }));
  }

  private async enqueue(send: Send): Promise<void> {
    const { outgoing, localTexts } = this.store.getState();
    const { id, text } = send.payload;
    this.sends.set(id, send);
    this.store.setState({
      outgoing: [...outgoing, { id, text }],
      sendError: null,
      staleGenNotice: null,
      localTexts: new Map(localTexts).set(id, text),
    });
    if (outgoing.length > 0) return;
    for (let next: string | undefined = id; next; next = this.store.getState().outgoing[0]?.id) {
      // One in doubt that was sent anew may have shown up on the box while it waited.
      const waiting = this.sends.get(next);
      if (waiting) await this.send(waiting.payload);
      this.store.setState(held => ({ outgoing: held.outgoing.filter(each => each.id !== next) }));
      if (!this.isForgotten) this.queueChange.notify();
    }
  }

  private async send(payload: CtoSubmitInput): Promise<void> {
    this.memo = payload;
    try {
      await boxApi().ctoConversationSubmit(payload);
      if (this.isForgotten) return;
      this.memo = null;
      this.settle(payload.id);
      this.receipt.notify();
    } catch (error) {
      if (!this.isForgotten) this.fail(payload, error);
    }
  }

  private fail({ id, text }: CtoSubmitInput, error: unknown): void {
    // Those that wait go back with it, or they would overtake it.
    const ids = this.store.getState().outgoing.map(each => each.id);
    if (isDefinitiveSubmitError(error)) {
      this.memo = null;
      this.giveBack(ids, { sendError: `The CTO declined the send: ${messageOf(error)}` });
    } else if (isStaleGenerationError(error)) {
      this.giveBack(ids, { staleGenNotice: REBOUND });
    } else {
      this.receipt.notify();
      const isListed = this.queue?.submissions.some(each => each.id === id);
      if (isListed || this.isUnknown(id) || this.store.getState().dismissed.has(id)) return;
      this.store.setState(held => ({ unknownPending: [...held.unknownPending, { id, text }] }));
    }
  }

  /** Above whatever has been typed since: neither is lost. */
  private giveBack(ids: readonly string[], why: Partial<AdmissionFields> = {}): void {
    const sends = ids.flatMap(id => this.sends.get(id) ?? []);
    if (sends.length === 0) return;
    for (const id of ids) {
      this.sends.delete(id);
      this.settle(id);
    }
    this.returning.notify();
    const place = writingAt(CTO_SCOPE);
    const isAlone = place.getState().input.trim() === '';
    place.setState(held => sends.reduceRight((below, { writing }) => joinWritings(writing, below), held));
    this.bringBackWays(sends, isAlone);
    this.store.setState(held => ({ ...why, outgoing: held.outgoing.filter(({ id }) => !ids.includes(id)) }));
  }

  /** Words that were sent to be planned are never carried out at once. */
  private bringBackWays(sends: readonly Send[], isAlone: boolean): void {
    const model = sends[0]?.payload.model;
    if (sends.some(({ payload }) => payload.agent)) this.ways.setState({ planOn: true });
    if (model && isAlone) this.ways.setState({ choice: { kind: 'model', model } });
  }
}
