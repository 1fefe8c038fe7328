/**
 * What the user sends leaves the composer at once, and comes back when it couldn't be sent. A line that breaks may
 * have carried it over before it broke: then it comes back only when the box doesn't have it.
 */
import type { InboxItem } from '../../../shared/chat.ts';
import { appendBelow, joinWritings, NO_WRITING, type Writing } from '../../composer/writing.ts';
import { ofBox } from '../../foundation/box-left.ts';
import type { ComposerAttachment } from '../../foundation/store/state.ts';
import { useStore } from '../../foundation/store/store.ts';
import { failureText, isUnanswered } from '../../rules/failures.ts';
import { splitSendableAttachments } from '../../rules/models.ts';
import { resolveSessionOwner, windowAt } from '../../rules/place.ts';
import type { ChatParts } from '../chat-parts.ts';
import { type PendingMessage, shouldClearDraft } from './pending-rules.ts';
import { planPrompt, promptText } from './prompt.ts';
import { searchBox, type Trace } from './unanswered.ts';

export const NOT_SENT = "Couldn't send the message";
const MAY_HAVE_ARRIVED =
  "No answer from your box. The message may have arrived; if it hasn't, it comes back here.";
/** It was sent from another device, or before the page began anew. */
const WITHOUT_FILES = 'The message came back without its files. Attach them again.';
const VERDICT_TEXT = {
  missing: `${NOT_SENT}: it didn't reach your box`,
  unknown: "Your box can't tell whether the message arrived. Check before you send it again.",
};

type Sent = Writing & { sessionId: string };

/** By message, in the order of sending. The box gives back a message's text alone, without its files and mentions. */
const sentWritings = ofBox(new Map<string, Sent>());
/** What isn't known was sent before all others. */
const rankOf = (writing: Writing): number => Array.from<Writing>(sentWritings.values()).indexOf(writing);

const joined = (writings: readonly Writing[]): string =>
  writings.map(({ input }) => input).reduce(appendBelow, '');

/** What the field holds below these. Null when they no longer stand at its top. */
function textBelow(writings: readonly Writing[], input: string): string | null {
  const top = `${joined(writings).trimEnd()}\n\n`;
  if (input === joined(writings)) return '';
  return input.startsWith(top) ? input.slice(top.length) : null;
}

/** Tells what has failed in a chat that its user has left. */
const toastOf = (sessionId: string): string => `failed in ${sessionId}`;

export const dismissFailure = (sessionId: string): void =>
  useStore.getState().dismissAppToast(toastOf(sessionId));

function show(sessionId: string): void {
  const { projects, setActive } = useStore.getState();
  const owner = resolveSessionOwner(projects, sessionId);
  if (owner) setActive(owner);
}

export class SentWriting {
  /** What has come back since the last send, in the order in which it was sent. */
  private returned: readonly Writing[] = [];
  /** What is to be done once the session shows a certain thing. */
  private readonly watches = new Set<{ isSo: () => boolean; act: () => void }>();
  private searches = 0;
  /** The messages that the user has taken back from the box. */
  private readonly takenBack = new Set<string>();
  /** It belongs to a routine, and never had a window. */
  private readonly isRun: boolean;

  constructor(private readonly parts: ChatParts) {
    this.isRun = parts.composer.config.place === null;
  }

  start(): () => void {
    const { transcript, stream, composer } = this.parts;
    const look = () => {
      for (const watch of this.watches) if (watch.isSo() && this.watches.delete(watch)) watch.act();
    };
    const stops = [transcript.store, stream.store, composer.writing].map(store => store.subscribe(look));
    return () => {
      for (const stop of stops) stop();
    };
  }

  /** `input` is what the composer held when the user sent it: what has been written since stays there. */
  take(input: string, attachments: ComposerAttachment[], id?: string): Writing {
    const { composer, transcript } = this.parts;
    const { sessionId } = transcript;
    const { agentMentions } = composer.fields;
    this.returned = [];
    composer.removeAttachments(attachments);
    const isShown = shouldClearDraft(input, composer.fields.input);
    const taken = { input, agentMentions: isShown ? agentMentions : [], attachments, sessionId };
    if (id) sentWritings.set(id, taken);
    if (!isShown) return taken;
    composer.setInput('');
    composer.setAgentMentions([]);
    return taken;
  }

  /** Above what the field holds, but in its order among what came back before it. */
  giveBack(writing: Writing, error: string | null): void {
    const { composer } = this.parts;
    composer.leaveHistory();
    composer.changeWriting(held => {
      const rest = textBelow(this.returned, held.input);
      this.returned = [writing, ...(rest === null ? [] : this.returned)].sort(
        (a, b) => rankOf(a) - rankOf(b),
      );
      return joinWritings(
        { ...writing, input: joined(this.returned) },
        { ...held, input: rest ?? held.input },
      );
    });
    if (error) this.report(error);
  }

  /** A message that waited on the box, with its words if they are wanted again: once, however often that was tried. */
  takeBack({ id, attachmentCount }: InboxItem, input: string | undefined): void {
    if (this.takenBack.has(id)) return;
    this.takenBack.add(id);
    if (!input) return;
    // The box gives a command an id of its own. Other words may have been sent from another device, with other files.
    const isCommand = (sent: Sent) =>
      input.startsWith('/') &&
      sent.sessionId === this.parts.transcript.sessionId &&
      promptText(sent.input, sent.attachments) === input &&
      splitSendableAttachments(sent.attachments).media.length === attachmentCount &&
      !this.returned.includes(sent);
    const sent = sentWritings.get(id) ?? [...sentWritings.values()].findLast(isCommand);
    this.giveBack(sent ?? { ...NO_WRITING, input }, sent || !attachmentCount ? null : WITHOUT_FILES);
  }

  /** The call that carried the writing has failed. `row` stands for it while nobody knows whether it has arrived. */
  recover(writing: Writing, error: unknown, trace: Trace, row: PendingMessage): void {
    const { composer, stream, transcript } = this.parts;
    const hasArrived = () =>
      this.takenBack.has(row.id) || trace(transcript.messages ?? [], stream.fields.inboxItems);
    const refusal = isUnanswered(error) ? null : failureText(error, NOT_SENT);
    if (hasArrived()) {
      // An agent may work on it all the same, or its turn have said more.
      const { running, sendError } = stream.fields;
      if (refusal && !this.takenBack.has(row.id) && !running && !sendError) this.report(refusal);
      return;
    }
    const comeBack = () => {
      this.giveBack(writing, refusal);
      this.watches.add({ isSo: hasArrived, act: () => this.takeOut(writing) });
    };
    if (refusal) {
      comeBack();
      return;
    }
    this.searches += 1;
    stream.setSendError(MAY_HAVE_ARRIVED);
    const found = searchBox(transcript.sessionId, trace, row, verdict => {
      this.searches -= 1;
      if (this.searches === 0) this.withdraw(MAY_HAVE_ARRIVED);
      if (verdict === 'arrived' || hasArrived()) return transcript.scheduleRefetch();
      // The box may have put a command in other words.
      const isCommand = planPrompt(row.text, composer.fields.commands).kind === 'command';
      comeBack();
      this.complain(VERDICT_TEXT[isCommand ? 'unknown' : verdict], hasArrived);
    });
    this.watches.add({ isSo: hasArrived, act: found });
  }

  /** Says what has failed, until it turns out that only the box's answer was lost. */
  complain(error: string, isUntrue: () => boolean): void {
    if (isUntrue()) return;
    this.report(error);
    this.watches.add({ isSo: isUntrue, act: () => this.withdraw(error) });
  }

  /** Says what has failed, wherever its user is by now. */
  report(error: string): void {
    const { stream, transcript } = this.parts;
    const { sessionId } = transcript;
    stream.setSendError(error);
    if (transcript.isActive) return;
    const { projects, pushAppToast } = useStore.getState();
    const owner = resolveSessionOwner(projects, sessionId);
    // The words of a chat that was closed are offered elsewhere.
    if (!owner && !this.isRun) return;
    dismissFailure(sessionId);
    const name = owner ? `“${windowAt(projects, owner)?.window.name}”` : "A routine's run";
    pushAppToast({
      id: toastOf(sessionId),
      tone: 'error',
      message: `${name}: ${error}`,
      ttl: null,
      actions: owner ? [{ label: 'Show', leaves: true, onClick: () => show(sessionId) }] : [],
    });
  }

  private withdraw(error: string): void {
    const { stream, transcript } = this.parts;
    if (stream.fields.sendError !== error) return;
    stream.setSendError(null);
    dismissFailure(transcript.sessionId);
  }

  /** It has turned up on the box after all. What the user has changed or sent again is theirs. */
  private takeOut(writing: Writing): void {
    const { composer } = this.parts;
    const rest = textBelow(this.returned, composer.fields.input);
    if (rest === null || !this.returned.includes(writing)) return;
    this.returned = this.returned.filter(each => each !== writing);
    composer.setInput(appendBelow(joined(this.returned), rest));
    composer.removeAttachments(writing.attachments);
  }
}
