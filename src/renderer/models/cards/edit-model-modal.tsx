/*
 * A dialog to change a model's name, description and context size. Name and description are held
 * by `useWriting` under the row's key and can outlast the dialog, while the context size is plain
 * state and goes with it. Each render lays the unsaved input over what the row tells, and that
 * mixture is both what the inputs show and what is saved. A save that succeeds forgets the words;
 * a refused one keeps them and shows why.
 */
import { X } from 'lucide-react';
import { type ChangeEvent, type FormEvent, useEffect, useRef, useState } from 'react';
import type { ModelOverride, ModelsTableRow } from '../../../shared/models.ts';
import { Button, IconButton } from '../../foundation/kit/buttons.tsx';
import { Modal } from '../../foundation/kit/dialogs.tsx';
import { Field } from '../../foundation/kit/form.tsx';
import { ErrorLine, OldWords } from '../../foundation/kit/notes.tsx';
import { takeFocus } from '../../foundation/kit/take-focus.ts';
import { useWriting } from '../../foundation/writing.ts';
import { changesTo, isEmpty } from '../../rules/keep-same.ts';
import { textIn } from '../../rules/values.ts';
import styles from './cards.module.css';

/**
 * A `field` of 'context' puts the message under that input; with any other, or none, it stands
 * below all the fields.
 */
type Refusal = { message: string; field?: string };

/** What of an edit outlasts its dialog. */
type Words = Partial<Pick<ModelOverride, 'name' | 'description'>>;
/**
 * One object for the whole module, so the fallback is the same in every render.
 */
const NOTHING: Words = {};

interface EditModelModalProps {
  /** As the box last told of it. */
  row: ModelsTableRow;
  /**
   * The owner closes the dialog, after a successful save too; nothing in here does it.
   */
  open: boolean;
  /** Null when it was saved. */
  onSave: (fields: ModelOverride) => Promise<Refusal | null>;
  onCancel: () => void;
}

export function EditModelModal({ row, open, onSave, onCancel }: EditModelModalProps) {
  const writing = useWriting(`model ${row.key}`, NOTHING);
  // Takes only the first render's answer: true when words from an earlier time were waiting. Words
  // typed now must not be announced as old ones.
  const [foundWords, setFoundWords] = useState(writing.isChanged);
  // Null means untouched, so the row's figure shows. An empty string is a field that the user has
  // cleared, and `??` keeps it so.
  const [context, setContext] = useState<string | null>(null);
  const told = { name: textIn(row.editable?.name), description: textIn(row.editable?.description) };
  // Later entries win. If the row says name "A" and the unsaved words hold only the name "B", the
  // result is "B" with the row's description.
  const fields: ModelOverride = {
    ...told,
    ...writing.value,
    context: context ?? String(row.editable?.context ?? ''),
  };
  const [saving, setSaving] = useState(false);
  const [refusal, setRefusal] = useState<Refusal | null>(null);
  const name = useRef<HTMLInputElement>(null);
  // After the dialog has taken the focus for its first control.
  useEffect(() => {
    const frame = requestAnimationFrame(() => takeFocus(name.current));
    return () => cancelAnimationFrame(frame);
  }, []);

  // Keeps only what differs from the row. Typing a name back to what it was leaves no difference,
  // and the words are forgotten.
  function write(patch: Words): void {
    // Nothing was pending before this keystroke, so whatever follows is new and the notice about
    // old words has to go.
    if (!writing.isChanged) setFoundWords(false);
    const words = changesTo<Words>(told, { ...writing.value, ...patch });
    if (isEmpty(words)) writing.forget();
    else writing.change(words);
  }
  const bind = (field: keyof ModelOverride) => ({
    value: fields[field],
    onChange: ({ target }: ChangeEvent<HTMLInputElement | HTMLTextAreaElement>) =>
      field === 'context' ? setContext(target.value) : write({ [field]: target.value }),
  });
  const save = async (event: FormEvent) => {
    event.preventDefault();
    // The button is disabled for assistive technology only, so a click or Enter can still submit
    // during a save. This keeps a second one from starting.
    if (saving || !open) return;
    setSaving(true);
    setRefusal(null);
    const refused = await onSave(fields);
    // Passes the words that went out with this save, unlike Cancel, which names none.
    if (!refused) writing.forget(writing.value);
    setRefusal(refused);
    setSaving(false);
  };
  const error = refusal && <ErrorLine message={textIn(refusal.message)} />;
  // Decides the one place where the message stands, so it never shows twice.
  const isOfContext = refusal?.field === 'context';

  return (
    <Modal open={open} label={`Edit ${row.name}`} onDismiss={onCancel}>
      <form className={styles.stack} onSubmit={save}>
        <div className={styles.dialogHead}>
          <div>
            <h2 className={styles.title}>Edit model</h2>
            <p className={styles.help}>
              {row.providerID} / {row.modelID}
            </p>
          </div>
          <IconButton label="Close" icon={<X />} onClick={onCancel} />
        </div>
        {foundWords && writing.isChanged && <OldWords onStartAfresh={() => writing.forget()} />}
        <Field label="Name" mono={false} inputRef={name} {...bind('name')} />
        <Field label="Description" mono={false} multiline {...bind('description')} />
        <Field
          label="Context size (tokens)"
          inputMode="numeric"
          placeholder="e.g. 200000"
          invalid={isOfContext}
          footer={isOfContext && error}
          {...bind('context')}
        />
        {!isOfContext && error}
        <p className={styles.help}>Leave a field blank to keep the provider's default for it.</p>
        <div className={styles.end}>
          <Button
            tone="ghost"
            onClick={() => {
              // Only Cancel throws the words away. The close button and a dismissal call
              // `onCancel` alone and leave them for the next time.
              writing.forget();
              onCancel();
            }}
          >
            Cancel
          </Button>
          <Button tone="primary" type="submit" ariaDisabled={saving}>
            {saving ? 'Saving…' : 'Save'}
          </Button>
        </div>
      </form>
    </Modal>
  );
}
