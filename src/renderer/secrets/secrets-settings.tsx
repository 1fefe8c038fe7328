/** The settings' page of all secrets: shared ones, those of each project, those of each chat. */
import { Folder, MessageSquare, Search } from 'lucide-react';
import { memo, type ReactNode, useDeferredValue, useMemo, useRef, useState } from 'react';
import type { SecretMeta, SecretScope } from '../../shared/box-services.ts';
import { nowMs, useAgeTick } from '../foundation/clock.ts';
import { Button } from '../foundation/kit/buttons.tsx';
import { ChipGroup } from '../foundation/kit/chips.tsx';
import { classes } from '../foundation/kit/classes.ts';
import { ConfirmModal } from '../foundation/kit/dialogs.tsx';
import { Eyebrow } from '../foundation/kit/eyebrow.tsx';
import { Field, META_CLS } from '../foundation/kit/form.tsx';
import { MetaBadge } from '../foundation/kit/labels.tsx';
import { UpdateBoxNote } from '../foundation/kit/notes.tsx';
import { comeIntoSight } from '../foundation/kit/on-mount.ts';
import { BreloLoader } from '../foundation/kit/progress.tsx';
import { isSomebodyWriting } from '../foundation/kit/take-focus.ts';
import { useAction } from '../foundation/use-action.ts';
import { isUnknownChannelError } from '../rules/failures.ts';
import { countOf, relativeAge } from '../rules/format.ts';
import { AddSecretDialog } from './add-secret-dialog.tsx';
import { type ChatGroup, computeOverrides, groupSecrets, overriddenInCount } from './groups.ts';
import { Hint, RowActions, useFocusBack } from './parts.tsx';
import { countByScope, filterSecrets, isStale, type ScopeFilter } from './rules.ts';
import { SecretEditor } from './secret-editor.tsx';
import styles from './secrets.module.css';
import { useAllSecrets } from './use-all-secrets.ts';

/**
 * The first of each pair is both the filter and the key into `counts`; `as const` keeps these as
 * literal types, so that both uses type-check.
 */
const FILTERS = [
  ['all', 'All'],
  ['shared', 'Shared'],
  ['project', 'Projects'],
  ['session', 'Sessions'],
] as const;

/**
 * One lasting array: a new `[]` at each render would count as a change and make every memo that
 * depends on the secrets run again.
 */
const NO_SECRETS: SecretMeta[] = [];

/**
 * A question together with the secrets it is about. Questions are told apart by object identity,
 * so asking twice about the same secret gives two different ones.
 */
interface Deletion {
  title: string;
  body: string;
  confirmLabel: string;
  secrets: SecretMeta[];
}

const deletionOf = (secret: SecretMeta): Deletion => ({
  title: `Delete ${secret.key}?`,
  body: "Agents that ask for this secret will no longer find it. This can't be undone.",
  confirmLabel: 'Delete',
  secrets: [secret],
});

/**
 * The items come from the group as it is shown, so a search narrows the names listed in the
 * question and what is deleted alike. They are fixed when the question opens: a secret stored for
 * the chat after that isn't touched.
 */
const deletionOfChat = ({ items, label }: ChatGroup): Deletion => ({
  title: `Delete ${countOf(items.length, 'secret')} from a closed chat?`,
  body: `${items.map(({ key }) => key).join(', ')} — stored for ${label}, a chat that no longer exists. This can't be undone.`,
  confirmLabel: 'Delete all',
  secrets: items,
});

/**
 * Shows the secrets of the whole box in groups and runs every change through `useAllSecrets`. The
 * list passes through search and filter into the groups, and each group's rows come from `rows`.
 * Any deletion, of one secret or of a chat's, first becomes a `Deletion` that opens the one
 * dialog, and `onDelete` carries it out.
 */
export function SecretsSettings({ onNavigated }: { onNavigated: () => void }) {
  const all = useAllSecrets();
  const { projects, list, chats } = all;
  const secrets = list.data ?? NO_SECRETS;
  const [query, setQuery] = useState('');
  /** The table follows the letters, and holds none up. */
  const wanted = useDeferredValue(query);
  const [filter, setFilter] = useState<ScopeFilter>('all');
  const [editingId, setEditingId] = useState<string | null>(null);
  /** Another one at each opening. */
  const [adding, setAdding] = useState<object | null>(null);
  const [deletion, setDeletion] = useState<Deletion | null>(null);
  /** Its question may have been closed meanwhile, and that about another one opened. */
  const [underWay, setUnderWay] = useState<Deletion | null>(null);
  const addButton = useRef<HTMLButtonElement>(null);
  const deleting = useAction(null, all.remove);
  // Runs one deletion at a time. `deletion` stays the question that was confirmed, even if the
  // state has moved on by the time the answer comes, so the later steps compare against it.
  async function onDelete(): Promise<void> {
    if (!deletion || underWay) return;
    all.dismissError();
    // Set before the wait: it blocks a second confirmation and changes the dialog's labels.
    setUnderWay(deletion);
    const isDone = await deleting.run(deletion.secrets);
    setUnderWay(null);
    // Closes the dialog after a failure as well, since the error shows on the page behind it. A
    // question opened during the wait is another object and stays.
    setDeletion(held => (held === deletion ? null : held));
    if (!isDone) return;
    // The editor of a deleted secret closes; one on any other secret stays open with its draft.
    setEditingId(held => (deletion.secrets.some(({ id }) => id === held) ? null : held));
    // The button that asked has gone with its row. Somebody may be writing in another one by now.
    if (!isSomebodyWriting()) addButton.current?.focus({ preventScroll: true });
  }
  // One line serves both sources, with a failed deletion first.
  const actionError = deleting.error ?? all.actionError;
  useAgeTick();

  // Counts ignore the chosen filter, so each chip tells how many matches it would show if it were
  // picked.
  const counts = useMemo(() => countByScope(secrets, wanted), [secrets, wanted]);
  // Worked out from all secrets, not from those shown: a search that hides the shared secret must
  // not remove the badge from the one that overrides it.
  const overrides = useMemo(() => computeOverrides(secrets, projects), [secrets, projects]);
  const groups = useMemo(() => {
    // `filterSecrets` hands back the same objects, so a set of them can be asked by identity.
    const found = new Set(filterSecrets(secrets, wanted, filter));
    // What is typed in an editor would go with it.
    const shown = secrets.filter(secret => found.has(secret) || secret.id === editingId);
    return groupSecrets(shown, projects, chats.data ?? undefined);
  }, [secrets, wanted, filter, projects, chats.data, editingId]);

  // The setters keep their identity and closed rows get `false` as their child, so the memo in
  // `Row` can skip them. The row in edit gets a new element each time and renders along with the
  // page.
  const rows = (items: SecretMeta[]) =>
    items.map(secret => (
      <Row
        key={secret.id}
        secret={secret}
        overrides={overrides.get(secret.id)}
        age={relativeAge(secret.updatedAt, nowMs())}
        onEdit={setEditingId}
        onDelete={setDeletion}
      >
        {secret.id === editingId && (
          <SecretEditor
            secret={secret}
            layout="grid"
            overriddenIn={overriddenInCount(secrets, secret, projects)}
            onSave={patch => all.update(secret, patch)}
            reload={list.reload}
            onClose={() => setEditingId(held => (held === secret.id ? null : held))}
            onDelete={() => setDeletion(deletionOf(secret))}
          />
        )}
      </Row>
    ));

  // What stands beside a chat's name: a way to open it if it has a window, a badge if it exists
  // without one, and the offer to delete if it is missing. For any other kind nothing is shown, as
  // nothing is known for certain.
  const chatState = (group: ChatGroup) => {
    const { window, kind } = group;
    if (window) {
      // The settings are told of the move only if the chat did open.
      return (
        <Button tone="ghost" size="sm" onClick={async () => (await all.openChat(window)) && onNavigated()}>
          Open chat ↗
        </Button>
      );
    }
    if (kind === 'found') {
      return (
        <MetaBadge title="This chat still exists but has no open window (e.g. the On-call CTO conversation) — its secrets are live">
          no open window
        </MetaBadge>
      );
    }
    // While the check of the chats is failing, "missing" is too weak a ground for a deletion that
    // can't be undone, so the badge stays but the button goes.
    return (
      kind === 'missing' && (
        <>
          <MetaBadge title="opencode no longer has this chat">chat closed</MetaBadge>
          {!chats.error && (
            <Button
              tone="ghost"
              size="sm"
              hook={styles.danger}
              onClick={() => setDeletion(deletionOfChat(group))}
            >
              Delete all
            </Button>
          )}
        </>
      )
    );
  };

  // Trying again can't help where the box doesn't know the call at all, so the note replaces the
  // whole page. It has to come after the hooks.
  if (isUnknownChannelError(list.error)) return <UpdateBoxNote />;
  return (
    <div className={styles.page}>
      <p className={styles.intro}>
        Credentials your agents can use without ever seeing them. Values are stored on the box and are never
        shown again — you can replace a value, not read it. When names collide, a session secret beats a
        project secret, which beats a shared one.
      </p>
      <div className={styles.tools}>
        <Field
          ariaLabel="Search secrets"
          placeholder="Search name or hint…"
          mono={false}
          leading={<Search size={14} />}
          value={query}
          onChange={event => setQuery(event.target.value)}
        />
        <ChipGroup
          label="Filter secrets by scope"
          options={FILTERS.map(([value, name]) => ({ value, label: `${name} ${counts[value]}` }))}
          value={filter}
          onChange={setFilter}
        />
        <Button tone="primary" buttonRef={addButton} onClick={() => setAdding({})}>
          + Add secret
        </Button>
      </div>
      {list.error && (
        <Failure text={`Couldn't load secrets: ${list.error}`}>
          <Button tone="default" size="sm" onClick={list.reload}>
            Retry
          </Button>
        </Failure>
      )}
      {chats.error && (
        <p role="status" className={META_CLS}>
          Couldn't check which chats still exist ({chats.error}); “Delete all” for closed chats is unavailable
          until it can.
        </p>
      )}
      {actionError && (
        <Failure key={actionError} text={actionError} ref={comeIntoSight}>
          <Button
            tone="ghost"
            size="sm"
            onClick={() => {
              // Both are cleared, or an error hidden behind the first would appear on "Dismiss".
              deleting.clearError();
              all.dismissError();
            }}
          >
            Dismiss
          </Button>
        </Failure>
      )}
      {list.loading && <BreloLoader size="inline" label="Loading secrets" />}
      {list.data && counts[filter] === 0 && (
        <p className={styles.empty}>
          {secrets.length > 0
            ? 'No secrets match.'
            : 'No secrets yet. Add one; agents use it through the secret_provide tool without ever seeing the value.'}
        </p>
      )}

      {groups.shared.length > 0 && (
        <section aria-label="Shared secrets">
          <Eyebrow>Shared · available to every session on this box</Eyebrow>
          <div className={styles.table}>{rows(groups.shared)}</div>
        </section>
      )}
      {groups.projects.length > 0 && (
        <section aria-label="Project secrets">
          <Eyebrow>Projects · available to every chat in that workspace</Eyebrow>
          {groups.projects.map(({ project, items }) => (
            <div key={project} className={styles.table}>
              <div className={styles.owner}>
                <Folder size={14} />
                <code title={project}>{project}</code>
                <small>{countOf(items.length, 'secret')}</small>
              </div>
              {rows(items)}
            </div>
          ))}
        </section>
      )}
      {groups.sessions.length > 0 && (
        <section aria-label="Session secrets">
          <Eyebrow>Sessions · available only to one chat</Eyebrow>
          {groups.sessions.map(group => (
            <div key={group.sessionID} className={styles.table}>
              <div className={styles.owner}>
                <MessageSquare size={14} />
                {group.titled ? <b title={group.label}>{group.label}</b> : <code>{group.label}</code>}
                <small>{countOf(group.items.length, 'secret')}</small>
                {chatState(group)}
              </div>
              {rows(group.items)}
            </div>
          ))}
        </section>
      )}

      {adding && (
        <AddSecretDialog
          secrets={secrets}
          reload={list.reload}
          onClose={() => setAdding(held => (held === adding ? null : held))}
        />
      )}
      <ConfirmModal
        open={deletion !== null}
        title={deletion?.title ?? ''}
        body={deletion?.body}
        confirmLabel={
          !underWay
            ? deletion?.confirmLabel
            : underWay === deletion
              ? 'Deleting…'
              : 'Waiting for another deletion…'
        }
        cancelLabel={underWay ? 'Close' : undefined}
        onConfirm={onDelete}
        onCancel={() => setDeletion(null)}
      />
    </div>
  );
}

/**
 * An alert with room for a button. For failed actions the caller uses the message as `key`, so a
 * different message mounts a new element and `ref` runs again.
 */
const Failure = ({
  text,
  ref,
  children,
}: {
  text: string;
  /**
   * Given for failed actions, which may start from a row far down the page, and left out for a
   * list that can't be loaded.
   */
  ref?: typeof comeIntoSight;
  children: ReactNode;
}) => (
  <div ref={ref} role="alert" className={styles.failure}>
    <p>{text}</p>
    {children}
  </div>
);

interface RowProps {
  secret: SecretMeta;
  /**
   * The scope of the secret that this one beats, if there is one.
   */
  overrides: SecretScope | undefined;
  /**
   * Passed as finished text, so that a passing minute renders just those rows whose wording
   * changes.
   */
  age: string;
  onEdit: (id: string) => void;
  /**
   * Only opens the question; nothing is deleted from here.
   */
  onDelete: (deletion: Deletion) => void;
  /** Its editor, while that is open. */
  children: ReactNode;
}

/**
 * Gives way entirely to its editor while that is open. The memo holds as long as the secret, its
 * age text and the callbacks stay the same, which spares a long table from rendering at each
 * letter typed in the search.
 */
const Row = memo(function Row({ secret, overrides, age, onEdit, onDelete, children: editor }: RowProps) {
  const editRef = useFocusBack(Boolean(editor));
  if (editor) return editor;
  // Only a session or project secret can override another, so a shared one needs no wording of its
  // own.
  const place = secret.scope === 'session' ? 'this chat' : 'this project';
  const edit = () => onEdit(secret.id);
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the pencil is the keyboard's way.
    <div className={classes(styles.row, styles.columns)} onDoubleClick={edit}>
      <span className={styles.line}>
        <code title={secret.key}>{secret.key}</code>
        {overrides && (
          <MetaBadge tone="warn" title={`Overrides the ${overrides} secret of the same name for ${place}`}>
            overrides {overrides}
          </MetaBadge>
        )}
      </span>
      <Hint secret={secret} />
      <code className={classes(styles.age, isStale(secret.updatedAt, nowMs()) && styles.warning)}>{age}</code>
      <RowActions
        secret={secret}
        editRef={editRef}
        onEdit={edit}
        onDelete={() => onDelete(deletionOf(secret))}
      />
    </div>
  );
});
