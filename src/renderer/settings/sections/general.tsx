import { useState } from 'react';
import { Button } from '../../foundation/kit/buttons.tsx';
import { ConfirmModal } from '../../foundation/kit/dialogs.tsx';
import { resetAll } from '../apply-setting.ts';
import { FLUSH_END, GroupCard, Offer, Zone } from '../page-parts.tsx';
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

function ResetAll() {
  const [asking, setAsking] = useState(false);
  return (
    <Zone slim>
      <Offer text="Restore every setting below to its default. This does not remove your server pairing or projects.">
        <Button tone="danger" hook={FLUSH_END} onClick={() => setAsking(true)}>
          Reset all settings…
        </Button>
      </Offer>
      <ConfirmModal
        open={asking}
        title="Reset all settings?"
        body="Every setting will return to its default. Your server pairing and projects are not affected."
        confirmLabel="Reset"
        onCancel={() => setAsking(false)}
        onConfirm={() => {
          setAsking(false);
          void resetAll();
        }}
      />
    </Zone>
  );
}
