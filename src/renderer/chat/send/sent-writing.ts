/**
 * What the user sends leaves the composer at once, and comes back when it couldn't be sent. A line that breaks may
 * have carried it over before it broke: then it comes back only when the box doesn't have it.
 */
import { appendBelow, joinWritings, NO_WRITING, type Writing } from '../../composer/writing.ts';
import type { ComposerAttachment } from '../../foundation/store/state.ts';
import { useStore } from '../../foundation/store/store.ts';
import { failureText, isUnanswered } from '../../rules/failures.ts';
import { resolveSessionOwner, windowAt } from '../../rules/place.ts';
import type { ChatParts } from '../chat-parts.ts';
import { type PendingMessage, shouldClearDraft } from './pending-rules.ts';
import { searchBox, type Trace } from './unanswered.ts';

export const NOT_SENT = "Couldn't send the message";
const MAY_HAVE_ARRIVED =
  "No answer from your box. The message may have arrived; if it hasn't, it comes back here.";
const VERDICT_TEXT = {
  missing: `${NOT_SENT}: it didn't reach your box`,
  unknown: "Your box can't tell whether the message arrived. Check before you send it again.",
};

const joined = (texts: readonly string[]): string => texts.reduce(appendBelow, '');

/** What the field holds below these texts. Null when they no longer stand at its top. */
function textBelow(texts: readonly string[], input: string): string | null {
  const top = `${joined(texts).trimEnd()}\n\n`;
  if (input === joined(texts)) return '';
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
  /** The texts that have come back since the last send, in their order. */
  private returned: readonly string[] = [];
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
    const { transcript, stream } = this.parts;
    const look = () => {
      for (const watch of this.watches) if (watch.isSo() && this.watches.delete(watch)) watch.act();
    };
    const stops = [transcript.store.subscribe(look), stream.store.subscribe(look)];
    return () => {
      for (const stop of stops) stop();
    };
  }

  /** `input` is what the composer held when the user sent it: what has been written since stays there. */
  take(input: string, attachments: ComposerAttachment[]): Writing {
    const { composer } = this.parts;
    const { agentMentions } = composer.fields;
    this.returned = [];
    composer.removeAttachments(attachments);
    if (!shouldClearDraft(input, composer.fields.input)) return { input, agentMentions: [], attachments };
    composer.setInput('');
    composer.setAgentMentions([]);
    return { input, agentMentions, attachments };
  }

  /** Above what the field holds, but below what came back before it. */
  giveBack(writing: Writing, error: string | null): void {
    const { composer } = this.parts;
    composer.leaveHistory();
    composer.changeWriting(held => {
      const rest = textBelow(this.returned, held.input);
      this.returned = [...(rest === null ? [] : this.returned), writing.input];
      return joinWritings(
        { ...writing, input: joined(this.returned) },
        { ...held, input: rest ?? held.input },
      );
    });
    if (error) this.report(error);
  }

  /** A message that waited on the box, with its words if they are wanted again: once, however often that was tried. */
  takeBack(id: string, input: string | undefined): void {
    if (this.takenBack.has(id)) return;
    this.takenBack.add(id);
    if (input) this.giveBack({ ...NO_WRITING, input }, null);
  }

  /** The call that carried the writing has failed. `row` stands for it while nobody knows whether it has arrived. */
  recover(writing: Writing, error: unknown, trace: Trace, row: PendingMessage): void {
    const { stream, transcript } = this.parts;
    const hasArrived = () =>
      this.takenBack.has(row.id) || trace(transcript.messages ?? [], stream.fields.inboxItems);
    if (hasArrived()) return;
    if (!isUnanswered(error)) {
      this.giveBack(writing, failureText(error, NOT_SENT));
      return;
    }
    this.searches += 1;
    stream.setSendError(MAY_HAVE_ARRIVED);
    const found = searchBox(transcript.sessionId, trace, row, verdict => {
      this.searches -= 1;
      if (this.searches === 0) this.withdraw(MAY_HAVE_ARRIVED);
      if (verdict === 'arrived' || hasArrived()) return transcript.scheduleRefetch();
      this.giveBack(writing, null);
      this.complain(VERDICT_TEXT[verdict], hasArrived);
      this.watches.add({ isSo: hasArrived, act: () => this.takeOut(writing) });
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
  private takeOut({ input, attachments }: Writing): void {
    const { composer } = this.parts;
    const rest = textBelow(this.returned, composer.fields.input);
    if (rest === null || !this.returned.includes(input)) return;
    this.returned = this.returned.toSpliced(this.returned.indexOf(input), 1);
    composer.setInput(joined([...this.returned, rest]));
    composer.removeAttachments(attachments);
  }
}
