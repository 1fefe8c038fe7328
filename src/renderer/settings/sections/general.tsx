/*
 * Puts the facts about the app, the backup and the reset of all settings on one page. The props it
 * receives pass straight through to About. The reset works from the same SETTINGS table twice:
 * once to name in the question what will be deleted, once to build the payload that is saved after
 * the user confirms.
 */
import { useState } from 'react';
import { Button } from '../../foundation/kit/buttons.tsx';
import { ConfirmModal } from '../../foundation/kit/dialogs.tsx';
import { saveSetting } from '../apply-setting.ts';
import { FLUSH_END, GroupCard, Offer, Zone } from '../page-parts.tsx';
import { resetAllPayload } from '../schema.ts';
import { SETTINGS } from '../setting-entries.ts';
import { About, type AboutProps } from './about.tsx';
import { Backup } from './backup.tsx';

export const GeneralSection = (about: AboutProps) => (
  <>
    <GroupCard title="About">
      <About {...about} />
    </GroupCard>
    <GroupCard title="Backup">
      <Backup />
    </GroupCard>
    <GroupCard title="Danger zone" danger>
      <ResetAll />
    </GroupCard>
  </>
);

/**
 * Labels of the password entries, taken from the table so that the warning follows it when an
 * entry is added or renamed. Two labels A and B read "A and B".
 */
const KEYS = SETTINGS.filter(({ control }) => control === 'password').map(({ label }) => label);

function ResetAll() {
  const [asking, setAsking] = useState(false);
  return (
    <Zone slim>
      <Offer text="Return the settings to their defaults. This does not remove your server pairing or projects.">
        <Button tone="danger" hook={FLUSH_END} onClick={() => setAsking(true)}>
          Reset all settings…
        </Button>
      </Offer>
      <ConfirmModal
        open={asking}
        title="Reset all settings?"
        body={`The settings return to their defaults. Your ${KEYS.join(' and ')} will be deleted. Plugins, forge rules, launch options, shared knowledge, routines, background work, what the CTO may do unasked, accounts and their models, secrets, your server pairing and projects are not affected.`}
        confirmLabel="Reset"
        onCancel={() => setAsking(false)}
        onConfirm={() => {
          // The question closes before the save is started, so its button can't be pressed again
          // while the save runs; a failure is left to the notice named in the call.
          setAsking(false);
          void saveSetting(resetAllPayload(SETTINGS), 'err-reset', "Couldn't reset settings.");
        }}
      />
    </Zone>
  );
}
