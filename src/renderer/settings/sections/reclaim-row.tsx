import { useState } from 'react';
import { boxApi, installedApi } from '../../foundation/api.ts';
import { Button } from '../../foundation/kit/buttons.tsx';
import { ConfirmModal } from '../../foundation/kit/dialogs.tsx';
import { ErrorLine } from '../../foundation/kit/notes.tsx';
import { useAction } from '../../foundation/use-action.ts';
import { useRead } from '../../foundation/use-read.ts';
import { failureText } from '../../rules/failures.ts';
import { formatBytes } from '../../rules/format.ts';
import { toast } from '../failure-notice.tsx';
import { FLUSH_END, Help, Offer, Zone } from '../page-parts.tsx';
import { useAmended } from '../use-amended.ts';

const sizeOf = (bytes: number | null | undefined) => (bytes ? formatBytes(bytes) : '');

const reclaimConfirmBody = (bytes: number | null) =>
  `This frees ${sizeOf(bytes) || 'disk space'}. Your conversations are already in the new format and are not affected. You will no longer be able to roll the box back to the old version.`;

const reclaimDoneMessage = (bytes: number) =>
  sizeOf(bytes) ? `Freed ${sizeOf(bytes)} of disk space` : 'Freed disk space';

async function readStatus() {
  try {
    return await installedApi().upgradeReclaimStatus?.();
  } catch (error) {
    console.warn('[reclaim] could not read the reclaim status:', error);
  }
}

/** Offers to delete the history that the box has kept from before its major upgrade. */
export function ReclaimRow() {
  const { data, reload } = useRead('reclaim', readStatus);
  const [status, amend] = useAmended(data);
  const [asking, setAsking] = useState(false);
  const [error, setError] = useState<string | null>(null);

  function fail(reason: unknown): void {
    const message = failureText(reason, "Couldn't free the space");
    toast('err-reclaim', message, 'error');
    setError(message);
  }

  const reclaim = useAction(null, async () => {
    setAsking(false);
    setError(null);
    const result = await boxApi().upgradeReclaim().catch(fail);
    if (result?.ok) {
      toast('reclaim', reclaimDoneMessage(result.freedBytes));
      amend(() => null);
    } else if (result) {
      fail(result.error);
      void reload();
    }
  });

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
      {error && <ErrorLine message={error} />}
      <ConfirmModal
        open={asking}
        title="Delete the old history?"
        body={reclaimConfirmBody(status.bytes)}
        confirmLabel="Delete"
        onCancel={() => setAsking(false)}
        onConfirm={() => reclaim.run()}
      />
    </Zone>
  );
}
