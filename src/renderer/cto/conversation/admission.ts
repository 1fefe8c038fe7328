/**
 * Sends to the box's admission queue. A send keeps its id until it is known to have arrived, so the box takes it
 * once however often it is tried. It outlives the conversation's view: a send may end while the dashboard shows.
 */
import { createStore } from 'zustand/vanilla';
import type { CtoConversationState, CtoSubmitInput } from '../../../shared/cto.ts';
import { joinWritings, type Writing, writingAt } from '../../composer/writing.ts';
import { boxApi } from '../../foundation/api.ts';
import { createChange } from '../../foundation/change.ts';
import { failureText, messageOf } from '../../rules/failures.ts';
import { isFinished, type OwnSends, summarizeQueue } from './queue.ts';

/** Names the conversation's writing, history and uploads, whatever session it is bound to. */
export const CTO_SCOPE = '__brelo_cto_conversation__';

const ACK_SHOWN_MS = 3500;

const INTERRUPT_ACKS = new Map([
  ['cancelled', 'Queued send cancelled — it will not run.'],
  ['cancel_requested', 'Cancel requested for the unconfirmed send — reconciliation will settle it.'],
]);

const REBOUND =
  'The conversation was just rebound by another device — the send was not accepted. Your text is back in the composer; submit it again.';
const NEVER_RAN = 'The send failed before it reached the CTO. Your text is back in the composer.';

const isDefinitiveSubmitError = (text: string) =>
  /different payload|invalid|empty|binding unavailable|at cap/i.test(text);
const isStaleGenerationError = (text: string) => /generation/i.test(text);

const newSubmissionId = () => `ceo_${crypto.randomUUID()}`;

interface AdmissionFields extends OwnSends {
  sendError: string | null;
  staleGenNotice: string | null;
  interruptAck: string | null;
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
    sending: null,
    unknownPending: [],
    localTexts: new Map(),
    dismissed: new Set(),
    sendError: null,
    staleGenNotice: null,
    interruptAck: null,
  }));
  /** Of the latest binding seen. */
  generation: number | undefined;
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
  private isInterrupting = false;
  private ackTimer: ReturnType<typeof setTimeout> | undefined;

  setSendError = (sendError: string | null): void => this.store.setState({ sendError });

  submitTurn(input: Omit<CtoSubmitInput, 'id' | 'expectedGeneration'>, writing: Writing): Promise<void> {
    const { unknownPending, dismissed } = this.store.getState();
    const unknown = unknownPending.find(({ text }) => text === input.text);
    const id = unknown?.id ?? (this.memo?.text === input.text ? this.memo.id : newSubmissionId());
    // Whoever sends it anew wants to hear of it again.
    this.store.setState({ dismissed: new Set([...dismissed].filter(each => each !== id)) });
    const send = { payload: { id, ...input, expectedGeneration: this.generation }, writing };
    const earlier = unknown && this.sends.get(id);
    return this.send(earlier ? withFilesOf(earlier, send) : send);
  }

  async retryUnknown(id: string): Promise<void> {
    const send = this.sends.get(id);
    if (send) await this.send(send);
  }

  dismissUnknown(id: string): void {
    this.store.setState(({ dismissed }) => ({ dismissed: new Set(dismissed).add(id) }));
    this.settle(id);
  }

  see(queue: CtoConversationState): void {
    this.queue = queue;
    this.generation = queue.binding.generation ?? this.generation;
    for (const each of queue.submissions) {
      const { id, status, messageID } = each;
      this.settle(id);
      if (status === 'failed' && !messageID) this.giveBack(id, { sendError: NEVER_RAN });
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
    try {
      const reply = await boxApi().ctoConversationInterrupt({ id: target.id });
      this.store.setState({
        interruptAck:
          INTERRUPT_ACKS.get(reply?.status) ??
          'Interrupt requested — the abort is being applied to the running turn.',
      });
      clearTimeout(this.ackTimer);
      this.ackTimer = setTimeout(() => this.store.setState({ interruptAck: null }), ACK_SHOWN_MS);
    } catch (error) {
      this.setSendError(failureText(error));
    }
    this.isInterrupting = false;
    this.queueChange.notify();
  };

  private isUnknown(id: string): boolean {
    return this.store.getState().unknownPending.some(each => each.id === id);
  }

  private settle(id: string): void {
    if (!this.isUnknown(id)) return;
    this.store.setState(held => ({ unknownPending: held.unknownPending.filter(each => each.id !== id) }));
  }

  private async send(send: Send): Promise<void> {
    const { sending, localTexts } = this.store.getState();
    if (sending !== null) return;
    const { id, text } = send.payload;
    this.memo = send.payload;
    this.sends.set(id, send);
    this.store.setState({
      sending: text,
      sendError: null,
      staleGenNotice: null,
      localTexts: new Map(localTexts).set(id, text),
    });
    try {
      await boxApi().ctoConversationSubmit(send.payload);
      this.memo = null;
      this.settle(id);
      this.receipt.notify();
    } catch (error) {
      this.fail(send.payload, messageOf(error));
    }
    this.store.setState({ sending: null });
    this.queueChange.notify();
  }

  private fail({ id, text }: CtoSubmitInput, reason: string): void {
    if (isDefinitiveSubmitError(reason)) {
      this.memo = null;
      this.giveBack(id, { sendError: `The CTO declined the send: ${reason}` });
    } else if (isStaleGenerationError(reason)) {
      this.giveBack(id, { staleGenNotice: REBOUND });
    } else {
      this.receipt.notify();
      const isListed = this.queue?.submissions.some(each => each.id === id);
      if (isListed || this.isUnknown(id) || this.store.getState().dismissed.has(id)) return;
      this.store.setState(held => ({ unknownPending: [...held.unknownPending, { id, text }] }));
    }
  }

  /** Above whatever has been typed since: neither is lost. */
  private giveBack(id: string, why: Partial<AdmissionFields>): void {
    const send = this.sends.get(id);
    if (!send) return;
    this.sends.delete(id);
    this.settle(id);
    this.returning.notify();
    writingAt(CTO_SCOPE).setState(held => joinWritings(send.writing, held));
    this.store.setState(why);
  }
}
