/**
 * What the user sends leaves the composer at once, and comes back when it couldn't be sent. A line that breaks may
 * have carried a prompt over before it broke: where the box shows it after all, it leaves the composer again.
 */
import type { ComposerController } from '../../composer/controller.ts';
import type { AgentMention } from '../../composer/typeahead.ts';
import type { ComposerAttachment } from '../../foundation/store/state.ts';
import type { SessionStream } from '../../stream/session-stream.ts';
import type { TranscriptState } from '../../stream/transcript.ts';
import { appendBelow } from '../handoff/handoff.ts';
import { shouldClearDraft } from './pending-rules.ts';

/** What one open session is made of. */
export interface ChatParts {
  transcript: TranscriptState;
  stream: SessionStream;
  composer: ComposerController;
}

export interface Draft {
  input: string;
  agentMentions: AgentMention[];
  attachments: ComposerAttachment[];
}

interface Returned {
  draft: Draft;
  hasArrived: () => boolean;
}

const textOf = (returned: readonly Returned[]): string =>
  returned.reduce((text, { draft }) => appendBelow(text, draft.input), '');

export class Drafts {
  /** What stands in the composer again, and has not been touched there. */
  private returned: readonly Returned[] = [];
  private complaint: { error: string; isUntrue: () => boolean } | null = null;

  constructor(private readonly parts: ChatParts) {}

  start(): () => void {
    const { transcript, stream } = this.parts;
    const look = () => {
      if (this.returned.length > 0) this.dropArrived();
      if (this.complaint?.isUntrue()) this.withdrawComplaint(this.complaint.error);
    };
    const stops = [transcript.store.subscribe(look), stream.store.subscribe(look)];
    return () => {
      for (const stop of stops) stop();
    };
  }

  /** `input` is what the composer held when the user sent it: what has been written since stays there. */
  take(input: string, attachments: ComposerAttachment[]): Draft {
    const { composer } = this.parts;
    const { agentMentions } = composer.fields;
    this.returned = [];
    composer.removeAttachments(attachments);
    if (!shouldClearDraft(input, composer.fields.input)) return { input, agentMentions: [], attachments };
    composer.setInput('');
    composer.setAgentMentions([]);
    return { input, agentMentions, attachments };
  }

  /** `hasArrived` tells whether the box has it all the same. */
  giveBack(draft: Draft, error: string | null, hasArrived: () => boolean): void {
    if (hasArrived()) return;
    const { composer } = this.parts;
    const { input, agentMentions } = composer.fields;
    const isUntouched = input === textOf(this.returned);
    composer.setAttachments(held => [...draft.attachments, ...held]);
    if (isUntouched || !input) {
      this.returned = [...(isUntouched ? this.returned : []), { draft, hasArrived }];
      composer.setInput(textOf(this.returned));
      composer.setAgentMentions([...agentMentions, ...draft.agentMentions]);
    }
    if (error) this.complain(error, hasArrived);
  }

  /** Says what has failed, until it turns out that only the box's answer was lost. */
  complain(error: string, isUntrue: () => boolean): void {
    if (isUntrue()) return;
    this.complaint = { error, isUntrue };
    this.parts.stream.setSendError(error);
  }

  private withdrawComplaint(error: string): void {
    const { stream } = this.parts;
    this.complaint = null;
    if (stream.fields.sendError === error) stream.setSendError(null);
  }

  private dropArrived(): void {
    const { composer } = this.parts;
    const arrived = this.returned.filter(({ hasArrived }) => hasArrived());
    if (arrived.length === 0) return;
    const isUntouched = composer.fields.input === textOf(this.returned);
    const left = this.returned.filter(each => !arrived.includes(each));
    this.returned = isUntouched ? left : [];
    if (isUntouched) composer.setInput(textOf(left));
    composer.removeAttachments(arrived.flatMap(({ draft }) => draft.attachments));
  }
}
