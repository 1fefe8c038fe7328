/** What the user makes of the agent's plan: has it built, sends it back, or hands it to a background job. */
import { createStore } from 'zustand/vanilla';
import type { ModelSelection, PromptOptions, QuestionRequest } from '../../../shared/chat.ts';
import type { ModelRef } from '../../../shared/config.ts';
import { sendPrompt } from '../../composer/send-prompt.ts';
import { NO_WRITING } from '../../composer/writing.ts';
import { startJob } from '../../foundation/start-job.ts';
import { takeWriting, writtenAt } from '../../foundation/writing.ts';
import { failureText } from '../../rules/failures.ts';
import { beginAction } from '../../stream/action-errors.ts';
import type { ChatParts } from '../chat-parts.ts';
import { mintMessageId } from '../send/pending-rules.ts';
import { lacksPlanAgent, PLAN_AGENT_UNKNOWN, traceOfPrompt } from '../send/prompt.ts';
import type { SentWriting } from '../send/sent-writing.ts';
import { makeQuestionReplyHandler } from './replies.ts';
import { answerPlace } from './written-answers.ts';

export type PlanAction = 'build' | 'feedback' | 'delegate';

const LAPSED = "The plan no longer waits for an answer. What wasn't sent is back in the composer.";

/** What the agent, or a job, is told to do. */
function promptToBuild({ plan }: QuestionRequest, feedback: string): string {
  const text = plan?.text ?? '';
  return feedback.trim() ? `${text}\n\n${feedback.trim()}` : text;
}

export class PlanActions {
  /** One at a time for the whole session. */
  readonly store = createStore<{ busy: PlanAction | null }>(() => ({ busy: null }));
  private readonly reply;
  /** The last answer to each plan, until its text has gone back to the composer. */
  private readonly answers = new Map<string, object>();

  constructor(
    private readonly parts: ChatParts,
    private readonly writing: Pick<SentWriting, 'giveBack' | 'recover'>,
  ) {
    this.reply = makeQuestionReplyHandler(parts);
  }

  buildHere = (question: QuestionRequest, feedback: string, model: ModelSelection | null): Promise<void> =>
    this.act('build', async () => {
      const textOf = (words: string) => promptToBuild(question, words);
      if (!(await this.answer(question, 'Yes', feedback, textOf))) return;
      this.parts.composer.setPlanOn(false);
      await this.prompt(textOf(feedback), { appGenerated: true }, model ?? undefined);
    });

  sendFeedback = (question: QuestionRequest, feedback: string): Promise<void> =>
    this.act('feedback', async () => {
      const isAnswered = await this.answer(question, 'No', feedback, words => words.trim());
      if (!isAnswered || !feedback.trim()) return;
      const { composer } = this.parts;
      if (lacksPlanAgent(composer))
        return this.writing.giveBack({ ...NO_WRITING, input: feedback }, PLAN_AGENT_UNKNOWN);
      const { available, on, agent } = composer.plan;
      await this.prompt(feedback.trim(), {}, undefined, available && on ? agent : undefined);
    });

  /** The question stays: the plan can still be built here, too. */
  startDelegate = (question: QuestionRequest, feedback: string, model: ModelRef | null): Promise<void> =>
    this.act('delegate', async () => {
      const { stream, transcript, composer } = this.parts;
      const tell = beginAction(stream);
      try {
        await startJob({
          prompt: promptToBuild(question, feedback),
          sessionID: transcript.sessionId,
          directory: composer.config.cwd,
          ...(model && { model: { providerID: model.providerID, modelID: model.modelID } }),
        });
      } catch (error) {
        tell(failureText(error));
      }
    });

  /**
   * An answer may arrive although its call fails. The card then goes, but the text that was to follow the answer goes
   * back to the composer.
   */
  private answer(
    question: QuestionRequest,
    choice: 'Yes' | 'No',
    feedback: string,
    textOf: (feedback: string) => string,
  ): Promise<boolean> {
    const own = {};
    this.answers.set(question.id, own);
    const place = answerPlace(question.id);
    const isWritten = writtenAt(place) !== undefined;
    return this.reply(question, [[choice]], () => {
      if (this.answers.get(question.id) !== own) return;
      this.answers.delete(question.id);
      // The user may have written on. A session that was left meanwhile has taken the words to its composer.
      const held = takeWriting<string>(place);
      const input = isWritten && held === undefined ? '' : textOf(held ?? feedback);
      if (input) this.writing.giveBack({ ...NO_WRITING, input }, LAPSED);
    });
  }

  private async act(busy: PlanAction, run: () => Promise<void>): Promise<void> {
    if (this.store.getState().busy) return;
    this.store.setState({ busy });
    await run().finally(() => this.store.setState({ busy: null }));
  }

  /** The card is gone by now, so what can't be sent goes to the composer. */
  private async prompt(text: string, options: PromptOptions, model?: ModelSelection, agent?: string) {
    const { sessionId } = this.parts.transcript;
    const messageID = mintMessageId();
    try {
      await sendPrompt({ sessionId, text, model, agent, messageID, ...options });
    } catch (error) {
      const row = { id: messageID, text, delivery: 'steer', attachmentCount: 0 } as const;
      this.writing.recover({ ...NO_WRITING, input: text }, error, traceOfPrompt(messageID), row);
    }
  }
}
