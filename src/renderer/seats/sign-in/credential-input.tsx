/*
 * Takes one key or code from the user and hands it to the owner's async `onSubmit`, with the field
 * locked until that ends. The typed text lives in local state, while `busy` drives the field, the
 * button and the return of the focus. A refusal arrives through the `error` prop, so the owner has
 * to set it before or as its promise ends.
 */
import { type FormEvent, useEffect, useId, useRef, useState } from 'react';
import { Button } from '../../foundation/kit/buttons.tsx';
import { classes } from '../../foundation/kit/classes.ts';
import { STAYS } from '../../foundation/kit/focus-trap.ts';
import { INPUT_BASE, LABEL_CLS } from '../../foundation/kit/form.tsx';
import { Spin } from '../../foundation/kit/progress.tsx';
import { useBusy } from '../../foundation/use-busy.ts';
import looks from '../looks.module.css';
import { OutcomeLine } from '../pieces.tsx';

interface CredentialInputProps {
  label: string;
  type: 'text' | 'password';
  placeholder: string;
  submitLabel: string;
  error?: string;
  /** Gets the value as typed. The field is busy until this ends. */
  onSubmit: (value: string) => Promise<void>;
}

export function CredentialInput({
  label,
  type,
  placeholder,
  submitLabel,
  error,
  onSubmit,
}: CredentialInputProps) {
  const id = useId();
  const form = useRef<HTMLFormElement>(null);
  const field = useRef<HTMLInputElement>(null);
  const [value, setValue] = useState('');
  const { run, busy } = useBusy(onSubmit);

  // The form holds the focus while its field is disabled, so that a dialog around it still hears Escape.
  useEffect(() => {
    // True when the focus is on the form itself or on something around it, such as the body right
    // after mounting. If the user has moved to another control meanwhile, the focus isn't taken
    // from there.
    if (!busy && document.activeElement?.contains(form.current)) field.current?.focus();
  }, [busy]);
  const submit = (event: FormEvent) => {
    event.preventDefault();
    // The trim only tests for blanks: ` abc ` is handed on with its spaces.
    if (!value.trim()) return;
    // Has to come before `run`, as a field that is disabled while focused would lose the focus to
    // the page.
    form.current?.focus();
    void run(value);
  };

  return (
    <form
      ref={form}
      tabIndex={-1}
      className={classes(looks.pile, looks.tight, looks.holder)}
      onSubmit={submit}
    >
      <label className={LABEL_CLS} htmlFor={id}>
        {label}
      </label>
      <div className={looks.line}>
        <input
          ref={field}
          id={id}
          className={classes(INPUT_BASE, looks.figure)}
          type={type}
          placeholder={placeholder}
          value={value}
          disabled={busy}
          aria-invalid={!!error || undefined}
          spellCheck={false}
          autoCapitalize="off"
          autoCorrect="off"
          autoComplete="off"
          {...(value && STAYS)}
          onChange={event => setValue(event.target.value)}
        />
        <Button tone="primary" type="submit" disabled={!value.trim()} loading={busy}>
          {busy && <Spin />}
          {busy ? 'Saving…' : submitLabel}
        </Button>
      </div>
      {error && <OutcomeLine ok={false} text={error} />}
    </form>
  );
}

/**
 * The props are spread first, so the fixed words win over them.
 */
export const CodeInput = (props: Pick<CredentialInputProps, 'error' | 'onSubmit'>) => (
  <CredentialInput
    {...props}
    label="Code from the page"
    type="text"
    placeholder="paste the code"
    submitLabel="Submit"
  />
);
