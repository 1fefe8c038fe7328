/** What the chat's card and the settings' page both draw of a secret. */
import { Pencil, Trash2 } from 'lucide-react';
import {
  type ComponentProps,
  type KeyboardEvent,
  type Ref,
  useEffect,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
} from 'react';
import type { SecretMeta } from '../../shared/box-services.ts';
import { IconButton } from '../foundation/kit/buttons.tsx';
import { STAYS } from '../foundation/kit/focus-trap.ts';
import { Field } from '../foundation/kit/form.tsx';
import styles from './secrets.module.css';

export const VALUE_NOTE = '(stored on the server; never shown again)';

/** A password field can't hold line ends, which a private key needs. Signs that nobody types stand for them there. */
const SIGNS = 0xe000;
const withSigns = (value: string) =>
  value.replace(/[\r\n]/g, end => String.fromCharCode(end.charCodeAt(0) + SIGNS));
const withLineEnds = (text: string) =>
  text.replace(/[\ue00a\ue00d]/g, sign => String.fromCharCode(sign.charCodeAt(0) - SIGNS));

/** Pasted or dropped. The line end behind a token of one line is no part of it. */
function insertLines(event: InputEvent): void {
  const { data } = event;
  if (!data || !/[\r\n]/.test(data)) return;
  event.preventDefault();
  const isOneLine = !/[\r\n]/.test(data.trim());
  document.execCommand('insertText', false, isOneLine ? data.replace(/[\r\n]/g, '') : withSigns(data));
}

interface ValueFieldProps extends Omit<ComponentProps<typeof Field>, 'onChange'> {
  value: string;
  onChange: (value: string) => void;
}

export function ValueField({ value, onChange, inputRef, ...props }: ValueFieldProps) {
  const field = useRef<HTMLInputElement>(null);
  useImperativeHandle(inputRef, () => field.current!);
  useEffect(() => {
    const input = field.current!;
    // React's own event of this name comes before a drop has its place.
    input.addEventListener('beforeinput', insertLines);
    return () => input.removeEventListener('beforeinput', insertLines);
  }, []);
  return (
    <Field
      {...props}
      {...(value && STAYS)}
      type="password"
      // A browser ignores "off" on a password, and would offer to keep what is typed.
      autoComplete="new-password"
      inputRef={field}
      value={withSigns(value)}
      onChange={event => onChange(withLineEnds(event.target.value))}
    />
  );
}

export const TakenNote = ({ name }: { name: string }) => (
  <p className={styles.warning}>A secret named {name} already exists here — saving replaces its value.</p>
);

export const onEnter = (submit: () => void) => (event: KeyboardEvent) => {
  if (event.key !== 'Enter' || event.nativeEvent.isComposing || !(event.target instanceof HTMLInputElement))
    return;
  event.preventDefault();
  submit();
};

/**
 * Closes a form once it is saved, but not under somebody who has typed on: the rest of a value would go to the agent, or
 * by its next blank into another form, where it can be read.
 */
export function useSaveAndClose(typed: unknown, save: () => Promise<boolean>, onClose: () => void) {
  const latest = useRef(typed);
  useLayoutEffect(() => {
    latest.current = typed;
  });
  return async () => {
    if ((await save()) && latest.current === typed) onClose();
  };
}

/** For a control that something takes the place of: when that goes and takes the focus along, it comes back here. */
export function useFocusBack(replaced: boolean) {
  const control = useRef<HTMLButtonElement>(null);
  const wasReplaced = useRef(replaced);
  useLayoutEffect(() => {
    if (wasReplaced.current && !replaced && document.activeElement === document.body)
      control.current?.focus();
    wasReplaced.current = replaced;
  }, [replaced]);
  return control;
}

export const Hint = ({ secret: { hint } }: { secret: SecretMeta }) => (
  <span className={styles.hint} title={hint}>
    {hint || <i>no hint</i>}
  </span>
);

interface RowActionsProps {
  secret: SecretMeta;
  /** In place of the buttons' names. */
  titles?: [edit: string, remove: string];
  editRef: Ref<HTMLButtonElement>;
  onEdit: () => void;
  onDelete: () => void;
}

export const RowActions = ({ secret: { key }, titles, editRef, onEdit, onDelete }: RowActionsProps) => (
  <span className={styles.actions}>
    <IconButton
      label={`Edit ${key}`}
      title={titles?.[0]}
      icon={<Pencil />}
      buttonRef={editRef}
      onClick={onEdit}
    />
    <IconButton label={`Delete ${key}`} title={titles?.[1]} icon={<Trash2 />} onClick={onDelete} />
  </span>
);
