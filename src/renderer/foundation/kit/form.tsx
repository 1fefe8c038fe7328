import { Check } from 'lucide-react';
import { motion } from 'motion/react';
import {
  type ChangeEventHandler,
  type FocusEventHandler,
  type HTMLAttributes,
  type InputHTMLAttributes,
  type KeyboardEventHandler,
  type ReactNode,
  type Ref,
  useId,
} from 'react';
import { classes } from './classes.ts';
import styles from './form.module.css';
import { MOTION_EASE, MOTION_SLOW } from './motion.ts';

/** The looks of a field's label, input and help line, for whoever builds a field of another kind. */
export const LABEL_CLS = styles.label;
export const INPUT_BASE = styles.input;
export const META_CLS = styles.help;

type TextInput = HTMLInputElement | HTMLTextAreaElement;

interface FieldProps {
  id?: string;
  label?: ReactNode;
  /** The accessible name where there is no visible label. */
  ariaLabel?: string;
  value: string | number;
  placeholder?: string;
  disabled?: boolean;
  invalid?: boolean;
  inputMode?: HTMLAttributes<TextInput>['inputMode'];
  onChange?: ChangeEventHandler<TextInput>;
  onKeyDown?: KeyboardEventHandler<TextInput>;
  onFocus?: FocusEventHandler<TextInput>;
  onBlur?: FocusEventHandler<TextInput>;
  /** Monospaced unless it takes prose. */
  mono?: boolean;
  /** An icon inside the field, before its text. */
  leading?: ReactNode;
  help?: ReactNode;
  footer?: ReactNode;
  multiline?: boolean;
  rows?: number;
  inputRef?: Ref<HTMLInputElement>;
  /** This and what follows concerns single-line fields only. */
  type?: string;
  min?: number | string;
  max?: number | string;
  autoComplete?: string;
}

export function Field({
  id,
  label,
  ariaLabel,
  invalid,
  mono = true,
  leading,
  help,
  footer,
  multiline,
  rows = 3,
  type = 'text',
  min,
  max,
  autoComplete,
  inputRef,
  ...shared
}: FieldProps) {
  const ownId = useId();
  const inputId = id ?? ownId;
  const helpId = `${inputId}-help`;
  const input = {
    ...shared,
    id: inputId,
    'aria-label': ariaLabel,
    'aria-invalid': invalid || undefined,
    'aria-describedby': help ? helpId : undefined,
    className: classes(styles.input, mono && styles.mono, !!leading && styles.led),
    spellCheck: false,
  };
  return (
    <div className={styles.field}>
      {label && (
        <label className={styles.label} htmlFor={inputId}>
          {label}
        </label>
      )}
      <div className={styles.frame}>
        {multiline ? (
          <textarea {...input} ref={inputRef as Ref<HTMLTextAreaElement>} rows={rows} />
        ) : (
          <input {...input} ref={inputRef} type={type} min={min} max={max} autoComplete={autoComplete} />
        )}
        {leading && (
          <span className={styles.leading} aria-hidden="true">
            {leading}
          </span>
        )}
      </div>
      {help && (
        <p className={styles.help} id={helpId}>
          {help}
        </p>
      )}
      {footer}
    </div>
  );
}

/** A checkbox or a radio button in its label. Class and tooltip are the label's, the rest goes to the button. */
export const Choice = ({ className, title, children, ...input }: InputHTMLAttributes<HTMLInputElement>) => (
  <label className={classes(styles.choice, className)} title={title}>
    <input {...input} className={styles.native} />
    <span className={styles.box}>
      <Check size={12} />
    </span>
    {children}
  </label>
);

interface CheckboxProps {
  checked: boolean;
  onChange: (checked: boolean) => void;
  disabled?: boolean;
  label?: ReactNode;
  id?: string;
  ariaLabel?: string;
  /** The id of the element that describes it. */
  describedBy?: string;
}

export const Checkbox = ({ onChange, label, ariaLabel, describedBy, ...input }: CheckboxProps) => (
  <Choice
    {...input}
    type="checkbox"
    aria-label={ariaLabel}
    aria-describedby={describedBy}
    onChange={event => onChange(event.target.checked)}
  >
    {label}
  </Choice>
);

interface SegmentedProps<Id extends string> {
  /** The group's accessible name. */
  label: string;
  options: readonly { id: Id; label: ReactNode }[];
  value: Id | null | undefined;
  onChange: (id: Id) => void;
  /** Full width, shared equally. */
  fill?: boolean;
  hook?: string;
}

export function Segmented<Id extends string>({
  label,
  options,
  value,
  onChange,
  fill,
  hook,
}: SegmentedProps<Id>) {
  const highlight = useId();
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset would bring a frame and a legend of its own.
    <div className={classes(hook, styles.segmented, fill && styles.fill)} role="group" aria-label={label}>
      {options.map(option => (
        <button
          key={option.id}
          type="button"
          className={classes(styles.option, option.id === value && styles.current)}
          aria-pressed={option.id === value}
          onClick={() => onChange(option.id)}
        >
          {option.id === value && (
            <motion.span
              layoutId={highlight}
              layoutDependency={value}
              className={styles.highlight}
              transition={{ duration: MOTION_SLOW, ease: MOTION_EASE }}
            />
          )}
          <span className={styles.name}>{option.label}</span>
        </button>
      ))}
    </div>
  );
}

interface ToggleProps {
  checked: boolean;
  onChange: (checked: boolean) => void;
  disabled?: boolean;
  /** Inert like a disabled switch, but it keeps the focus. */
  ariaDisabled?: boolean;
  ariaLabel?: string;
  id?: string;
}

export function Toggle({ checked, onChange, disabled, ariaDisabled, ariaLabel, id }: ToggleProps) {
  return (
    <button
      type="button"
      role="switch"
      id={id}
      className={styles.toggle}
      disabled={disabled}
      aria-checked={checked}
      aria-label={ariaLabel}
      aria-disabled={ariaDisabled || undefined}
      onClick={() => ariaDisabled || onChange(!checked)}
    />
  );
}
