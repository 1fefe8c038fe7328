/*
 * Lets the user pick a host from the SSH configuration or type a custom one, and re-read the list.
 * The typed values belong to the caller: each edit goes up as a partial change and returns through
 * `selection`. Only the state of the refresh is kept here. The address fields appear once the list
 * has been read and the custom entry is chosen.
 */
import { RefreshCw } from 'lucide-react';
import { type KeyboardEvent, useEffect, useRef, useState } from 'react';
import type { BreloPreload } from '../../../shared/bridge.ts';
import type { SshHostEntry } from '../../../shared/installer.ts';
import { Button, IconButton } from '../../foundation/kit/buttons.tsx';
import { Field, LABEL_CLS, META_CLS } from '../../foundation/kit/form.tsx';
import { Select } from '../../foundation/kit/select.tsx';
import { CUSTOM_HOST_VALUE, type InstallTargetSelection, type TargetError } from '../install-target.ts';
import styles from './install.module.css';

/**
 * How long "just now" stays beside the host count after a refresh.
 */
const JUST_REFRESHED_DECAY_MS = 60_000;

interface HostPickerProps {
  bridge: BreloPreload;
  /** Null until the first reading has ended. */
  hosts: readonly SshHostEntry[] | null;
  onRefresh: () => Promise<unknown>;
  selection: InstallTargetSelection;
  /** The field that it names takes the focus. */
  error: TargetError | null;
  onEdit: (change: Partial<InstallTargetSelection>) => void;
  onSubmit: () => void;
}

export function HostPicker({
  bridge,
  hosts,
  onRefresh,
  selection,
  error,
  onEdit,
  onSubmit,
}: HostPickerProps) {
  // Null covers both "not refreshed yet" and "too long ago to mention".
  const [refresh, setRefresh] = useState<'running' | 'recent' | null>(null);
  useEffect(() => {
    if (refresh !== 'recent') return;
    // The third argument is handed to `setRefresh`, so the timer sets the state back to null.
    const timer = setTimeout(setRefresh, JUST_REFRESHED_DECAY_MS, null);
    // Refreshing again within the minute changes the state and clears this timer; otherwise it
    // could wipe the newer 'running' or 'recent' early.
    return () => clearTimeout(timer);
  }, [refresh]);

  const form = useRef<HTMLDivElement>(null);
  // Keyed on the error object and not on its field, so submitting the same mistake twice, with a
  // new error each time, moves the focus again.
  useEffect(() => {
    // Searches the row with host, port and user, which covers both fields that an error can name.
    if (error?.field) form.current?.querySelector<HTMLElement>('[aria-invalid]')?.focus();
  }, [error]);

  // Covers the first reading as well as a later one. While it holds, the caption doesn't use
  // `count`, so "No hosts" isn't claimed for a list that is still null.
  const isReading = hosts === null || refresh === 'running';
  const count = hosts?.length
    ? `${hosts.length} hosts from ~/.ssh/config${refresh === 'recent' ? ' · just now' : ''}`
    : 'No hosts in ~/.ssh/config';
  // A host entry with several patterns lists them after its alias; the value passed on remains the
  // alias alone.
  const options = (hosts ?? []).map(({ alias, patterns }) => ({
    value: alias,
    label: patterns.length > 1 ? `${alias} (${patterns.join(', ')})` : alias,
  }));

  // Ties a field to its key in the selection, so value, error mark and edits can't drift apart.
  // With no error, `error?.field` is undefined and matches no name.
  const bind = (name: keyof InstallTargetSelection) => ({
    value: selection[name],
    invalid: name === error?.field,
    onChange: (event: { target: { value: string } }) => onEdit({ [name]: event.target.value }),
    onKeyDown: (event: KeyboardEvent) => {
      // While an input method is composing text, Enter confirms the composition and must not
      // submit the form.
      if (event.key === 'Enter' && !event.nativeEvent.isComposing) onSubmit();
    },
  });
  const browse = async () => {
    const chosen = await bridge.dialogShowOpenFile();
    // Closing the dialog without a choice leaves the path typed earlier as it was.
    if (!chosen.canceled) onEdit({ identityFile: chosen.path });
  };

  return (
    <>
      <div className={styles.picker}>
        <p className={styles.caption}>
          <span className={LABEL_CLS}>Server address</span>
          <span className={META_CLS}>{isReading ? 'reading ~/.ssh/config…' : count}</span>
        </p>
        <div className={styles.row}>
          <Select
            label="Server address"
            options={[...options, { value: CUSTOM_HOST_VALUE, label: 'Custom host…' }]}
            value={selection.alias}
            onChange={alias => onEdit({ alias })}
          />
          <IconButton
            label="Refresh host list"
            title="Re-read ~/.ssh/config"
            size="xl"
            icon={<RefreshCw size={14} className={isReading ? styles.spinning : undefined} />}
            disabled={isReading}
            onClick={() => {
              // Set before the call, so that the button is disabled and the icon spins while the
              // list is being read.
              setRefresh('running');
              void onRefresh().then(() => setRefresh('recent'));
            }}
          />
        </div>
      </div>
      {hosts && selection.alias === CUSTOM_HOST_VALUE && (
        <>
          <div ref={form} className={styles.address}>
            <Field {...bind('host')} label="Host or IP" placeholder="box.example.com" />
            <Field {...bind('port')} label="Port" placeholder="22" inputMode="numeric" />
            <Field {...bind('user')} label="User" placeholder="root" />
          </div>
          <div className={styles.row}>
            <Field {...bind('identityFile')} label="Identity file" placeholder="~/.ssh/id_ed25519" />
            <Button tone="default" onClick={browse}>
              Browse
            </Button>
          </div>
          <p className={META_CLS}>
            Leave a field empty to let OpenSSH decide. These are used for this server only — your
            ~/.ssh/config is never written to.
          </p>
        </>
      )}
    </>
  );
}
