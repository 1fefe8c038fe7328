/*
 * Draws the search field of the settings and their close button, and takes over Ctrl+F or Cmd+F
 * while it is mounted. The text belongs to the parent: an edit goes out through onQuery and comes
 * back as query.
 */
import { Search, X } from 'lucide-react';
import { useEffect, useRef } from 'react';
import { IconButton } from '../foundation/kit/buttons.tsx';
import { Field } from '../foundation/kit/form.tsx';
import styles from './settings.module.css';

interface SearchBarProps {
  query: string;
  onQuery: (query: string) => void;
  onClose: () => void;
}

export function SearchBar({ query, onQuery, onClose }: SearchBarProps) {
  const field = useRef<HTMLInputElement>(null);
  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      if (!(event.metaKey || event.ctrlKey) || event.key.toLowerCase() !== 'f') return;
      // Comes before the dialog check, so the browser's own search stays shut even when the key is
      // then ignored.
      event.preventDefault();
      // Not from under a dialog that lies above.
      const dialog = document.activeElement?.closest('[role="dialog"]');
      // Focus inside a dialog that doesn't hold this field means the key was meant for that
      // dialog. With focus outside any dialog, the field takes it.
      if (dialog && !dialog.contains(field.current)) return;
      field.current?.focus();
      // With the old text selected, typing replaces it.
      field.current?.select();
    };
    document.addEventListener('keydown', onKeyDown);
    return () => document.removeEventListener('keydown', onKeyDown);
  }, []);

  return (
    <div className={styles.head}>
      <Field
        inputRef={field}
        ariaLabel="Search settings"
        placeholder="Find a setting…"
        mono={false}
        autoComplete="off"
        leading={<Search size={14} />}
        value={query}
        onChange={event => onQuery(event.target.value)}
      />
      <IconButton label="Close settings" icon={<X />} hook={styles.close} onClick={onClose} />
    </div>
  );
}
