/** The agent's form of questions, each with options and a field for an answer of one's own. */
import { CircleQuestionMark } from 'lucide-react';
import type { KeyboardEvent } from 'react';
import type { QuestionPrompt, QuestionRequest } from '../../../shared/chat.ts';
import { Button } from '../../foundation/kit/buttons.tsx';
import { classes } from '../../foundation/kit/classes.ts';
import { Choice, Field } from '../../foundation/kit/form.tsx';
import { renderHintSegments } from '../../foundation/kit/hint-segments.tsx';
import { Pill } from '../../foundation/kit/labels.tsx';
import { useWriting } from '../../foundation/writing.ts';
import { listOf } from '../../rules/values.ts';
import { AskCardShell, EnterSign } from './ask-card-shell.tsx';
import styles from './question-card.module.css';
import { buildQuestionAnswers, canSubmitQuestion, parseRecommended } from './questions.ts';
import { type AnswerDraft, answerPlace, chosenBefore } from './written-answers.ts';

/**
 * The lists given to onReply stand in the order of the questions, one for each, since the agent
 * has nothing else to match them by.
 */
interface QuestionCardProps {
  request: QuestionRequest;
  onReply: (answers: string[][]) => void;
  onReject: () => void;
}

/** Where only one option can be right, the agent's own advice is chosen already. */
function firstChoice({ multiple, options }: QuestionPrompt): ReadonlySet<string> {
  // Advice is left unchosen where several options may be picked. For "90 days" and "Until it is
  // through (Recommended)" in a single choice, the second is found; if several are marked, the
  // first one wins.
  const advised = multiple
    ? undefined
    : listOf(options).find(({ label }) => parseRecommended(label).recommended);
  // A set made from undefined is empty, which covers both no advice and a multiple choice. The
  // label keeps its marker, because the checked state and the answer both use it as it came.
  return new Set(advised && [advised.label]);
}

/**
 * Returns a new set and leaves `held` alone, since that one is part of the draft in the writing
 * store.
 */
function choose({ multiple }: QuestionPrompt, held: ReadonlySet<string>, label: string): ReadonlySet<string> {
  if (!multiple) return new Set([label]);
  const next = new Set(held);
  // Deleting tells whether the label was there, so one line toggles it. A label added again goes
  // to the end, and that order is kept in the answer: Finance clicked before Support is sent
  // first.
  if (!next.delete(label)) next.add(label);
  return next;
}

/**
 * The draft in the writing store is the single source for what is checked, typed, counted and
 * sent. Children report a change, the card writes a whole new draft, and the answers are derived
 * again on the next draw.
 */
export function QuestionCard({ request, onReply, onReject }: QuestionCardProps) {
  // Questions that aren't a list must not break the card, or the user couldn't dismiss it.
  const questions = listOf(request.questions);
  // An earlier choice for the same request goes before the agent's advice, so a question asked
  // again keeps what the user picked. Both arrays need an entry for each question, because `with`
  // throws for an index out of range.
  const { value, change: setDraft } = useWriting<AnswerDraft>(answerPlace(request.id), {
    chosen: chosenBefore.get(request.id) ?? questions.map(firstChoice),
    typed: questions.map(() => ''),
  });
  const { chosen, typed } = value;
  const answers = buildQuestionAnswers(chosen, typed);
  const canSubmit = canSubmitQuestion(chosen, typed);
  // A single question lends its header and text to the card itself, and Question then leaves out
  // its own heading and number.
  const only = questions.length === 1 ? questions[0] : undefined;

  const submit = () => onReply(answers);
  /**
   * The key that the button shows works in all fields of the card. Buttons take it themselves, and the card as a whole
   * has the focus from an Enter that may have been meant for a message.
   */
  const onKeyDown = (event: KeyboardEvent) => {
    const { key, shiftKey, nativeEvent, target, currentTarget } = event;
    if (key !== 'Enter' || shiftKey || nativeEvent.isComposing) return;
    if (target === currentTarget || target instanceof HTMLButtonElement) return;
    // Enter is taken from the field even when an answer is still missing; it then simply does
    // nothing.
    event.preventDefault();
    if (canSubmit) submit();
  };

  // Each change replaces one entry and carries the other half of the draft over, so picking an
  // option keeps the typed text and typing keeps the options. The counter looks at the finished
  // answers, where blanks don't count: three questions with only the first one advised show "1 of
  // 3 answered".
  return (
    <AskCardShell
      badge={<CircleQuestionMark size={16} />}
      tone="accent"
      title={only?.header || 'Question'}
      subtitle={only?.question}
      onKeyDown={onKeyDown}
      body={
        // A form of its own keeps the options of two cards apart.
        <form className={styles.questions} onSubmit={event => event.preventDefault()}>
          {questions.map((question, at) => (
            <Question
              key={at}
              at={at}
              question={question}
              isOnly={question === only}
              chosen={chosen[at]!}
              typed={typed[at]!}
              onChoose={label =>
                setDraft({ chosen: chosen.with(at, choose(question, chosen[at]!, label)), typed })
              }
              onType={text => setDraft({ chosen, typed: typed.with(at, text) })}
            />
          ))}
        </form>
      }
      actions={
        <>
          <Button tone="primary" disabled={!canSubmit} onClick={submit}>
            Submit
            <EnterSign />
          </Button>
          {questions.length > 1 && (
            <span className={styles.count}>
              {answers.filter(({ length }) => length > 0).length} of {questions.length} answered
            </span>
          )}
        </>
      }
      lastAction={
        <Button tone="ghost" title="Dismiss this question" onClick={onReject}>
          Dismiss
        </Button>
      }
    />
  );
}

interface QuestionProps {
  at: number;
  question: QuestionPrompt;
  isOnly: boolean;
  chosen: ReadonlySet<string>;
  typed: string;
  onChoose: (label: string) => void;
  onType: (text: string) => void;
}

/**
 * Keeps no state. A typed answer stands beside the chosen options instead of clearing them, also
 * in a single choice, so both can be sent together.
 */
function Question({ at, question, isOnly, chosen, typed, onChoose, onType }: QuestionProps) {
  const { header, question: text, multiple, options } = question;
  return (
    <fieldset className={styles.question} aria-label={text}>
      {!isOnly && (
        <div className={styles.asked}>
          <span className={styles.number}>{at + 1}</span>
          <div>
            <b>{header}</b>
            <p>{renderHintSegments(text)}</p>
          </div>
        </div>
      )}
      {listOf(options).map(({ label, description }, index) => {
        // Only the text on show loses the marker. Checking and choosing go by the raw label, which
        // is the one the draft holds.
        const shown = parseRecommended(label);
        // Radios with one name exclude each other within their form, so the question's index is
        // enough to keep the questions of a card apart.
        return (
          <Choice
            key={index}
            className={classes(styles.option, chosen.has(label) && styles.chosen)}
            title={description}
            type={multiple ? 'checkbox' : 'radio'}
            name={`q-${at}`}
            checked={chosen.has(label)}
            onChange={() => onChoose(label)}
          >
            <span>{renderHintSegments(shown.text)}</span>
            {shown.recommended && <Pill tone="ok">Recommended</Pill>}
          </Choice>
        );
      })}
      <div className={styles.own}>
        <Field
          mono={false}
          ariaLabel={`Your own answer: ${text}`}
          placeholder="Or type your own answer…"
          value={typed}
          onChange={event => onType(event.target.value)}
        />
      </div>
    </fieldset>
  );
}
