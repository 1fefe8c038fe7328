/*
 * Shows a radio group whose choice is held locally until Apply is pressed, with a question in
 * between where confirmText returns one. The saved value comes from the parent and the pending one
 * lives here. Apply either opens the question or calls onApply at once, and a new saved value
 * resets the whole state. When a save fails the saved value stays the same, so the choice remains
 * ready for another try.
 */
import { type ReactNode, useEffect, useId, useRef, useState } from 'react';
import { Button } from '../../foundation/kit/buttons.tsx';
import { Caps, Help, Line } from '../page-parts.tsx';
import type { Option } from './choices.ts';
import styles from './knowledge.module.css';

const BUSY_TITLE = 'Saving — wait for it to finish.';

interface RadioGroupProps {
  label: string;
  options: readonly Option[];
  value: string;
  /** Why some choices are disabled. */
  note?: string | null;
  onSelect: (value: string) => void;
  footer: ReactNode;
}

function RadioGroup({ label, options, value, note, onSelect, footer }: RadioGroupProps) {
  // Serves as the radios' shared name and as the prefix of the description ids, so that groups
  // with the same options on one page don't interfere.
  const id = useId();
  return (
    <div
      className={styles.choices}
      role="radiogroup"
      aria-label={label}
      style={{ gridRow: `span ${options.length + 2}` }}
    >
      <Caps>{label}</Caps>
      {options.map(option => (
        <label key={option.value} className={styles.choice}>
          <input
            type="radio"
            name={id}
            checked={option.value === value}
            disabled={option.disabled}
            aria-label={option.label}
            aria-describedby={option.disabled && note ? `${id}-note` : `${id}-${option.value}`}
            onChange={() => onSelect(option.value)}
          />
          {option.label}
          <small id={`${id}-${option.value}`}>{option.description}</small>
        </label>
      ))}
      <div className={styles.footer}>
        {footer}
        {note && (
          <Help id={`${id}-note`} tone="warn">
            {note}
          </Help>
        )}
      </div>
    </div>
  );
}

interface PendingGroupProps extends Pick<RadioGroupProps, 'label' | 'options' | 'note'> {
  saved: string;
  busy: boolean;
  /** What to ask before this choice is applied, if anything. */
  confirmText: (pending: string) => string | null;
  onApply: (value: string) => void;
}

/** Choices that count only once they are applied. */
export function PendingGroup({ saved, busy, confirmText, onApply, ...group }: PendingGroupProps) {
  const [choice, setChoice] = useState({ from: saved, pending: saved, asking: false });
  // Setting state while rendering makes React render again before anything is shown, so a choice
  // made against an older saved value is never seen. It settles after one pass, since `from` then
  // equals `saved`.
  if (choice.from !== saved) setChoice({ from: saved, pending: saved, asking: false });
  const { pending, asking } = choice;
  const applyButton = useRef<HTMLButtonElement>(null);
  const confirmButton = useRef<HTMLButtonElement>(null);
  const questionId = useId();
  // Moves the focus into the question when it opens, so that Enter confirms and Escape reaches the
  // handler on the fieldset.
  useEffect(() => {
    if (asking) confirmButton.current?.focus();
  }, [asking]);

  const question = confirmText(pending);
  // Busy comes first, as its reason holds whatever is chosen. Undefined means that Apply can be
  // used.
  const unavailable = busy ? BUSY_TITLE : pending === saved ? 'Choose a different option first.' : undefined;

  function answer(yes: boolean): void {
    setChoice({ ...choice, asking: false });
    // Takes the focus back before the question is removed. Otherwise it would be lost along with
    // the Confirm button.
    applyButton.current?.focus();
    if (yes) onApply(pending);
  }

  const footer = (
    <>
      <Button
        tone="default"
        size="sm"
        buttonRef={applyButton}
        ariaDisabled={!!unavailable}
        title={unavailable}
        onClick={() => (question ? setChoice({ ...choice, asking: true }) : onApply(pending))}
      >
        {busy ? 'Applying…' : 'Apply'}
      </Button>
      {asking && question && (
        <fieldset
          className={styles.confirm}
          aria-labelledby={questionId}
          data-esc-owned=""
          onKeyDown={event => {
            if (event.key !== 'Escape') return;
            // Escape here means no to the question. If it went on, handlers further up would act
            // on it as well.
            event.stopPropagation();
            answer(false);
          }}
        >
          <p id={questionId}>{question}</p>
          <Line>
            <Button
              tone="primary"
              size="sm"
              buttonRef={confirmButton}
              ariaDisabled={busy}
              title={busy ? BUSY_TITLE : undefined}
              onClick={() => answer(true)}
            >
              Confirm
            </Button>
            <Button tone="ghost" size="sm" onClick={() => answer(false)}>
              Cancel
            </Button>
          </Line>
        </fieldset>
      )}
    </>
  );

  // While a save runs, a selection is ignored and the controlled radios stay as they are. At other
  // times a new selection also closes an open question, which was about the previous choice.
  return (
    <RadioGroup
      {...group}
      value={pending}
      onSelect={value => busy || setChoice({ from: saved, pending: value, asking: false })}
      footer={footer}
    />
  );
}
