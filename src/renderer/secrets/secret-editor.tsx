/** One secret as a form in place of its row: another name, another hint, a new value. */
import { Lock } from 'lucide-react';
import { type KeyboardEvent, useEffect, useRef, useState } from 'react';
import type { SecretMeta, SecretPatch } from '../../shared/box-services.ts';
import { nowMs } from '../foundation/clock.ts';
import { Button } from '../foundation/kit/buttons.tsx';
import { classes } from '../foundation/kit/classes.ts';
import { Field } from '../foundation/kit/form.tsx';
import { MetaBadge } from '../foundation/kit/labels.tsx';
import { ErrorLine } from '../foundation/kit/notes.tsx';
import { takeFocus } from '../foundation/kit/take-focus.ts';
import { useAction } from '../foundation/use-action.ts';
import { countOf, relativeAge } from '../rules/format.ts';
import { onEnter, useFocusBack, useSaveAndClose, VALUE_NOTE, ValueField } from './parts.tsx';
import { type EditorDraft, editorState, isPatched, secretScopeLabel } from './rules.ts';
import styles from './secrets.module.css';

interface SecretEditorProps {
  /**
   * The secret as the list shows it now. It may change while the form is open; edits are measured
   * against the copy taken at opening.
   */
  secret: SecretMeta;
  layout?: 'stack' | 'grid';
  /** How many chats have one of their own in its place. */
  overriddenIn?: number;
  /** Fails with the words to show. */
  onSave: (patch: SecretPatch) => Promise<void>;
  reload: () => Promise<SecretMeta[] | null>;
  onClose: () => void;
  /**
   * Without it there is no Delete button. The form asks no question first, so the caller has to.
   */
  onDelete?: () => void;
}

/**
 * Keeps a draft and derives all else from it at each render: `editorState` compares it with the
 * secret as it was at opening and gives the error, the right to save and the patch. Only changed
 * fields are in the patch, so a save leaves the rest of the secret alone.
 */
export function SecretEditor({
  secret,
  layout = 'stack',
  overriddenIn = 0,
  onSave,
  reload,
  onClose,
  onDelete,
}: SecretEditorProps) {
  // What another device changes meanwhile is no edit of the user's, and must not be sent back as one.
  const [opened] = useState(secret);
  // The list carries no values, so the value starts empty, and an empty one is never sent.
  const [draft, setDraft] = useState<EditorDraft>({
    key: secret.key,
    hint: secret.hint ?? '',
    replacing: false,
    value: '',
  });
  // Say the hint was "pushes" at opening and another device makes it "deploys": the draft still
  // reads "pushes", equal to `opened`, so the patch has no hint and the other device's change
  // survives.
  const { renamed, keyError, canSave, patch } = editorState(opened, draft);
  const save = useAction(null, () => onSave(patch), {
    reload,
    // Looks for the patch in a newly read list: the same id with the patched name and hint. A new
    // value can't be seen there, so a changed `updatedAt` has to stand for it. Fields outside the
    // patch are compared with the current `secret`, not with `opened`, which may be out of date.
    isDone: (held: SecretMeta[]) => isPatched(held, secret, patch),
  });
  const { busy } = save;
  // Spreads the draft of this render, so fields that change together must go in one call, as "Keep
  // current" does: a second call from the same render would undo the first. The error spoke of the
  // earlier draft and goes with it.
  const change = (fields: Partial<EditorDraft>) => {
    setDraft({ ...draft, ...fields });
    save.clearError();
  };
  const saveAndClose = useSaveAndClose(draft, save.run, onClose);
  // Enter gets here without passing the Save button, so the button's `disabled` doesn't cover it.
  const submit = () => canSave && saveAndClose();
  const onKeyDown = (event: KeyboardEvent) => {
    // While an input method is composing, Escape belongs to it and must not close the form.
    if (event.key !== 'Escape' || event.nativeEvent.isComposing) return onEnter(submit)(event);
    event.preventDefault();
    // Otherwise the same Escape could also close what lies around the form. It is held back during
    // a save too, though the form then stays open.
    event.stopPropagation();
    if (!busy) onClose();
  };

  const editor = useRef<HTMLDivElement>(null);
  const name = useRef<HTMLInputElement>(null);
  const value = useRef<HTMLInputElement>(null);
  const replaceButton = useFocusBack(draft.replacing);
  useEffect(() => {
    takeFocus(name.current);
    // The focus may have stayed elsewhere; the name is selected only if its field really has it.
    if (document.activeElement === name.current) name.current?.select();
    editor.current?.scrollIntoView?.({ block: 'nearest' });
  }, []);
  // The value field exists only once `replacing` has been rendered, so its ref is still null in
  // the click that asks for it.
  useEffect(() => {
    if (draft.replacing) value.current?.focus();
  }, [draft.replacing]);

  const age = relativeAge(secret.updatedAt, nowMs(), true);
  // Made once and placed by layout: before the value in the grid, after it in the stack.
  const hint = (
    <Field
      ariaLabel="Hint for the agent"
      placeholder="hint for the agent (optional)"
      mono={false}
      value={draft.hint}
      onChange={event => change({ hint: event.target.value })}
    />
  );
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it takes the keys that its fields leave over.
    <div
      ref={editor}
      className={classes(styles.editor, layout === 'grid' && styles.grid)}
      data-esc-owned
      onKeyDown={onKeyDown}
    >
      <div className={styles.line}>
        <Field
          ariaLabel="Secret name"
          inputRef={name}
          invalid={keyError !== null}
          value={draft.key}
          onChange={event => change({ key: event.target.value })}
        />
        <MetaBadge>{secretScopeLabel(secret)}</MetaBadge>
      </div>
      {layout === 'grid' && hint}
      {draft.replacing ? (
        <div className={styles.line}>
          <ValueField
            ariaLabel="New value"
            placeholder={`new value ${VALUE_NOTE}`}
            inputRef={value}
            value={draft.value}
            onChange={value => change({ value })}
          />
          <Button key="keep" tone="ghost" onClick={() => change({ replacing: false, value: '' })}>
            Keep current
          </Button>
        </div>
      ) : (
        <div className={classes(styles.line, styles.stored)}>
          <Lock size={14} />
          <code aria-hidden="true">••••••••••••</code>
          <span>stored{age && ` · set ${age}`}</span>
          <Button
            key="replace"
            tone="default"
            size="sm"
            buttonRef={replaceButton}
            onClick={() => change({ replacing: true })}
          >
            Replace value…
          </Button>
        </div>
      )}
      {layout === 'stack' && hint}
      {keyError && <ErrorLine message={keyError} />}
      {renamed && !keyError && (
        <p className={styles.warning}>
          Renaming {opened.key} → {draft.key}. Agents or notes that ask for the old name won't find it.
        </p>
      )}
      {save.error && <ErrorLine message={save.error} />}
      <div className={styles.footer}>
        <p>
          {overriddenIn > 0 && `Overridden in ${countOf(overriddenIn, 'session')} · `}
          {age && `Updated ${age} · `}⏎ save · esc cancel
        </p>
        {onDelete && (
          <Button tone="ghost" hook={styles.danger} disabled={busy} onClick={onDelete}>
            Delete
          </Button>
        )}
        <Button tone="default" disabled={busy} onClick={onClose}>
          Cancel
        </Button>
        <Button tone="primary" disabled={!canSave} ariaDisabled={busy} onClick={submit}>
          {busy ? 'Saving…' : renamed ? 'Rename & save' : 'Save'}
        </Button>
      </div>
    </div>
  );
}
