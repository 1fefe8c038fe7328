/*
 * Keeps the list of extra skill registry URLs, with a form to add one and a button on each row to
 * remove it. Both ways go through changeUrls, which takes a function from the old list to the new
 * one, saves the result and asks for a restart if that succeeded. The rows come from the
 * configuration and aren't edited locally, so a change shows only when the configuration does.
 */
import { X } from 'lucide-react';
import { type FormEvent, useRef } from 'react';
import { Button, IconButton } from '../../foundation/kit/buttons.tsx';
import { Field } from '../../foundation/kit/form.tsx';
import { useWriting } from '../../foundation/writing.ts';
import { isNonEmptyText, listOf } from '../../rules/values.ts';
import { requestRestart, saveSetting } from '../apply-setting.ts';
import { useConfigValue } from '../config-values.ts';
import { Intro } from '../page-parts.tsx';
import styles from './sections.module.css';

/**
 * Makes a list from whatever is held and drops repeats, keeping the first of each in its place.
 * The rows use the URL as their key, so repeats must not get through.
 */
const urlsIn = (held: unknown): string[] => [...new Set(listOf(held).filter(isNonEmptyText))];

/** Changes the list that the box holds by then, which another device may have changed too. */
async function changeUrls(change: (urls: string[]) => string[]): Promise<boolean> {
  // A function instead of a finished list, so that the change applies to the value at saving time.
  // It is cleaned before and after: if `b` has been added elsewhere meanwhile, adding `b` to `a,
  // b` still gives `a, b`.
  const skillRegistryUrls = (held: unknown) => urlsIn(change(urlsIn(held)));
  const headline = "Couldn't update skill registries.";
  const isSaved = await saveSetting({ skillRegistryUrls }, 'err-registries', headline);
  // The URLs are fetched when opencode starts, so a saved change has no effect before a restart.
  if (isSaved) requestRestart();
  return isSaved;
}

export function Registries() {
  const urls = urlsIn(useConfigValue('skillRegistryUrls'));
  const draft = useWriting('a new skill registry', '');
  const field = useRef<HTMLInputElement>(null);
  const typed = draft.value.trim();

  async function onAddRegistry(event: FormEvent): Promise<void> {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault();
    // Compares with the list as drawn; a repeat ends here without a save or a restart, and the
    // text stays in the field.
    if (!typed || urls.includes(typed)) return;
    field.current?.focus();
    // The text is forgotten only after a successful save, so a failed one can be sent again.
    if (await changeUrls(held => [...held, typed])) draft.forget(draft.value);
  }

  function onRemoveRegistry(url: string): void {
    // The pressed button goes away with its row; moving the focus to the field first keeps it from
    // being lost.
    field.current?.focus();
    void changeUrls(held => held.filter(other => other !== url));
  }

  return (
    <>
      <Intro>
        Extra skill registry URLs fetched by opencode on startup. The default Brelo registry is always
        included.
      </Intro>
      {urls.length > 0 && (
        <ul className={styles.lines}>
          {urls.map(url => (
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
          value={draft.value}
          onChange={event => draft.change(event.target.value)}
        />
        <Button tone="default" type="submit" disabled={!typed}>
          Add
        </Button>
      </form>
    </>
  );
}
