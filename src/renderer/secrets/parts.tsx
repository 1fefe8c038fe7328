/** What the chat's card and the settings' page both draw of a secret. */
import { Pencil, Trash2 } from 'lucide-react';
import { type ComponentProps, type KeyboardEvent, type Ref, useLayoutEffect, useRef } from 'react';
import type { SecretMeta } from '../../shared/box-services.ts';
import { IconButton } from '../foundation/kit/buttons.tsx';
import { Field } from '../foundation/kit/form.tsx';
import styles from './secrets.module.css';

export const VALUE_NOTE = '(stored on the server; never shown again)';

/** A browser ignores "off" on a password, and would offer to keep what is typed. */
export const ValueField = (props: ComponentProps<typeof Field>) => (
  <Field {...props} type="password" autoComplete="new-password" />
);

export const onEnter = (submit: () => void) => (event: KeyboardEvent) => {
  if (event.key !== 'Enter' || event.nativeEvent.isComposing || !(event.target instanceof HTMLInputElement))
    return;
  event.preventDefault();
  submit();
};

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
