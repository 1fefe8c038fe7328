/** The dialog that signs a seat back in. Reach it through `late-resign.ts`. */
import { Button } from '../../foundation/kit/buttons.tsx';
import { Modal } from '../../foundation/kit/dialogs.tsx';
import looks from '../looks.module.css';
import { FlowFrame, Halt, Preparing, SeatSignInBlock, Succeeded } from './blocks.tsx';
import { ResignSeat, type ResignTarget } from './resign-seat.ts';
import { type SeatFlowHost, useSeatFlow } from './use-seat-flow.ts';

/**
 * The rest pattern keeps the two host callbacks out of the target. They go to the hook alone: the
 * dialog's own ways out call the hook's `cancel` and never `onCancel` directly, because the flow
 * may have a sign-in open on the box.
 */
export function ResignSeatFlow({ onDone, onCancel, ...target }: ResignTarget & SeatFlowHost) {
  const { seatLabel, accountLabel, email } = target;
  const { flow, phase, since, cancel } = useSeatFlow(() => new ResignSeat(target), { onDone, onCancel });
  const title = `Sign ${seatLabel} back in`;
  // An empty email counts as unknown: with the account label `Work` it reads `Work · email
  // unknown`.
  const whose = `${accountLabel ? `${accountLabel} · ` : ''}${email || 'email unknown'}`;
  // Separate conditions instead of a switch, because the note on the account stands above several
  // phases. A `done` that is still `held` shows its message like any other.
  return (
    <Modal size="lg" label={title} onDismiss={cancel} stays>
      <FlowFrame inDialog title={title} note={whose} kind={phase.kind} closeLabel="Cancel" onClose={cancel}>
        {phase.kind !== 'done' && phase.kind !== 'failed' && (
          <p className={looks.faint}>
            Sign in with {email || "this seat's account"}. {seatLabel} stays as it is until the sign-in is
            confirmed to be the same account.
          </p>
        )}
        {phase.kind === 'starting' && <Preparing />}
        {(phase.kind === 'claude' || phase.kind === 'device') && (
          <div className={looks.nest}>
            <SeatSignInBlock phase={phase} since={since} onSubmitCode={flow.submitCode} onCancel={cancel} />
          </div>
        )}
        {phase.kind === 'done' && <Succeeded message={phase.message} />}
        {phase.kind === 'failed' && (
          <Halt tone="danger" message={phase.message}>
            <Button tone="default" onClick={flow.retry}>
              Try again
            </Button>
            <Button tone="ghost" onClick={cancel}>
              Close
            </Button>
          </Halt>
        )}
      </FlowFrame>
    </Modal>
  );
}
