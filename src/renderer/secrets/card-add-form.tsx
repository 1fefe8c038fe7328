import { useEffect, useRef, useState } from 'react';
import type { SecretInput, SecretMeta, SecretScope } from '../../shared/box-services.ts';
import { Button } from '../foundation/kit/buttons.tsx';
import { classes } from '../foundation/kit/classes.ts';
import { Field } from '../foundation/kit/form.tsx';
import { ErrorLine } from '../foundation/kit/notes.tsx';
import { Select } from '../foundation/kit/select.tsx';
import { takeFocus } from '../foundation/kit/take-focus.ts';
import { useAction } from '../foundation/use-action.ts';
import { onEnter, TakenNote, useSaveAndClose, VALUE_NOTE, ValueField } from './parts.tsx';
import { isStored, isValidSecretKey, isWrongKey, KEY_ERROR, refuseUnwarned } from './rules.ts';
import styles from './secrets.module.css';

const SCOPES = [
  { value: 'shared', label: 'shared' },
  { value: 'project', label: 'this project' },
  { value: 'session', label: 'this session' },
] as const;

interface CardAddFormProps {
  sessionId: string;
  /** The name that somebody has asked for, or empty. */
  asked: string;
  scope: SecretScope;
  onScope: (scope: SecretScope) => void;
  /** Fails with the words to show. */
  onSave: (input: SecretInput) => Promise<void>;
  /** What the chat can use now. Null until the box has told. */
  listed: SecretMeta[] | null;
  reload: () => Promise<SecretMeta[] | null>;
  onClose: () => void;
}

/** A new secret from within a chat. For "this project" the box finds the project through the chat. */
export function CardAddForm(props: CardAddFormProps) {
  const { sessionId, asked, scope, onScope, onSave, listed, reload, onClose } = props;
  const secrets = listed ?? [];
  const [key, setKey] = useState(asked);
  const [value, setValue] = useState('');
  const [hint, setHint] = useState('');
  const keyField = useRef<HTMLInputElement>(null);
  const valueField = useRef<HTMLInputElement>(null);
  useEffect(() => {
    // Whoever has answered the asking is about to paste the key: in a prompt it would go to the agent.
    if (asked) valueField.current?.focus();
    else takeFocus(keyField.current);
  }, [asked]);

  // A narrower secret of the same name may stand for it in a chat's list.
  const isNamesake = (held: SecretMeta) => held.key === key && [held.scope, held.overrides].includes(scope);
  const save = useAction(
    null,
    async () => {
      await refuseUnwarned(secrets, reload, isNamesake);
      await onSave({
        key,
        value,
        scope,
        sessionID: scope === 'shared' ? null : sessionId,
        hint: hint.trim() || undefined,
      });
    },
    {
      reload,
      isDone: (held: SecretMeta[]) =>
        isStored(held, secrets, secret => secret.scope === scope && secret.key === key),
    },
  );
  const canSave = isValidSecretKey(key) && value !== '';
  // One that is just being saved is its own.
  const isTaken = canSave && !save.busy && secrets.some(isNamesake);
  const saveAndClose = useSaveAndClose([key, value, hint].join('\n'), save.run, onClose);
  const submit = () => canSave && saveAndClose();

  return (
    <div className={classes(styles.form, !!asked && styles.prefilled)}>
      <Field
        ariaLabel="Secret name"
        placeholder="KEY (e.g. GITHUB_PAT)"
        inputRef={keyField}
        invalid={isWrongKey(key)}
        value={key}
        onChange={event => setKey(event.target.value)}
      />
      <Select
        label="Available to"
        title="shared = every session · project = every chat in this workspace · session = only this chat"
        options={SCOPES}
        value={scope}
        onChange={onScope}
      />
      <ValueField
        ariaLabel="Value"
        placeholder={`value ${VALUE_NOTE}`}
        inputRef={valueField}
        value={value}
        onChange={setValue}
        onKeyDown={onEnter(submit)}
      />
      <Field
        ariaLabel="Hint for the agent"
        placeholder="hint for the agent (optional, e.g. 'git push token')"
        mono={false}
        value={hint}
        onChange={event => setHint(event.target.value)}
        onKeyDown={onEnter(submit)}
      />
      <div className={styles.footer}>
        <Button tone="ghost" disabled={save.busy} onClick={onClose}>
          Cancel
        </Button>
        <Button
          tone="primary"
          title="Store this secret on the server"
          disabled={!canSave}
          ariaDisabled={save.busy}
          onClick={submit}
        >
          {save.busy ? 'saving…' : isTaken ? 'Replace' : 'Save'}
        </Button>
      </div>
      {/* Below the buttons, which would lose their place beside the hint. */}
      {isTaken && <TakenNote name={key} />}
      {isWrongKey(key) && <ErrorLine message={KEY_ERROR} />}
      {save.error && <ErrorLine message={save.error} />}
    </div>
  );
}
