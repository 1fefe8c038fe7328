import { useRef, useState } from 'react';
import type { LauncherRow } from '../../../shared/box-calls.ts';
import { boxApi } from '../../foundation/api.ts';
import { Checkbox } from '../../foundation/kit/form.tsx';
import { UpdateBoxNote } from '../../foundation/kit/notes.tsx';
import { SettingsRow } from '../../foundation/kit/settings-row.tsx';
import { raisePageEvent } from '../../foundation/page-events.ts';
import { useRead } from '../../foundation/use-read.ts';
import { reported } from '../failure-notice.tsx';
import { inTurn } from '../in-turn.ts';
import { Caps, GroupCard, Intro } from '../page-parts.tsx';
import { useAmended } from '../use-amended.ts';
import { namedRecordsIn } from './polled-list.tsx';
import styles from './sections.module.css';

/** Each answer is a whole launcher, so they must come in the order of the clicks. */
const queue = inTurn();

export function LaunchOptions() {
  const { data } = useRead('launchers', async () => namedRecordsIn(await boxApi().launchersList(), 'id'));
  const [launchers, amend] = useAmended(data);

  async function setLauncherFlag(id: string, key: string, value: boolean): Promise<void> {
    const saved = await queue(() => boxApi().launchersSetFlag({ id, key, value }));
    if (saved?.id !== id) throw new Error("The box didn't confirm the change.");
    amend(held => held?.map(launcher => (launcher.id === id ? saved : launcher)) ?? null);
    raisePageEvent('brelo-launchers-changed');
  }

  const withFlags = launchers?.filter(({ flags }) => namedRecordsIn(flags, 'key').length > 0);
  if (!withFlags?.length) return null;
  return (
    <GroupCard title="CLI launch options">
      <Intro>
        Flags used when launching an AI CLI (e.g. Claude Code) directly in a session's terminal. Only CLIs
        detected on this server are shown.
      </Intro>
      {withFlags.map(({ id, label, flags }) => (
        <div key={id} className={styles.flags}>
          <Caps>{label}</Caps>
          {namedRecordsIn(flags, 'key').map(flag => (
            <FlagRow key={flag.key} flag={flag} onSave={value => setLauncherFlag(id, flag.key, value)} />
          ))}
        </div>
      ))}
    </GroupCard>
  );
}

interface FlagRowProps {
  flag: LauncherRow['flags'][number];
  onSave: (value: boolean) => Promise<void>;
}

function FlagRow({ flag: { label, value }, onSave }: FlagRowProps) {
  const [wanted, setWanted] = useState<boolean | null>(null);
  const clicks = useRef(0);

  async function choose(next: boolean): Promise<void> {
    const own = ++clicks.current;
    setWanted(next);
    await reported(onSave(next), 'err-launcher', "Couldn't save launcher flag.");
    if (own === clicks.current) setWanted(null);
  }

  return (
    <SettingsRow name={label}>
      {typeof value === 'boolean' ? (
        <Checkbox ariaLabel={label} checked={wanted ?? value} onChange={choose} />
      ) : (
        <UpdateBoxNote />
      )}
    </SettingsRow>
  );
}
