/** What the agent asks at the end of its transcript: its questions, and whether to carry out its plan. */
import { useMemo, useState } from 'react';
import { useStore as useStoreOf } from 'zustand';
import type { QuestionRequest } from '../../../shared/chat.ts';
import type { HandoffRecord } from '../../../shared/handoff.ts';
import { useActiveModel } from '../../composer/model-choice.ts';
import { boxApi } from '../../foundation/api.ts';
import { ErrorBoundary } from '../../foundation/kit/error-boundary.tsx';
import { useModelCatalog } from '../../foundation/model-catalog.ts';
import { readSavedDelegateModel, writeSavedDelegateModel } from '../../foundation/preferences.ts';
import { useStore } from '../../foundation/store/store.ts';
import { useModelsPicker } from '../../models/picker-view.ts';
import type { ChatParts } from '../chat-parts.ts';
import { HandoffTailCards } from '../handoff/late-views.ts';
import type { SentWriting } from '../send/sent-writing.ts';
import { CardArea } from './card-area.tsx';
import { PlanActions } from './plan-actions.ts';
import { DELEGATE_CAP, PlanCard } from './plan-card.tsx';
import { QuestionCard } from './question-card.tsx';
import { makeQuestionRejectHandler, makeQuestionReplyHandler } from './replies.ts';
import styles from './tail-cards.module.css';
import { useWordsOfGoneRequests } from './written-answers.ts';

interface TailCardsProps {
  parts: ChatParts;
}

/**
 * With no records the comparison gives false, which React draws as nothing, so no empty CardArea
 * is left behind.
 */
export const PinnedHandoffs = ({ parts, records }: TailCardsProps & { records: HandoffRecord[] }) =>
  records.length > 0 && (
    <CardArea inputRef={parts.composer.inputRef}>
      <ErrorBoundary data={records}>
        <HandoffTailCards records={records} />
      </ErrorBoundary>
    </CardArea>
  );

/**
 * Plans come in the same list and are left out here, since PlanQuestion shows them. The filter
 * stands outside the selector because it makes a new array on each call, which the store's hook
 * would take for a change.
 */
export function QuestionCards({ parts: { stream, composer } }: TailCardsProps) {
  // At once: a letter that comes before the next frame would still reach a card whose words have gone.
  const questions = useStoreOf(stream.store, fields => fields.questions).filter(({ plan }) => !plan);
  // This has to run even when there is no card to draw: a list that goes from one question to none
  // is just when written words must move to the composer. It watches the whole list of the stream,
  // so it serves the plan's card too.
  useWordsOfGoneRequests(stream, composer);
  const { reply, reject } = useMemo(
    () => ({
      reply: makeQuestionReplyHandler({ stream }),
      reject: makeQuestionRejectHandler({ stream }),
    }),
    [stream],
  );
  // The key is the request's id, so when the first of two questions goes, the second keeps its
  // card and what that card holds.
  return (
    questions.length > 0 && (
      <CardArea inputRef={composer.inputRef} className={styles.cards}>
        {questions.map(question => (
          <ErrorBoundary key={question.id} data={[question]}>
            <QuestionCard
              request={question}
              onReply={answers => void reply(question, answers)}
              onReject={() => void reject(question)}
            />
          </ErrorBoundary>
        ))}
      </CardArea>
    )
  );
}

interface PlanQuestionProps extends TailCardsProps {
  writing: Pick<SentWriting, 'giveBack' | 'recover'>;
}

/** One plan at a time. */
export function PlanQuestion({ parts, writing }: PlanQuestionProps) {
  // Of [question, plan A, plan B] this gives plan A; plan B has its turn once A has left the list.
  // `find` returns the stored object itself, so it can stand in the selector.
  const question = useStoreOf(parts.stream.store, ({ questions }) => questions.find(({ plan }) => plan));
  // Made above the keyed CardArea, so it outlasts a change of plan. A new `parts` or `writing`
  // object replaces it, and with it the store from which Plan reads `busy`.
  const actions = useMemo(() => new PlanActions(parts, writing), [parts, writing]);
  // The key makes the next plan mount afresh, so its Plan reads the remembered model again.
  return (
    question && (
      <CardArea key={question.id} inputRef={parts.composer.inputRef}>
        <ErrorBoundary data={[question]}>
          <Plan question={question} parts={parts} actions={actions} />
        </ErrorBoundary>
      </CardArea>
    )
  );
}

interface PlanProps extends TailCardsProps {
  question: QuestionRequest;
  actions: PlanActions;
}

function Plan({ question, parts: { transcript, composer }, actions }: PlanProps) {
  // Plans of one project share the remembered model. Without a place, the session's id is the key,
  // and the choice counts for that session alone.
  const projectKey = composer.config.place?.project ?? transcript.sessionId;
  const [remembered, setRemembered] = useState(() => readSavedDelegateModel(projectKey));
  const { models, defaultModel } = useModelCatalog();
  const { delegateGroups } = useModelsPicker(models);
  // An override of the session goes before the catalogue's default. The same value goes to the
  // card and to buildHere.
  const sessionModel = useStoreOf(composer.model.store, fields => fields.modelOverride) ?? defaultModel;
  const buildModelName = useActiveModel(composer.model)?.name ?? '';
  const busy = useStoreOf(actions.store, fields => fields.busy);
  // Counts the running jobs of the whole store, whichever session they belong to. The selector
  // gives a boolean, so a job's update draws this again only if the cap is reached or left.
  const atDelegateCap = useStore(
    ({ jobs }) => Object.values(jobs).filter(({ status }) => status === 'running').length >= DELEGATE_CAP,
  );
  // PlanQuestion picks only requests that have a plan, so it is there. Its `pageUrl` may not be:
  // onOpenInBrowser counts on the card to call it only when there is one.
  const plan = question.plan!;
  return (
    <PlanCard
      questionId={question.id}
      data={plan}
      models={delegateGroups}
      remembered={remembered}
      sessionModel={sessionModel}
      buildModelName={buildModelName}
      atDelegateCap={atDelegateCap}
      busy={busy}
      onBuildHere={feedback => void actions.buildHere(question, feedback, sessionModel)}
      onSendFeedback={feedback => void actions.sendFeedback(question, feedback)}
      onStartDelegate={(model, feedback) => void actions.startDelegate(question, feedback, model)}
      onRememberDelegateModel={model => {
        // Saved for later mounts, and set as state for this one, which does not read the saved
        // value again.
        writeSavedDelegateModel(projectKey, model);
        setRemembered(model);
      }}
      planUrl={plan.pageUrl}
      onOpenInBrowser={() => void boxApi().openExternal(plan.pageUrl!)}
    />
  );
}
