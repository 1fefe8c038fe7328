/*
 * Draws the form for a new secret and stores it on the box for every session, one project or one
 * chat. What is typed is held in one state object, from which each render derives a draft with a
 * valid owner, and from that the checks, the note on a taken name and the input to save.
 * Submitting first compares with the secrets already held, then saves, and closes the dialog only
 * if that succeeds and nothing was typed meanwhile.
 */
import { useMemo, useState } from 'react';
import type { SecretMeta } from '../../shared/box-services.ts';
import { boxApi } from '../foundation/api.ts';
import { Button } from '../foundation/kit/buttons.tsx';
import { ChipGroup } from '../foundation/kit/chips.tsx';
import { Modal } from '../foundation/kit/dialogs.tsx';
import { Field, LABEL_CLS, META_CLS } from '../foundation/kit/form.tsx';
import { ErrorLine } from '../foundation/kit/notes.tsx';
import { Select } from '../foundation/kit/select.tsx';
import { takeFocus } from '../foundation/kit/take-focus.ts';
import { useStore } from '../foundation/store/store.ts';
import { useAction } from '../foundation/use-action.ts';
import { listChatWindows } from './groups.ts';
import { onEnter, TakenNote, useSaveAndClose, ValueField } from './parts.tsx';
import {
  type AddDraft,
  buildAddInput,
  canAddSecret,
  isInSlotOf,
  isStored,
  isWrongKey,
  KEY_ERROR,
  refuseUnwarned,
  SAVE_FAILED,
  saveSecret,
} from './rules.ts';
import styles from './secrets.module.css';

const SCOPES = [
  { value: 'shared', label: 'Every session' },
  { value: 'project', label: 'A project' },
  { value: 'session', label: 'One chat' },
] as const;

interface AddSecretDialogProps {
  secrets: SecretMeta[];
  reload: () => Promise<SecretMeta[] | null>;
  onClose: () => void;
}

/**
 * Mounted for each opening, so that no typed value outlasts it. Closed while it saves, it goes on, and a toast tells
 * of a failure.
 */
export function AddSecretDialog({ secrets, reload, onClose }: AddSecretDialogProps) {
  const projects = useStore(state => state.projects);
  // Chats without a session id are left out by `listChatWindows`, so each option has an owner to
  // save under.
  const chats = useMemo(
    () => listChatWindows(projects).map(({ sessionID, label }) => ({ value: sessionID, label })),
    [projects],
  );
  const names = projects.map(({ tmuxSession }) => ({ value: tmuxSession, label: tmuxSession }));
  // The first project and chat are chosen at mount only, or an empty string if there are none.
  // This keeps the user's raw choice: should a vanished owner come back to the list, the choice
  // counts again.
  const [typed, setTyped] = useState<AddDraft>({
    scope: 'shared',
    project: names[0]?.value ?? '',
    sessionID: chats[0]?.value ?? '',
    key: '',
    value: '',
    hint: '',
  });
  // An owner that has gone meanwhile gets no secret, and nobody else in its place.
  const draft = {
    ...typed,
    project: names.some(({ value }) => value === typed.project) ? typed.project : '',
    sessionID: chats.some(({ value }) => value === typed.sessionID) ? typed.sessionID : '',
  };
  // Made from the draft, so it follows the chosen scope and owner. The check before saving, the
  // check for a finished save and the note on a taken name share it, and so agree on what the same
  // place means.
  const isNamesake = isInSlotOf(draft);
  const add = useAction(
    null,
    async () => {
      // Must come first: if it rejects, the save below never starts.
      await refuseUnwarned(secrets, reload, isNamesake);
      // The input is built after the wait above, but from the draft this closure holds, so typing
      // in the meantime doesn't change what is sent.
      await saveSecret(boxApi().secretsSet(buildAddInput(draft)), draft.value, SAVE_FAILED);
    },
    { reload, isDone: (held: SecretMeta[]) => isStored(held, secrets, isNamesake) },
  );
  const change = (fields: Partial<AddDraft>) => {
    // Spreads `typed`, not `draft`, or any edit would wipe the choice of an owner that is gone
    // just now. It also makes a new object each time, which is how the closing check notices an
    // edit.
    setTyped({ ...typed, ...fields });
    add.clearError();
  };
  const canAdd = canAddSecret(draft);
  // During a save the list may already hold the new secret, which would then be reported as its
  // own namesake.
  const isTaken = canAdd && !add.busy && secrets.some(isNamesake);
  // This has to be `typed`, whose identity lasts until the next edit. `draft` is a new object on
  // every render, so the comparison would fail after any rerender and the dialog would stay open.
  const saveAndClose = useSaveAndClose(typed, add.run, onClose);
  // Enter in the value or hint field comes here without passing the button, so the disabled button
  // alone would not hold back an incomplete draft.
  const submit = () => canAdd && saveAndClose();

  return (
    <Modal label="Add secret" onDismiss={onClose}>
      <div className={styles.dialog}>
        <h2>Add secret</h2>
        <div className={styles.scope}>
          <span className={LABEL_CLS}>Available to</span>
          <ChipGroup
            label="Available to"
            options={SCOPES}
            value={draft.scope}
            onChange={scope => change({ scope })}
          />
          {draft.scope === 'project' &&
            (names.length > 0 ? (
              <Select
                label="Project"
                options={names}
                value={draft.project}
                onChange={project => change({ project })}
              />
            ) : (
              <p className={META_CLS}>No workspaces yet.</p>
            ))}
          {draft.scope === 'session' &&
            (chats.length > 0 ? (
              <Select
                label="Chat"
                options={chats}
                value={draft.sessionID}
                onChange={sessionID => change({ sessionID })}
              />
            ) : (
              <p className={META_CLS}>No chats are open.</p>
            ))}
        </div>
        <Field
          label="Name"
          placeholder="GITHUB_PAT"
          inputRef={takeFocus}
          value={draft.key}
          invalid={isWrongKey(draft.key)}
          help={isWrongKey(draft.key) && <span className={styles.danger}>{KEY_ERROR}</span>}
          onChange={event => change({ key: event.target.value })}
        />
        <ValueField
          label="Value"
          placeholder="stored on the box · never shown again"
          value={draft.value}
          onChange={value => change({ value })}
          onKeyDown={onEnter(submit)}
        />
        <Field
          label="Hint for the agent (optional)"
          placeholder="e.g. git push token"
          mono={false}
          value={draft.hint}
          onChange={event => change({ hint: event.target.value })}
          onKeyDown={onEnter(submit)}
        />
        {isTaken && <TakenNote name={draft.key} />}
        {add.error && <ErrorLine message={add.error} />}
        <div className={styles.footer}>
          <Button tone="default" onClick={onClose}>
            {add.busy ? 'Close' : 'Cancel'}
          </Button>
          <Button tone="primary" disabled={!canAdd} ariaDisabled={add.busy} onClick={submit}>
            {add.busy ? 'Saving…' : isTaken ? 'Replace' : 'Save'}
          </Button>
        </div>
      </div>
    </Modal>
  );
}
