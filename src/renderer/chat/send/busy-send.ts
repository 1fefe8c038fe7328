/** Sends to an agent that is at work: what is sent joins the running turn, or waits for its end. */
import type { Delivery, PromptAttachment, ResolvedMention } from '../../../shared/chat.ts';
import { sendPrompt } from '../../composer/send-prompt.ts';
import { resolveAgentMentions } from '../../composer/typeahead.ts';
import type { Writing } from '../../composer/writing.ts';
import { boxApi } from '../../foundation/api.ts';
import type { ComposerAttachment } from '../../foundation/store/state.ts';
import { holdWindow } from '../../foundation/unsent.ts';
import { splitSlashText } from '../../rules/commands.ts';
import { failureText } from '../../rules/failures.ts';
import { splitSendableAttachments } from '../../rules/models.ts';
import type { LiveFields } from '../../stream/live-fields.ts';
import type { ChatParts } from '../chat-parts.ts';
import { LOCAL_PREFIX, type PendingMessages } from './pending.ts';
import { mintMessageId } from './pending-rules.ts';
import { type PromptPlan, planPrompt, rememberPrompt, traceOf, unsupportedMediaText } from './prompt.ts';
import { NOT_SENT, type SentWriting } from './sent-writing.ts';
import { holdUp, untilTaken } from './unanswered.ts';

interface BusyPrompt {
  /** With the paths of attached files. */
  text: string;
  /** What the composer held. */
  written: string;
  submitAttachments: ComposerAttachment[];
  delivery?: Delivery;
}

interface OnItsWay extends Pick<BusyPrompt, 'text'> {
  id: string;
  /** Of its row in the card. */
  rowId: string;
  delivery: Delivery;
  media: PromptAttachment[];
  mentions: ResolvedMention[];
  /** What the message answers in its own way. A question that comes later stays. */
  asked: LiveFields['questions'];
}

export class BusySends {
  private last: Promise<unknown> = Promise.resolve();

  constructor(
    private readonly parts: ChatParts,
    private readonly writing: SentWriting,
    private readonly pending: PendingMessages,
  ) {}

  /** What is sent from now on goes out after this, however it ends. */
  waitFor(earlier: Promise<unknown>): void {
    this.last = Promise.allSettled([this.last, earlier]);
  }

  /** Never fails: what goes wrong shows, and the text is in the composer again. */
  async sendWhileBusy({ text, written, submitAttachments, delivery = 'steer' }: BusyPrompt): Promise<void> {
    const { composer, stream } = this.parts;
    const { commands } = composer.fields;
    const plan = planPrompt(text, commands);
    if (plan.kind === 'builtin') {
      return this.writing.report(`Stop the agent or wait for it to finish before /${plan.name}`);
    }
    const { sent, media } = splitSendableAttachments(submitAttachments);
    const { activeModel, currentModelName } = composer.model;
    const refusal = unsupportedMediaText(activeModel, currentModelName, media);
    if (refusal) return this.writing.report(refusal);
    const mentions = resolveAgentMentions(text, composer.fields.agentMentions);
    const id = mintMessageId();
    // The box may have yet to tell which commands there are.
    const mayBeCommand = plan.kind === 'command' || (!commands && splitSlashText(text) !== null);
    const rowId = mayBeCommand ? LOCAL_PREFIX + id : id;
    this.pending.add({ id: rowId, text, delivery, attachmentCount: media.length });
    const taken = this.writing.take(written, sent, id);
    stream.setSendError(null);
    rememberPrompt(composer, text);

    const earlier = this.last;
    const asked = stream.ownQuestions;
    const message = { id, rowId, text, delivery, media, mentions, asked };
    const sending = earlier.then(() => this.send(message, taken));
    this.last = sending;
    await sending;
  }

  private async send(message: OnItsWay, taken: Writing): Promise<void> {
    const { stream } = this.parts;
    const dismissal = await stream.rejectQuestions(message.asked);
    if (!dismissal.ok) {
      this.pending.drop(message.rowId);
      const reason = dismissal.error || "Couldn't dismiss the pending question";
      return this.writing.giveBack(taken, failureText(reason, NOT_SENT));
    }
    await holdUp(this.parts.composer.knowCommands(message.text));
    await holdUp(holdWindow(this.deliver(message, taken)));
  }

  private async deliver(message: OnItsWay, taken: Writing): Promise<void> {
    const { composer, stream, transcript } = this.parts;
    const { id, rowId, text, delivery, media } = message;
    const plan = planPrompt(text, composer.fields.commands);
    const trace = traceOf(this.parts, id, plan);
    try {
      await untilTaken(transcript.sessionId, trace, this.call(transcript.sessionId, message, plan));
      // The box may have listed it before it answered, a command under another id.
      if (trace(transcript.messages ?? [], stream.fields.inboxItems)) this.pending.drop(rowId);
      else this.pending.settle(rowId);
      void stream.refreshInbox();
    } catch (error) {
      this.pending.drop(rowId);
      this.writing.recover(taken, error, trace, { id, text, delivery, attachmentCount: media.length });
    }
  }

  private call(
    sessionId: string,
    { id, text, delivery, media, mentions }: OnItsWay,
    plan: PromptPlan,
  ): Promise<unknown> {
    if (plan.kind === 'command') {
      return boxApi().opencodeRunCommand({
        sessionId,
        command: plan.name,
        arguments: plan.args,
        attachments: media,
        delivery,
      });
    }
    return sendPrompt({ sessionId, text, attachments: media, mentions, delivery, messageID: id });
  }
}
