/** The secrets that one chat can use, above its composer. The host reads the list and gives the frame. */
import { KeyRound, Search, X } from 'lucide-react';
import { type KeyboardEvent, memo, type ReactNode, useEffect, useRef, useState } from 'react';
import type { SecretMeta, SecretScope } from '../../shared/box-services.ts';
import { boxApi } from '../foundation/api.ts';
import { Button, IconButton } from '../foundation/kit/buttons.tsx';
import { classes } from '../foundation/kit/classes.ts';
import { ConfirmInline } from '../foundation/kit/confirm-inline.tsx';
import { Field } from '../foundation/kit/form.tsx';
import { MetaBadge } from '../foundation/kit/labels.tsx';
import { ErrorLine } from '../foundation/kit/notes.tsx';
import { takeKeys } from '../foundation/kit/take-focus.ts';
import { raisePageEvent } from '../foundation/page-events.ts';
import { ownEscape } from '../seats/pieces.tsx';
import { CardAddForm } from './card-add-form.tsx';
import { Hint, RowActions, useFocusBack } from './parts.tsx';
import { matchesQuery, saveSecret, secretScopeLabel } from './rules.ts';
import { SecretEditor } from './secret-editor.tsx';
import styles from './secrets.module.css';

/** For a failure that has no words of its own. */
const SAVE_FAILED = 'save failed';

interface SecretsCardProps {
  /** Null until the box has answered. */
  secrets: SecretMeta[] | null;
  /**
   * Shown above whatever list there is. With no list at all it also takes the place of "Loading…".
   */
  error: string | null;
  sessionId: string;
  /** A name that somebody has asked the user for. */
  prefillKey: string | null;
  /** Another one at each asking, so that the same name can be asked for twice. */
  request: object | null;
  className: string | undefined;
  /** Reads the list again, and answers it when it shows. */
  reload: () => Promise<SecretMeta[] | null>;
  /**
   * Called once the row's question has been answered with yes; the card asks nothing more.
   */
  onDelete: (id: string) => void;
  onClose: () => void;
}

/**
 * Holds what is open and what is searched for, while the list itself comes from the host. Rows
 * report clicks by id, and both forms save through `saveSecret`, which is given the typed value so
 * that it can mask it in a refusal. At most one row is in edit and one is asking about deletion,
 * since each state holds a single id.
 */
export const SecretsCard = memo(function SecretsCard(props: SecretsCardProps) {
  const { secrets, error, sessionId, prefillKey, request, reload } = props;
  /** The open form: a new one at each asking, and a save in the last one doesn't close it. */
  const [adding, setAdding] = useState(prefillKey ? { asked: prefillKey, nth: 0 } : null);
  // Kept here and not in the form, so that the choice outlasts a form that is replaced or closed.
  const [scope, setScope] = useState<SecretScope>('shared');
  const [query, setQuery] = useState('');
  const [editingId, setEditingId] = useState<string | null>(null);
  const [confirmingId, setConfirmingId] = useState<string | null>(null);
  const addButton = useFocusBack(adding !== null);
  // The search field is gone while the form is open, so a query left behind would hide rows with
  // no way to clear it. The count becomes the form's `key`: asked again while form 0 is open,
  // `nth` turns 1 and React mounts a fresh form. The old form's `onClose` then finds another
  // object in `adding` and does nothing.
  const openForm = (asked: string) => {
    setQuery('');
    setAdding(held => ({ asked, nth: held ? held.nth + 1 : 0 }));
  };
  // Starts as the first request, which the initial `adding` has already dealt with.
  const [heard, setHeard] = useState(request);
  // Compared by identity during render, so React renders again with the new form before anything
  // is painted. `setHeard` has to come along, or the condition would stay true and the rendering
  // would never settle.
  if (request !== heard) {
    setHeard(request);
    if (prefillKey) openForm(prefillKey);
  }

  // A secret that is deleted elsewhere stays until its editor closes: the rest of its value would go to the agent.
  const isEditedIn = (list: SecretMeta[] | null) => !!list?.some(({ id }) => id === editingId);
  const [listed, setListed] = useState(secrets);
  // Takes over the new list unless that would drop the row in edit. If "s" is being edited and the
  // new list lacks it, `listed` stays as it was; on closing, `editingId` is null, neither list
  // counts as edited, and the new one moves in.
  if (listed !== secrets && (isEditedIn(secrets) || !isEditedIn(listed))) setListed(secrets);
  // The row in edit is shown whatever the query, because unmounting its editor would lose the
  // draft.
  const visible = listed?.filter(secret => secret.id === editingId || matchesQuery(secret, query));

  return (
    <section
      ref={takeKeys}
      tabIndex={-1}
      className={classes(props.className, styles.card)}
      aria-label="Secrets"
    >
      <div className={styles.head}>
        <KeyRound size={14} />
        <p>
          <b>Secrets</b>
          {!!secrets?.length && ` · ${secrets.length} available here`}
        </p>
        <Button
          tone="ghost"
          size="sm"
          title="Open Settings → Secrets"
          onClick={() => raisePageEvent('brelo-open-settings', { section: 'secrets' })}
        >
          Manage all in Settings ↗
        </Button>
        <IconButton label="Close" icon={<X />} onClick={props.onClose} />
      </div>
      {adding ? (
        <CardAddForm
          key={adding.nth}
          sessionId={sessionId}
          asked={adding.asked}
          scope={scope}
          onScope={setScope}
          listed={secrets}
          reload={reload}
          onSave={input => saveSecret(boxApi().secretsSet(input), input.value, SAVE_FAILED)}
          onClose={() => setAdding(held => (held === adding ? null : held))}
        />
      ) : (
        <div className={styles.line}>
          <Button tone="default" buttonRef={addButton} onClick={() => openForm('')}>
            + Add secret
          </Button>
          {!!secrets?.length && <SearchField query={query} onChange={setQuery} />}
        </div>
      )}
      {error && <ErrorLine message={error} />}
      {visible?.length ? (
        <ul>
          {visible.map(secret => (
            <Row
              key={secret.id}
              secret={secret}
              isAskedFor={secret.key === prefillKey}
              confirming={secret.id === confirmingId}
              onConfirming={asks => setConfirmingId(asks ? secret.id : null)}
              onEdit={() => {
                // Otherwise the question would be back as soon as the editor closes.
                setConfirmingId(null);
                setEditingId(secret.id);
              }}
              onDelete={() => {
                setConfirmingId(null);
                // Done before the row goes: its focused button would vanish with it and leave the
                // focus nowhere. While the add form is open there is no such button, hence the
                // `?.`.
                addButton.current?.focus();
                props.onDelete(secret.id);
              }}
            >
              {secret.id === editingId && (
                <SecretEditor
                  secret={secret}
                  reload={reload}
                  onSave={patch =>
                    saveSecret(boxApi().secretsUpdate(secret.id, patch), patch.value, SAVE_FAILED)
                  }
                  onClose={() => setEditingId(held => (held === secret.id ? null : held))}
                />
              )}
            </Row>
          ))}
        </ul>
      ) : (
        (secrets || !error) && <p className={styles.empty}>{emptyText(secrets, query)}</p>
      )}
    </section>
  );
});

/**
 * Reached when no row is visible. Null has to be tested first, as it means that no answer has
 * come, not that the list is empty.
 */
function emptyText(secrets: SecretMeta[] | null, query: string): string {
  if (!secrets) return 'Loading…';
  if (secrets.length > 0) return `No secrets match “${query.trim()}”.`;
  return 'No secrets yet. Add one above; the agent uses it via the secret_provide tool without ever seeing the value.';
}

function SearchField({ query, onChange }: { query: string; onChange: (query: string) => void }) {
  const field = useRef<HTMLInputElement>(null);
  // The clear button disappears along with the query, so the focus is put back in the field.
  const clear = () => {
    onChange('');
    field.current?.focus();
  };
  const onKeyDown = (event: KeyboardEvent) => {
    // With an empty query Escape is left to whatever surrounds the field: the first press clears
    // the search, the next one goes outwards.
    if (event.key !== 'Escape' || !query) return;
    event.preventDefault();
    event.stopPropagation();
    clear();
  };
  return (
    <div className={styles.search}>
      <Field
        ariaLabel="Search secrets"
        placeholder="Search name or hint"
        mono={false}
        leading={<Search size={14} />}
        inputRef={field}
        value={query}
        onChange={event => onChange(event.target.value)}
        onKeyDown={onKeyDown}
      />
      {query && <IconButton label="Clear search" icon={<X />} onClick={clear} />}
    </div>
  );
}

function scopeTitle({ scope, project }: SecretMeta): string {
  if (scope === 'project') return `Available to every chat in project "${project ?? ''}"`;
  return scope === 'shared' ? 'Available to every session' : 'Available only to this session';
}

interface RowProps {
  secret: SecretMeta;
  isAskedFor: boolean;
  confirming: boolean;
  onConfirming: (asks: boolean) => void;
  onEdit: () => void;
  /**
   * Deletes for good, after the question. The trash button in `RowActions` merely opens that
   * question.
   */
  onDelete: () => void;
  /** Its editor, while that is open. */
  children: ReactNode;
}

/**
 * Has three forms: the editor alone, the secret with its buttons, or the secret with the question
 * in their place. A double click opens the editor, except on a button, where two quick clicks are
 * meant for the button.
 */
function Row({ secret, isAskedFor, confirming, onConfirming, onEdit, onDelete, children: editor }: RowProps) {
  // Both the editor and the question take the edit button away, so either one counts as open.
  const editRef = useFocusBack(Boolean(editor) || confirming);
  const question = useRef<HTMLSpanElement>(null);
  // On "Cancel": a held Enter must not delete.
  useEffect(() => {
    // Relies on `ConfirmInline` putting "Cancel" last; a change of order there would move the
    // focus to "Delete".
    if (confirming) question.current?.querySelector<HTMLElement>('button:last-child')?.focus();
  }, [confirming]);

  // Must stay below the hooks, which React needs in the same number and order at each render.
  if (editor) return <li>{editor}</li>;
  const { key, scope, overrides } = secret;
  return (
    <li
      className={classes(styles.row, styles.entry, isAskedFor && styles.askedFor)}
      onDoubleClick={({ target }) => (target as Element).closest('button') || onEdit()}
    >
      <div>
        <p className={styles.line}>
          <code title={key}>{key}</code>
          <MetaBadge title={scopeTitle(secret)}>{secretScopeLabel(secret)}</MetaBadge>
          {overrides && (
            <MetaBadge tone="warn" title={`This ${scope}'s value is used instead of the ${overrides} one`}>
              overrides {overrides}
            </MetaBadge>
          )}
        </p>
        <Hint secret={secret} />
      </div>
      {confirming ? (
        <span ref={question} className={styles.line} {...ownEscape(() => onConfirming(false))}>
          <ConfirmInline
            label="Delete"
            busy={false}
            onConfirm={onDelete}
            onCancel={() => onConfirming(false)}
          />
        </span>
      ) : (
        <RowActions
          secret={secret}
          titles={['Edit this secret', 'Delete this secret']}
          editRef={editRef}
          onEdit={onEdit}
          onDelete={() => onConfirming(true)}
        />
      )}
    </li>
  );
}
