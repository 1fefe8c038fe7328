/** What the agent has planned, and the three ways on. */
import { ArrowUpRight, ChevronDown, DraftingCompass, Link, Send } from 'lucide-react';
import { type KeyboardEvent, useRef, useState } from 'react';
import type { PlanProposal } from '../../../shared/chat.ts';
import type { ModelRef } from '../../../shared/config.ts';
import { Button, SplitButton } from '../../foundation/kit/buttons.tsx';
import { Field } from '../../foundation/kit/form.tsx';
import { useWriting } from '../../foundation/writing.ts';
import { ModelMenu } from '../../models/model-menu.tsx';
import { signsWrittenOut } from '../../rules/direction-signs.ts';
import { countOf } from '../../rules/format.ts';
import {
  type ModelGroups,
  modelKey,
  resolveDelegateModel,
  selectionKey,
  shortModelName,
} from '../../rules/models.ts';
import { AskCardShell } from './ask-card-shell.tsx';
import type { PlanAction } from './plan-actions.ts';
import styles from './plan-card.module.css';
import { answerPlace } from './written-answers.ts';

/** So many background jobs may run at once, all sessions together. */
export const DELEGATE_CAP = 5;

/**
 * The card keeps nothing but the menu's open state to itself. Feedback lives in the shared writing
 * store, and what the user decides leaves through the callbacks.
 */
interface PlanCardProps {
  questionId: string;
  data: PlanProposal;
  /** Those that may carry the plan out in the background. Null while they load. */
  models: ModelGroups | null;
  /** What was chosen for the project's last job. */
  remembered: ModelRef | null;
  /**
   * Handed to resolveDelegateModel together with `remembered`, as the session's side of that
   * choice.
   */
  sessionModel: ModelRef | null;
  buildModelName: string;
  atDelegateCap: boolean;
  /**
   * Null while nothing runs. Any action blocks all three ways on, and the one it names shows
   * itself as loading.
   */
  busy: PlanAction | null;
  onBuildHere: (feedback: string) => void;
  onSendFeedback: (feedback: string) => void;
  onStartDelegate: (model: ModelRef | null, feedback: string) => void;
  onRememberDelegateModel: (model: ModelRef | null) => void;
  /**
   * Without it neither the written-out address nor the "Open page" button is drawn.
   */
  planUrl?: string;
  onOpenInBrowser: () => void;
}

/**
 * A count of zero and a missing one both give an empty string, which the subtitle filters out.
 * With 1 step and no file count it reads "Ready to build · GPT · 1 step", with no stray separator.
 */
const sizeOf = (count: number | undefined, one: string) => (count ? countOf(count, one) : '');

/**
 * Falls back in steps: "model" when none is resolved, the bare model ID while the groups load or
 * when no entry matches, and otherwise the short name of the entry found.
 */
function modelLabel(model: ModelRef | null, groups: ModelGroups | null): string {
  if (!model) return 'model';
  const key = selectionKey(model);
  // Each group is a pair with its models second, so the pairs are flattened before the search. The
  // keys of the reference and of the listed model must have the same form for this to match.
  const found = groups?.flatMap(([, models]) => models).find(each => modelKey(each) === key);
  return shortModelName(found?.name) ?? model.modelID;
}

/**
 * Typed feedback goes to the callbacks untrimmed; PlanActions trims it and joins it to the plan
 * where a prompt is built. While an action runs the field stays editable, but a second action
 * can't be started from here.
 */
export function PlanCard({
  questionId,
  data,
  models,
  remembered,
  sessionModel,
  buildModelName,
  atDelegateCap,
  busy,
  onBuildHere,
  onSendFeedback,
  onStartDelegate,
  onRememberDelegateModel,
  planUrl,
  onOpenInBrowser,
}: PlanCardProps) {
  // The place must be the one that PlanActions.answer looks at under the question's id. That is
  // how words typed after a failed answer are still found when the question lapses, and why they
  // outlast this component.
  const { value: feedback, change: setFeedback } = useWriting(answerPlace(questionId), '');
  const [menuOpen, setMenuOpen] = useState(false);
  const modelSegment = useRef<HTMLButtonElement>(null);
  // A remembered model may be missing from the list. In that case the job can still run on the
  // session's model, and the label, the accent and the click below all use this one result.
  const { model, overridden } = resolveDelegateModel({ remembered, session: sessionModel }, models);
  // Blank feedback can't be sent by itself, whereas building and delegating accept it and then
  // pass on the plan's text alone.
  const canSend = !busy && feedback.trim() !== '';
  // Left undefined below the cap so that `??` picks the ordinary titles. At the cap it explains on
  // both halves of the split button why they are disabled.
  const full = atDelegateCap ? `Too many background jobs running (${DELEGATE_CAP})` : undefined;

  // An Enter that only confirms a composed character must not send. The check of canSend keeps the
  // key to the same rule as the Send button, so blank text or a running action stops both.
  const sendByKey = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' || event.nativeEvent.isComposing || !canSend) return;
    // The card goes at once: the key would still write a new line in the composer, which has the focus then.
    event.preventDefault();
    onSendFeedback(feedback);
  };

  // The model menu is mounted only while open and anchored to the right half of the split button.
  // It gets a model as override only when that differs from the default, so otherwise the row
  // "Same as this session" stands for the choice.
  return (
    <AskCardShell
      badge={<DraftingCompass size={16} />}
      tone="accent"
      title={data.title}
      subtitle={['Ready to build', buildModelName, sizeOf(data.steps, 'step'), sizeOf(data.files, 'file')]
        .filter(Boolean)
        .join(' · ')}
      body={
        <div className={styles.feedback}>
          <Field
            mono={false}
            ariaLabel="Feedback on the plan"
            placeholder="Anything to change before we start?"
            leading={<Send size={14} />}
            value={feedback}
            onChange={event => setFeedback(event.target.value)}
            onKeyDown={sendByKey}
          />
          <Button
            tone="ghost"
            size="sm"
            hook={`brelo-plan-send-feedback ${styles.send}`}
            title="Send feedback"
            disabled={!canSend}
            loading={busy === 'feedback'}
            onClick={() => onSendFeedback(feedback)}
          >
            <Send size={12} />
            Send
          </Button>
          {planUrl && (
            <p className={styles.page} title={planUrl}>
              <Link size={12} />
              <span>{signsWrittenOut(planUrl)}</span>
            </p>
          )}
        </div>
      }
      actions={
        <>
          <Button
            tone="primary"
            disabled={busy !== null}
            loading={busy === 'build'}
            onClick={() => onBuildHere(feedback)}
          >
            Build here
          </Button>
          <SplitButton
            left="Delegate"
            leftHook="brelo-plan-delegate-btn"
            leftTitle={full ?? 'Start a background job in its own worktree'}
            onLeftClick={() => onStartDelegate(model, feedback)}
            right={
              <>
                <span className={styles.model}>{modelLabel(model, models)}</span>
                <ChevronDown size={12} />
              </>
            }
            rightHook="brelo-plan-delegate-model-btn"
            rightTitle={full ?? 'Model this background job will run on'}
            rightAccent={overridden}
            rightExpanded={menuOpen}
            rightBtnRef={modelSegment}
            onRightClick={() => setMenuOpen(!menuOpen)}
            disabled={busy !== null || atDelegateCap}
            loading={busy === 'delegate' || models === null}
          />
          {menuOpen && (
            <ModelMenu
              open
              anchorRef={modelSegment}
              groups={models}
              modelOverride={overridden ? model : null}
              defaultModel={null}
              defaultRow={{ label: 'Same as this session', sub: buildModelName }}
              onSelect={onRememberDelegateModel}
              onClose={() => setMenuOpen(false)}
            />
          )}
        </>
      }
      lastAction={
        planUrl && (
          <Button
            tone="ghost"
            hook="brelo-plan-open-page"
            title="Open the published plan page"
            onClick={onOpenInBrowser}
          >
            Open page
            <ArrowUpRight size={14} />
          </Button>
        )
      }
    />
  );
}
