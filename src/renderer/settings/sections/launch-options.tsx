/*
 * Lists the boolean flags of each launcher and saves a flag as soon as its box is clicked.
 * LaunchOptions polls the launchers and hands its `reload` to every FlagRow, which uses it to
 * check a save against what is then held. A FlagRow keeps the user's choice over the polled value
 * until its saves have ended, and sends quick clicks one after another instead of side by side.
 */
import { useId, useRef, useState } from 'react';
import type { LauncherRow } from '../../../shared/box-calls.ts';
import { boxApi } from '../../foundation/api.ts';
import { Checkbox } from '../../foundation/kit/form.tsx';
import { ErrorLine, UpdateBoxNote } from '../../foundation/kit/notes.tsx';
import { SettingsRow } from '../../foundation/kit/settings-row.tsx';
import { raisePageEvent } from '../../foundation/page-events.ts';
import { useAction } from '../../foundation/use-action.ts';
import { Caps, GroupCard, Intro } from '../page-parts.tsx';
import { namedRecordsIn, usePolledList } from './polled-list.tsx';
import styles from './sections.module.css';

const flagsOf = ({ flags }: LauncherRow) => namedRecordsIn(flags, 'key');

export function LaunchOptions() {
  const { data, reload } = usePolledList('launchers', 'id', () => boxApi().launchersList());
  // Launchers without a usable flag would leave a bare caption, so they are left out; if none
  // remains, or nothing has been read, the whole card goes.
  const withFlags = data?.filter(launcher => flagsOf(launcher).length > 0);
  if (!withFlags?.length) return null;
  return (
    <GroupCard title="CLI launch options">
      <Intro>
        Flags used when launching an AI CLI (e.g. Claude Code) directly in a session's terminal. Only CLIs
        detected on this server are shown.
      </Intro>
      {withFlags.map(launcher => (
        <div key={launcher.id} className={styles.flags}>
          <Caps>{launcher.label}</Caps>
          {flagsOf(launcher).map(flag => (
            <FlagRow key={flag.key} id={launcher.id} flag={flag} reload={reload} />
          ))}
        </div>
      ))}
    </GroupCard>
  );
}

interface FlagRowProps {
  /** The launcher's. */
  id: string;
  flag: LauncherRow['flags'][number];
  reload: () => Promise<LauncherRow[] | null>;
}

function FlagRow({ id, flag: { key, label, value }, reload }: FlagRowProps) {
  const save = useAction(
    "Couldn't save launcher flag",
    (next: boolean) => boxApi().launchersSetFlag({ id, key, value: next }),
    {
      reload,
      // Done means that this launcher now holds this flag with exactly the value sent; a flag or
      // launcher that is gone doesn't count.
      isDone: (launchers: LauncherRow[], next) =>
        launchers.some(each => each.id === id && flagsOf(each).some(f => f.key === key && f.value === next)),
    },
  );
  const boxId = useId();
  const [wanted, setWanted] = useState<boolean | null>(null);
  // A ref beside the state, because the running loop must see clicks made after the render it
  // started in. Null means that no save is running.
  const latest = useRef<boolean | null>(null);

  function choose(next: boolean): void {
    // Has to be read before the next line overwrites the ref, or every click would look like one
    // during a save and none would start the loop.
    const isSaving = latest.current !== null;
    latest.current = next;
    setWanted(next);
    if (!isSaving) raisePageEvent('brelo-launchers-changing', saveLatest());
  }

  /** Of several quick clicks the last one counts. */
  async function saveLatest(): Promise<boolean> {
    let sent: boolean | null = null;
    let isSaved = false;
    // On, then off during the first save: `sent` is true while `latest` is false, so the loop runs
    // again and sends false. A failed save isn't repeated unless the choice has changed meanwhile.
    while (sent !== latest.current) {
      sent = latest.current;
      if (sent !== null) isSaved = await save.run(sent);
    }
    // Clearing both lets the next click start a new loop and gives the box back to the polled
    // value, which after a failure is the old one.
    latest.current = null;
    setWanted(null);
    // False only when the last choice was off and its save failed.
    return isSaved || sent === true;
  }

  return (
    <>
      <SettingsRow name={label} htmlFor={boxId}>
        {typeof value === 'boolean' ? (
          <Checkbox id={boxId} ariaLabel={label} checked={wanted ?? value} onChange={choose} />
        ) : (
          <UpdateBoxNote />
        )}
      </SettingsRow>
      {save.error && <ErrorLine message={save.error} />}
    </>
  );
}
