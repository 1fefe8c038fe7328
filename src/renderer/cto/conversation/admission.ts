/**
 * Sends to the box's admission queue. A send keeps its id until it is known to have arrived, so the box takes it
 * once however often it is tried. It outlives the conversation's view: a send may end while the dashboard shows.
 */
import { createStore } from 'zustand/vanilla';
import type { CtoConversationState, CtoSubmitInput } from '../../../shared/cto.ts';
import { joinWritings, type Writing, writingAt } from '../../composer/writing.ts';
import { boxApi } from '../../foundation/api.ts';
import { failureText, messageOf } from '../../rules/failures.ts';
import { isFinished, type OwnSends, type QueueSummary } from './queue.ts';

/** Names the conversation's writing, history and uploads, whatever session it is bound to. */
export const CTO_SCOPE = '__brelo_cto_conversation__';

const ACK_SHOWN_MS = 3500;

const INTERRUPT_ACKS = new Map([
  ['cancelled', 'Queued send cancelled — it will not run.'],
  ['cancel_requested', 'Cancel requested for the unconfirmed send — reconciliation will settle it.'],
]);

const isDefinitiveSubmitError = (text: string) =>
  /different payload|invalid|empty|binding unavailable|at cap/i.test(text);
const isStaleGenerationError = (text: string) => /generation/i.test(text);

interface AdmissionFields extends OwnSends {
  sendError: string | null;
  staleGenNotice: string | null;
  interruptAck: string | null;
}

interface Send {
  payload: CtoSubmitInput;
  /** What left the composer for it. */
  writing: Writing;
}

export class Admission {
  readonly store = createStore<AdmissionFields>(() => ({
    sending: null,
    unknownPending: null,
    localTexts: new Map(),
    dismissed: new Set(),
    sendError: null,
    staleGenNotice: null,
    interruptAck: null,
  }));
  /** Of the latest binding seen. */
  generation: number | undefined;
  /** Told when the queue, or the transcript, may have changed. */
  onQueueChange = (): void => {};
  onReceipt = (): void => {};

  /** The last send that didn't settle. */
  private memo: CtoSubmitInput | null = null;
  private uncertain: Send | null = null;
  private ackTimer: ReturnType<typeof setTimeout> | undefined;

  setSendError = (sendError: string | null): void => this.store.setState({ sendError });

  submitTurn(input: Omit<CtoSubmitInput, 'id' | 'expectedGeneration'>, writing: Writing): Promise<void> {
    const id = this.memo?.text === input.text ? this.memo.id : `ceo_${crypto.randomUUID()}`;
    return this.send({ payload: { id, ...input, expectedGeneration: this.generation }, writing });
  }

  retryUnknown = async (): Promise<void> => {
    if (this.uncertain) await this.send(this.uncertain);
  };

  dismissUnknown = (): void =>
    this.store.setState(({ dismissed, unknownPending }) =>
      unknownPending ? { dismissed: new Set(dismissed).add(unknownPending.id), unknownPending: null } : {},
    );

  see({ binding, submissions }: CtoConversationState): void {
    this.generation = binding.generation ?? this.generation;
    for (const each of submissions) {
      this.settle(each.id);
      // From here on the same words are a new message.
      if (each.id === this.memo?.id && (each.status === 'accepted' || isFinished(each))) this.memo = null;
    }
  }

  async interrupt({ active, waiting }: QueueSummary): Promise<void> {
    const target = active ?? waiting[0];
    if (!target) return;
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
    this.onQueueChange();
  }

  private settle(id: string): void {
    if (this.store.getState().unknownPending?.id !== id) return;
    this.uncertain = null;
    this.store.setState({ unknownPending: null });
  }

  private async send(send: Send): Promise<void> {
    const { sending, localTexts } = this.store.getState();
    if (sending !== null) return;
    const { id, text } = send.payload;
    this.memo = send.payload;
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
    } catch (error) {
      this.fail(send, messageOf(error));
    }
    this.store.setState({ sending: null });
    this.onQueueChange();
    this.onReceipt();
  }

  private fail(send: Send, reason: string): void {
    const { id, text } = send.payload;
    const declined = isDefinitiveSubmitError(reason);
    if (!declined && !isStaleGenerationError(reason)) {
      if (this.store.getState().dismissed.has(id)) return;
      this.uncertain = send;
      this.store.setState({ unknownPending: { id, text } });
      return;
    }
    this.settle(id);
    // Above whatever has been typed since: neither is lost.
    writingAt(CTO_SCOPE).setState(held => joinWritings(send.writing, held));
    if (declined) {
      this.memo = null;
      this.setSendError(`The CTO declined the send: ${reason}`);
    } else {
      this.store.setState({
        staleGenNotice:
          'The conversation was just rebound by another device — the send was not accepted. Your text is back in the composer; submit it again.',
      });
    }
  }
}
