/*
 * Shows how much space the old history takes and deletes it once the user confirms. The row
 * depends on the status read: unless it says that there is something to delete, nothing is drawn.
 * After the deletion the same status is read again, and the row's disappearance follows from that
 * answer and not from the deletion itself.
 */
import { useState } from 'react';
import { boxApi, installedApi } from '../../foundation/api.ts';
import { Button } from '../../foundation/kit/buttons.tsx';
import { ConfirmModal } from '../../foundation/kit/dialogs.tsx';
import { ErrorLine } from '../../foundation/kit/notes.tsx';
import { useAction } from '../../foundation/use-action.ts';
import { useRead } from '../../foundation/use-read.ts';
import { formatBytes } from '../../rules/format.ts';
import { toast } from '../failure-notice.tsx';
import { FLUSH_END, Help, Offer, Zone } from '../page-parts.tsx';

/**
 * Zero counts as unknown, like null, and gives an empty string. The callers rely on that to choose
 * wording without a figure instead of claiming zero bytes.
 */
const sizeOf = (bytes: number | null | undefined) => (bytes ? formatBytes(bytes) : '');

/**
 * With no size known the sentence reads "This frees disk space."
 */
const reclaimConfirmBody = (bytes: number | null) =>
  `This frees ${sizeOf(bytes) || 'disk space'}. Your conversations are already in the new format and are not affected. You will no longer be able to roll the box back to the old version.`;

const reclaimDoneMessage = (bytes: number) =>
  sizeOf(bytes) ? `Freed ${sizeOf(bytes)} of disk space` : 'Freed disk space';

/** Offers to delete the history that the box has kept from before its major upgrade. */
export function ReclaimRow() {
  // A bridge without this method yields undefined, which hides the row just as an unavailable
  // status does.
  const { data: status, reload } = useRead('reclaim', async () => installedApi().upgradeReclaimStatus?.());
  const [asking, setAsking] = useState(false);
  const reclaim = useAction(
    "Couldn't free the space",
    async () => {
      const result = await boxApi().upgradeReclaim();
      // The toast is raised only for an `ok` result. The result is returned either way, so that
      // `useAction` can judge a refusal too.
      if (result.ok) toast('reclaim', reclaimDoneMessage(result.freedBytes));
      return result;
    },
    { reload, isDone: (held: typeof status) => held?.available !== true },
  );

  // Must stay below the hooks: React needs them called in the same order on every render, also
  // when the row is hidden. It also lets the code below use `status` without a null check.
  if (status?.available !== true) return null;
  const text = (
    <>
      <b>Old conversation history (from before the OpenCode 2 upgrade)</b>
      <Help>
        {sizeOf(status.bytes) && `Using ${sizeOf(status.bytes)} on the box. `}
        {status.state === 'failed' && "A previous attempt didn't finish — you can run it again. "}
        Only needed to roll the box back.
      </Help>
    </>
  );
  return (
    <Zone slim>
      <Offer text={text}>
        <Button tone="danger" hook={FLUSH_END} loading={reclaim.busy} onClick={() => setAsking(true)}>
          Delete to free space
        </Button>
      </Offer>
      {reclaim.error && <ErrorLine message={reclaim.error} />}
      <ConfirmModal
        open={asking}
        title="Delete the old history?"
        body={reclaimConfirmBody(status.bytes)}
        confirmLabel="Delete"
        onCancel={() => setAsking(false)}
        onConfirm={() => {
          // Closes the question first; progress then shows on the button and a failure in the line
          // under it, both of which the dialog would cover.
          setAsking(false);
          void reclaim.run();
        }}
      />
    </Zone>
  );
}
