/** Sends what the user writes, by the way that fits what the agent is doing. */
import { createStore } from 'zustand/vanilla';
import type { Delivery, ModelSelection, PromptAttachment } from '../../../shared/chat.ts';
import { sendPrompt } from '../../composer/send-prompt.ts';
import { resolveAgentMentions } from '../../composer/typeahead.ts';
import { boxApi } from '../../foundation/api.ts';
import { createChange } from '../../foundation/change.ts';
import type { ComposerAttachment } from '../../foundation/store/state.ts';
import { holdWindow } from '../../foundation/unsent.ts';
import { backgroundRequested, splitSlashText } from '../../rules/commands.ts';
import { failureText, isUnanswered, messageOf } from '../../rules/failures.ts';
import { splitSendableAttachments } from '../../rules/models.ts';
import { OPTIMISTIC_USER_PREFIX } from '../../stream/entry-motion.ts';
import { buildOptimisticUserMessage } from '../../stream/merge.ts';
import { allTodosTerminal } from '../../transcript/list/todos.ts';
import type { ChatParts } from '../chat-parts.ts';
import { isMissing, NOT_OPEN } from '../closed-chats.ts';
import { SessionActions } from '../session-actions.ts';
import { hasSuccessor } from '../succession.ts';
import { activeTodosOf } from '../todos.ts';
import { AutoRouting, NoHealthyModel } from './auto-route.ts';
import { BusySends } from './busy-send.ts';
import { PendingMessages } from './pending.ts';
import { mintMessageId } from './pending-rules.ts';
import {
  lacksPlanAgent,
  PLAN_AGENT_UNKNOWN,
  type PromptPlan,
  planPrompt,
  promptText,
  rememberPrompt,
  traceOf,
  traceOfPrompt,
  unsupportedMediaText,
} from './prompt.ts';
import { SentWriting } from './sent-writing.ts';
import { holdUp, untilTaken } from './unanswered.ts';

interface SendFields {
  /** A command for the background is on its way. */
  sendBusy: boolean;
  /** Offered beside the error that says the same. */
  healthReset: { message: string; providerIDs: string[] } | null;
  /**
   * Keeps a second click from starting another round of retries.
   */
  resetting: boolean;
  /**
   * Written by the routing through the callback it is given in the constructor.
   */
  ecoLevel: number;
}

/**
 * What submit has worked out before the ways part, so that the idle and the background send work
 * from the same values.
 */
interface Prompt {
  text: string;
  /**
   * Built-in commands have branched off before this is made. The plan can still turn from 'prompt'
   * to 'command' in settle, when the list of commands has come.
   */
  plan: Exclude<PromptPlan, { kind: 'builtin' }>;
  media: PromptAttachment[];
  /** The agent that plans, in plan mode. */
  agent: string | undefined;
}

const MAY_HAVE_STARTED =
  'No answer from your box. The command may have started: look for its job before you run it again.';

/** The user has stopped a turn whose prompt had not left yet. */
class Stopped extends Error {}

/**
 * submit picks one of four ways: through BusySends while a turn runs, a built-in command on the
 * page, a command in the background, or a plain send to an idle agent. They share one SentWriting,
 * which takes text and files out of the composer and can put them back.
 */
export class Sender {
  readonly store = createStore<SendFields>(() => ({
    sendBusy: false,
    healthReset: null,
    resetting: false,
    ecoLevel: 0,
  }));
  readonly actions: SessionActions;
  readonly pending: PendingMessages;
  /** Tells that something of the user's own appears at the transcript's end: a prompt, or a handoff. */
  readonly ownRow = createChange();
  readonly writing: SentWriting;
  private readonly busy: BusySends;
  private readonly routing: AutoRouting;
  /** Keeps back a prompt that hasn't gone out yet. */
  private stopSettling = () => {};

  /**
   * The order matters: the pending messages and the busy sends are handed the writing, and the
   * busy sends the pending messages too, so these must exist first.
   */
  constructor(private readonly parts: ChatParts) {
    this.actions = new SessionActions(parts, this.ownRow.notify);
    this.writing = new SentWriting(parts);
    this.pending = new PendingMessages(parts, this.writing);
    this.busy = new BusySends(parts, this.writing, this.pending);
    this.routing = new AutoRouting(parts, ecoLevel => this.store.setState({ ecoLevel }));
  }

  start(): () => void {
    const stops = [this.writing.start(), this.pending.start(), this.routing.start()];
    return () => {
      for (const stop of stops) stop();
    };
  }

  /** There is something to send. */
  hasDraft = (): boolean => {
    // Asks the same function as submit, so both agree on what counts as empty. A picture alone
    // makes no text and is therefore no draft; a ready file that goes as a path is one.
    const { input, attachments } = this.parts.composer.fields;
    return promptText(input, attachments) !== '';
  };

  /** Arguments that are left out are taken from the composer. */
  submit = async (typed?: string, attached?: ComposerAttachment[], delivery?: Delivery): Promise<void> => {
    const { composer, stream, transcript } = this.parts;
    const { input, slash, background, commands, attachments } = composer.fields;
    const submitAttachments = attached ?? attachments;
    if (isMissing(transcript.sessionId)) return this.writing.report(NOT_OPEN);
    // Nothing is taken from the composer yet, so text and files stay. The complaint watches the
    // composer and goes when no upload is left.
    if (submitAttachments.some(({ status }) => status === 'uploading')) {
      const { writing } = composer;
      const isOver = () => !writing.getState().attachments.some(({ status }) => status === 'uploading');
      return this.writing.complain('Wait for attachments to finish uploading.', isOver);
    }
    const text = promptText(typed ?? input, submitAttachments);
    if (!text) return;

    // The two differ: for "/review " with a file sent as a path, text is "/review @/up/a.csv" and
    // goes to the box, while written is what stood in the field and is what comes back.
    const written = typed ?? input;
    const plan = planPrompt(text, commands);
    // Only a send from the composer itself can go to the background, as the switch belongs to what
    // is in the field. A plain prompt can't, whatever the switch says.
    const isForBackground =
      typed === undefined && backgroundRequested(slash, background) && plan.kind === 'command';
    // A prompt still on its way counts as running too, since beginSend marks the stream at once. A
    // second Enter thus queues behind the first. A background command has its own session and
    // needn't wait.
    if (stream.fields.running && !isForBackground) {
      return holdWindow(this.busy.sendWhileBusy({ text, written, submitAttachments, delivery }));
    }
    if (plan.kind === 'builtin') return this.runBuiltin(plan, text, written);

    const { sent, media } = splitSendableAttachments(submitAttachments);
    const { activeModel, currentModelName } = composer.model;
    // Checked before anything is taken, so a refusal leaves the composer as it is.
    const refusal = lacksPlanAgent(composer)
      ? PLAN_AGENT_UNKNOWN
      : unsupportedMediaText(activeModel, currentModelName, media);
    if (refusal) return this.writing.report(refusal);
    const { available, on, agent } = composer.plan;
    const prompt: Prompt = { text, plan, media, agent: available && on ? agent : undefined };
    return isForBackground
      ? this.runInBackground(prompt, written, sent)
      : holdWindow(this.sendIdle(prompt, written, sent));
  };

  abort = async (): Promise<void> => {
    const { stream, transcript } = this.parts;
    // Comes before the call to the box: a prompt whose model is still being picked isn't known
    // there, and would start after the abort. When nothing is being settled this does nothing.
    this.stopSettling();
    try {
      await boxApi().opencodeAbort(transcript.sessionId);
    } catch (error) {
      const message = failureText(error, "Couldn't stop the agent");
      this.writing.complain(message, () => !stream.fields.running);
    }
    // Done even when the abort has failed. A question left open would go on waiting for an answer
    // to a turn that the user has given up.
    const dismissal = await stream.rejectQuestions(stream.ownQuestions);
    if (!dismissal.ok) console.warn('[abort] pending question cleanup failed:', dismissal.error);
  };

  /** Lets the box try the providers again that Auto has found unhealthy. */
  resetHealth = async (): Promise<void> => {
    const { healthReset, resetting } = this.store.getState();
    if (resetting || !healthReset?.providerIDs.length) return;
    this.store.setState({ resetting: true });
    const lines: string[] = [];
    // One provider after another. retryProvider turns a failure into a line of text, so one bad
    // provider doesn't keep the others from their turn, nor leave resetting on.
    for (const providerID of healthReset.providerIDs)
      lines.push(`${providerID}: ${await retryProvider(providerID)}`);
    this.store.setState({ resetting: false, healthReset: null });
    this.parts.stream.setSendError(
      `Health reset — ${lines.join(' · ')}. Try sending again, or pick a model.`,
    );
  };

  private async runBuiltin(
    { name, args }: { name: string; args: string },
    text: string,
    input: string,
  ): Promise<void> {
    const { composer, stream, transcript } = this.parts;
    rememberPrompt(composer, text);
    // Has to be read before take, which empties the field. A command that was passed in and not
    // typed isn't put back.
    const wasTyped = input === composer.fields.input;
    const taken = this.writing.take(input, []);
    stream.setSendError(null);
    const error = await this.actions.run(name, args);
    // Above other words it would make them its arguments, which nobody reads.
    const isWanted = wasTyped && !composer.writing.getState().input && !hasSuccessor(transcript.sessionId);
    // Given back only while the field is empty and no other chat has followed this one.
    if (error && isWanted) this.writing.giveBack(taken, error);
  }

  /** It runs in a session of its own: this one shows no more of it than its card and its result. */
  private async runInBackground(
    { text, plan, media, agent }: Prompt,
    written: string,
    sent: ComposerAttachment[],
  ) {
    // While one such command is on its way another is dropped without a word; its text stays in
    // the field.
    if (plan.kind !== 'command' || this.store.getState().sendBusy) return;
    const { composer, stream, transcript } = this.parts;
    this.store.setState({ sendBusy: true });
    stream.setSendError(null);
    rememberPrompt(composer, text);
    try {
      await boxApi().opencodeRunCommand({
        sessionId: transcript.sessionId,
        command: plan.name,
        arguments: plan.args,
        model: composer.model.fields.modelOverride ?? undefined,
        agent,
        attachments: media,
        background: true,
      });
      // Unlike an idle send, this takes the text only after the box has answered. On a failure
      // there is nothing to put back, and the error is enough.
      this.writing.take(written, sent);
    } catch (error) {
      this.writing.report(isUnanswered(error) ? MAY_HAVE_STARTED : failureText(error));
    } finally {
      this.store.setState({ sendBusy: false });
    }
  }

  /**
   * Up to the first await all runs within the user's key press: the field empties, the row shows
   * and the stream is marked as running. Then the prompt is settled and sent. Whatever fails after
   * that has to undo these steps in the catch.
   */
  private async sendIdle(prompt: Prompt, written: string, sent: ComposerAttachment[]): Promise<void> {
    const { composer, stream, transcript } = this.parts;
    const { sessionId } = transcript;
    const { text, media, agent } = prompt;
    const now = Date.now();
    const id = mintMessageId();
    // Settling can fail before the final plan is known, and the catch needs a trace even then.
    let trace = traceOfPrompt(id);
    // Read from the composer before take clears it.
    const mentions = resolveAgentMentions(text, composer.fields.agentMentions);
    rememberPrompt(composer, text);
    const taken = this.writing.take(written, sent, id);
    stream.setSendError(null);
    void stream.refreshBranch(composer.config.cwd);
    const todos = activeTodosOf(stream.fields, transcript.messages);
    if (todos && allTodosTerminal(todos)) stream.store.setState({ todosDismissed: true });
    const endSend = stream.beginSend();
    this.ownRow.notify();
    // The box gives a command an id of its own, and may have yet to tell which commands there are.
    const rowId = splitSlashText(text) ? OPTIMISTIC_USER_PREFIX + now : id;
    const row = buildOptimisticUserMessage({ id: rowId, sessionId, text, attachments: media, now });
    transcript.setMessages(held => [...held, row]);

    try {
      const [model, plan] = await this.settle(prompt);
      // Made after settling, when it is known whether this is a command, and before the call: it
      // notes which messages exist already, so that a match can only be a new one.
      trace = traceOf(this.parts, id, plan);
      const endIdleSend = this.pending.beginIdleSend(plan.kind === 'command' ? null : id);
      const sending =
        plan.kind === 'command'
          ? boxApi().opencodeRunCommand({
              sessionId,
              command: plan.name,
              arguments: plan.args,
              model,
              agent,
              attachments: media,
            })
          : sendPrompt({ sessionId, text, model, attachments: media, mentions, agent, messageID: id });
      // False means that no answer came but the message was found at the box. A call that failed
      // for good throws instead.
      const isAnswered = await untilTaken(sessionId, trace, sending).finally(endIdleSend);
      // Without an answer its turn may be over by now.
      endSend(isAnswered);
      if (!isAnswered) transcript.scheduleRefetch();
    } catch (error) {
      // Compares the object, not the id. If the box's own message has replaced the row by now, it
      // has the same id and must stay.
      transcript.setMessages(held => held.filter(message => message !== row));
      // A refusal ends the running mark. After a lost answer the mark stays if the prompt is found
      // in the transcript or the inbox, as its turn may be going on.
      endSend(isUnanswered(error) && trace(transcript.messages ?? [], stream.fields.inboxItems));
      // The user asked for this, so the text returns without an error.
      if (error instanceof Stopped) return this.writing.giveBack(taken, null);
      if (error instanceof NoHealthyModel) {
        const { message, providerIDs } = error;
        this.store.setState({ healthReset: { message, providerIDs } });
        return this.writing.giveBack(taken, message);
      }
      // What is left is a refusal or a lost answer. The trace lets the writing find out whether
      // the prompt got in after all, before or after the text has come back.
      this.writing.recover(taken, error, trace, {
        id,
        text,
        delivery: 'steer',
        attachmentCount: media.length,
      });
    }
  }

  /** What is to be learnt before a prompt can go out: the model on Auto, and whether it is a command. */
  private async settle({ text, media, agent }: Prompt): Promise<[ModelSelection | undefined, PromptPlan]> {
    const { composer } = this.parts;
    const { choice, modelOverride } = composer.model.fields;
    // A promise that can only fail, used to end the race below from abort. Once the race is
    // decided, a later reject has no effect on the send.
    const stopped = new Promise<never>((_, reject) => {
      this.stopSettling = () => reject(new Stopped());
    });
    // Both questions are asked at the same time, so a prompt waits for the slower one and not for
    // their sum.
    const settled = Promise.all([
      choice.kind === 'auto' ? this.routing.route(media, agent) : modelOverride,
      holdUp(composer.knowCommands(text)),
    ]);
    const settling = Promise.race([settled, stopped]);
    // What the user sends meanwhile must not overtake this.
    this.busy.waitFor(settling);
    const [model] = await settling;
    // Planned a second time, as the list may have been null in submit: "/review" was a 'prompt'
    // then and becomes a 'command' here.
    return [model ?? undefined, planPrompt(text, composer.fields.commands)];
  }
}

/**
 * Doesn't fail on a refused or broken call: the reason becomes the text that resetHealth shows
 * beside the provider.
 */
async function retryProvider(providerID: string): Promise<string> {
  try {
    const { ok, message } = await boxApi().accountsRetry(providerID);
    // The box's own words come first; the fixed ones fill in where it sends none.
    return message || (ok ? 'reset, probe passed' : 'reset failed');
  } catch (error) {
    return messageOf(error) || 'reset failed';
  }
}
