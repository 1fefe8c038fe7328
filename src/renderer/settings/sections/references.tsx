import { type ChangeEvent, type KeyboardEvent, useState } from 'react';
import type { ReferenceUpsert } from '../../../shared/extensions.ts';
import { boxApi } from '../../foundation/api.ts';
import { Button } from '../../foundation/kit/buttons.tsx';
import { Field } from '../../foundation/kit/form.tsx';
import { useAction } from '../../foundation/use-action.ts';
import { useRead } from '../../foundation/use-read.ts';
import { messageOf } from '../../rules/failures.ts';
import { errorDisclosure, toast } from '../failure-notice.tsx';
import { Help, Intro, Literal } from '../page-parts.tsx';
import { classifyReferenceTarget, referenceLine, validateReferenceAlias } from './extension-rules.ts';
import { namedRecordsIn } from './polled-list.tsx';
import styles from './sections.module.css';

export function References() {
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
      <ReferenceForm onAdded={reload} />
    </>
  );
}

/** Whether the box has taken it. A toast tells either way. */
async function addReference(reference: ReferenceUpsert): Promise<boolean> {
  try {
    const reply = await boxApi().opencodeSetReferences({ upsert: [reference] });
    if (reply?.ok === true) toast('reference', 'Reference added');
    else toast('err-reference', `Couldn't add reference: ${messageOf(reply?.error) || 'unknown error'}`);
    return reply?.ok === true;
  } catch (error) {
    toast('err-reference', errorDisclosure("Couldn't add reference.", error));
    return false;
  }
}

const EMPTY = { alias: '', target: '', description: '' };
type Name = keyof typeof EMPTY;

function ReferenceForm({ onAdded }: { onAdded: () => void }) {
  const [draft, setDraft] = useState(EMPTY);
  const [errors, setErrors] = useState<Partial<Record<Name, string | null>>>({});
  const alias = draft.alias.trim();
  const target = draft.target.trim();
  const description = draft.description.trim();

  const onAddReference = useAction(null, async () => {
    const found = {
      alias: validateReferenceAlias(alias),
      target: target ? null : 'Enter a local path or a repository.',
    };
    setErrors(found);
    if (found.alias || found.target) return;
    const place = classifyReferenceTarget(target) === 'path' ? { path: target } : { repository: target };
    if (!(await addReference({ alias, ...place, ...(description && { description }) }))) return;
    setDraft(held => (held === draft ? EMPTY : held));
    onAdded();
  });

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
      setDraft(held => ({ ...held, [name]: value }));
      setErrors(held => ({ ...held, [name]: null }));
    },
    // Also while the button is off, so that the fields can say what they lack.
    onKeyDown: ({ key, nativeEvent }: KeyboardEvent) =>
      key === 'Enter' && !nativeEvent.isComposing && onAddReference.run(),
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
      <Button
        tone="default"
        ariaDisabled={!alias || !target || onAddReference.busy}
        onClick={() => onAddReference.run()}
      >
        Add
      </Button>
    </div>
  );
}
