/*
 * Lists the references that opencode has and adds new ones through a small form. References owns
 * the read and passes both the list and its `reload` down, because the form needs the earlier list
 * to tell whether an addition has arrived. A submit goes through the checks of the alias and
 * target, the choice between path and repository, the save, and at last the clearing of the draft.
 * The draft is held by `useWriting`, apart from the errors, which live in the form.
 */
import { type ChangeEvent, type KeyboardEvent, useState } from 'react';
import type { OpencodeReference, ReferenceUpsert } from '../../../shared/extensions.ts';
import { boxApi } from '../../foundation/api.ts';
import { Button } from '../../foundation/kit/buttons.tsx';
import { Field } from '../../foundation/kit/form.tsx';
import { ErrorLine } from '../../foundation/kit/notes.tsx';
import { useAction } from '../../foundation/use-action.ts';
import { useRead } from '../../foundation/use-read.ts';
import { useWriting } from '../../foundation/writing.ts';
import { toast } from '../failure-notice.tsx';
import { Help, Intro, Literal } from '../page-parts.tsx';
import { classifyReferenceTarget, referenceLine, validateReferenceAlias } from './extension-rules.ts';
import { namedRecordsIn } from './polled-list.tsx';
import styles from './sections.module.css';

export function References() {
  // Only entries with a string `name` are kept, since the name is both the row's key and what an
  // alias is compared with. Until the first answer `data` is empty in neither sense, so neither
  // the list nor the "none" line is drawn.
  const { data, reload } = useRead('references', async () =>
    namedRecordsIn(await boxApi().opencodeReferences(), 'name'),
  );
  return (
    <>
      <Intro>
        Add an external directory or git repository as an opencode reference. Type <Literal>@alias</Literal>{' '}
        in the chat to attach it, or <Literal>@alias/…</Literal> to search inside it. Agents can read a
        reference's files without a permission prompt. Removing a reference isn't available yet.
      </Intro>
      {data?.length === 0 && <Intro>No references configured.</Intro>}
      {!!data?.length && (
        <ul className={styles.lines}>
          {data.map(reference => (
            <li key={reference.name}>
              <code title={referenceLine(reference)}>{referenceLine(reference)}</code>
              {reference.description && <span title={reference.description}>{reference.description}</span>}
            </li>
          ))}
        </ul>
      )}
      <ReferenceForm references={data ?? []} reload={reload} />
    </>
  );
}

/**
 * Also the source of the field names: `Name` is taken from its keys, so a new field starts here.
 */
const EMPTY = { alias: '', target: '', description: '' };
type Name = keyof typeof EMPTY;

interface ReferenceFormProps {
  references: OpencodeReference[];
  reload: () => Promise<OpencodeReference[] | null>;
}

function ReferenceForm({ references, reload }: ReferenceFormProps) {
  const writing = useWriting('a new reference', EMPTY);
  const draft = writing.value;
  const [errors, setErrors] = useState<Partial<Record<Name, string | null>>>({});
  // The checks and the save use trimmed text, while the fields keep showing what was typed.
  const alias = draft.alias.trim();
  const target = draft.target.trim();
  const description = draft.description.trim();

  const add = useAction(
    "Couldn't add reference",
    (reference: ReferenceUpsert) => boxApi().opencodeSetReferences({ upsert: [reference] }),
    {
      reload,
      // The box may write the target otherwise than it was typed.
      isDone: (held: OpencodeReference[], { alias }) => {
        // The first reference of that name as a line, or undefined when the list has none.
        const lineIn = (list: OpencodeReference[]) =>
          list.filter(({ name }) => name === alias).map(referenceLine)[0];
        return lineIn(held) !== undefined && lineIn(held) !== lineIn(references);
      },
    },
  );

  async function onAddReference(): Promise<void> {
    // Both fields are checked before anything is refused, so that a form with two faults shows
    // both messages at once.
    const found = {
      alias: validateReferenceAlias(alias),
      target: target ? null : 'Enter a local path or a repository.',
    };
    // Also replaces the messages of an earlier attempt, since a passing field is set to null.
    setErrors(found);
    if (found.alias || found.target) return;
    // Exactly one of the two keys is sent: `owner/repo` goes as `repository`, `../docs` as `path`.
    const place = classifyReferenceTarget(target) === 'path' ? { path: target } : { repository: target };
    // An empty description adds no key at all, because spreading an empty string adds nothing.
    // After a failed save the draft stays for another try.
    if (!(await add.run({ alias, ...place, ...(description && { description }) }))) return;
    toast('reference', 'Reference added');
    // Hands over the draft as it stood at the submit, not what may have been typed during the
    // wait.
    writing.forget(draft);
  }

  // Builds the props that the three fields share. The description never shows a message of its
  // own, as the checks report only on alias and target.
  const input = (name: Name) => ({
    value: draft[name],
    autoComplete: 'off',
    invalid: !!errors[name],
    footer: errors[name] && (
      <Help role="alert" tone="danger">
        {errors[name]}
      </Help>
    ),
    onChange: ({ target: { value } }: ChangeEvent<HTMLInputElement | HTMLTextAreaElement>) => {
      writing.change({ ...draft, [name]: value });
      // Typing clears the message of this field alone; the other keeps its own until it is changed
      // or the form is submitted again.
      setErrors(held => ({ ...held, [name]: null }));
    },
    // Also while the button is off, so that the fields can say what they lack.
    onKeyDown: ({ key, nativeEvent }: KeyboardEvent) =>
      key === 'Enter' && !nativeEvent.isComposing && onAddReference(),
  });

  return (
    <div className={styles.reference}>
      <Field {...input('alias')} ariaLabel="Reference alias" placeholder="alias" />
      <Field
        {...input('target')}
        ariaLabel="Reference path or repository"
        placeholder="path or repository — e.g. ../docs or owner/repo"
      />
      <Field
        {...input('description')}
        ariaLabel="Reference description"
        placeholder="optional description"
        mono={false}
      />
      <Button tone="default" ariaDisabled={!alias || !target || add.busy} onClick={onAddReference}>
        Add
      </Button>
      {add.error && <ErrorLine message={add.error} />}
    </div>
  );
}
