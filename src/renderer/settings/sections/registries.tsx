import { X } from 'lucide-react';
import { type FormEvent, useRef, useState } from 'react';
import { Button, IconButton } from '../../foundation/kit/buttons.tsx';
import { Field } from '../../foundation/kit/form.tsx';
import { isNonEmptyText, listOf } from '../../rules/values.ts';
import { requestRestart, saveSetting } from '../apply-setting.ts';
import { useConfigValue } from '../config-values.ts';
import { Intro } from '../page-parts.tsx';
import styles from './sections.module.css';

const persistRegistryUrls = (skillRegistryUrls: string[]) =>
  saveSetting({ skillRegistryUrls }, 'err-registries', "Couldn't update skill registries.").then(
    isSaved => isSaved && requestRestart(),
  );

export function Registries() {
  const urls = listOf(useConfigValue('skillRegistryUrls')).filter(isNonEmptyText);
  const [draft, setDraft] = useState('');
  const field = useRef<HTMLInputElement>(null);
  const typed = draft.trim();

  async function onAddRegistry(event: FormEvent): Promise<void> {
    event.preventDefault();
    if (!typed || urls.includes(typed)) return;
    setDraft('');
    field.current?.focus();
    // An address that wasn't taken comes back, unless the next one is being typed.
    if (!(await persistRegistryUrls([...urls, typed]))) setDraft(held => held || typed);
  }

  function onRemoveRegistry(url: string): void {
    field.current?.focus();
    void persistRegistryUrls(urls.filter(other => other !== url));
  }

  return (
    <>
      <Intro>
        Extra skill registry URLs fetched by opencode on startup. The default Brelo registry is always
        included.
      </Intro>
      {urls.length > 0 && (
        <ul className={styles.lines}>
          {[...new Set(urls)].map(url => (
            <li key={url}>
              <code title={url}>{url}</code>
              <IconButton label="Remove registry URL" icon={<X />} onClick={() => onRemoveRegistry(url)} />
            </li>
          ))}
        </ul>
      )}
      <form className={styles.adding} onSubmit={onAddRegistry}>
        <Field
          inputRef={field}
          ariaLabel="Skill registry URL"
          placeholder="https://example.com/skills/index.json"
          autoComplete="off"
          value={draft}
          onChange={event => setDraft(event.target.value)}
        />
        <Button tone="default" type="submit" disabled={!typed}>
          Add
        </Button>
      </form>
    </>
  );
}
