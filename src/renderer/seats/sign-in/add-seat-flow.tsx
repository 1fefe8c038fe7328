/*
 * Draws the way by which a further login is added for a provider, from the word on the terms to
 * the outcome. The gate either shows its note or hands over at once to the flow, which gives
 * useSeatFlow the means to build an AddSeat and draws the phase that comes back. The user's clicks
 * return to that object as a submitted code, a new account, a retry or a cancel. The
 * acknowledgement is kept in page storage and not only in component state, so a later gate can
 * read it. An account id, when given, changes the title and lets the gate stand aside.
 */
import { useState } from 'react';
import type { ProviderView } from '../../../shared/box-services.ts';
import { Button } from '../../foundation/kit/buttons.tsx';
import { classes } from '../../foundation/kit/classes.ts';
import { readText, writeText } from '../../foundation/page-storage.ts';
import looks from '../looks.module.css';
import { useBorrowedFocus } from '../pieces.tsx';
import { needsSecondAccountNote, providerLabel, SEAT_TOS_NOTE } from '../seat-words.ts';
import { AddSeat } from './add-seat.ts';
import { FlowFrame, Halt, Preparing, SeatSignInBlock, Succeeded } from './blocks.tsx';
import { type SeatFlowHost, useSeatFlow } from './use-seat-flow.ts';

const TOS_ACK_KEY = 'brelo:accounts:tosAck';

/**
 * Anything but '1', a missing entry included, counts as not acknowledged.
 */
const readTosAck = (): boolean => readText(TOS_ACK_KEY) === '1';

interface AddSeatFlowProps extends SeatFlowHost {
  provider: string;
  /** Without one the login becomes a new account. */
  accountId?: string;
  /**
   * For wording only: the title and the question say 'this account' without it.
   */
  accountLabel?: string;
}

/** Before a further account, once on this device, a word on the provider's terms. */
export function AddSeatGate({ view, ...props }: AddSeatFlowProps & { view?: ProviderView }) {
  // Worked out on mount, so a view that changes later neither brings the note up nor takes it
  // away. With no accountId, one listed account and no stored '1', `noted` starts as false and the
  // note shows.
  const [noted, setNoted] = useState(() => !!props.accountId || !needsSecondAccountNote(view, readTosAck()));
  const agree = useBorrowedFocus<HTMLButtonElement>();
  if (noted) return <AddSeatFlow {...props} />;
  const acknowledge = () => {
    // The stored mark spares later gates the note; the state below lets this one go on, since
    // storage isn't read again.
    writeText(TOS_ACK_KEY, '1');
    setNoted(true);
  };
  return (
    <div className={classes(looks.pile, looks.nest)}>
      <Halt tone="warn" message={SEAT_TOS_NOTE}>
        <Button tone="primary" buttonRef={agree} onClick={acknowledge}>
          I understand
        </Button>
        <Button tone="ghost" onClick={props.onCancel}>
          Cancel
        </Button>
      </Halt>
    </div>
  );
}

/**
 * Either name may be missing: without `orgName` the brackets go too.
 */
function otherOrgQuestion(orgName: string | undefined, accountLabel: string | undefined): string {
  const account = accountLabel ? `“${accountLabel}”` : 'this account';
  return `That sign-in belongs to a different organization${orgName ? ` (${orgName})` : ''}, so it can't join ${account}. Create a new account for it?`;
}

function AddSeatFlow({ provider, accountId, accountLabel, ...host }: AddSeatFlowProps) {
  // AddSeat keeps the provider and the account id it was built with, so props that change later
  // don't reach it.
  const { flow, phase, since, cancel } = useSeatFlow(() => new AddSeat(provider, accountId), host);
  const title = accountId
    ? `Add a seat to ${accountLabel ?? 'this account'}`
    : `Add a ${providerLabel(provider)} account`;
  // The frame gets the phase's kind because it looks after the focus when that changes. While an
  // account is being created, its button is only ariaDisabled; a click that still gets through is
  // turned away by the busy check in `createAccount`.
  return (
    <FlowFrame title={title} kind={phase.kind} closeLabel="Cancel" onClose={cancel}>
      {phase.kind === 'starting' && <Preparing />}
      {(phase.kind === 'claude' || phase.kind === 'device') && (
        <SeatSignInBlock phase={phase} since={since} onSubmitCode={flow.submitCode} onCancel={cancel} />
      )}
      {phase.kind === 'different-org' && (
        <Halt tone="warn" message={otherOrgQuestion(phase.orgName, accountLabel)}>
          <Button tone="primary" ariaDisabled={phase.busy} onClick={flow.createAccount}>
            {phase.busy ? '…' : 'Create new account'}
          </Button>
          <Button tone="ghost" disabled={phase.busy} onClick={cancel}>
            Cancel
          </Button>
        </Halt>
      )}
      {phase.kind === 'done' && <Succeeded message={phase.message} />}
      {phase.kind === 'failed' && (
        <Halt tone="danger" message={phase.message}>
          <Button tone="default" onClick={flow.retry}>
            Try again
          </Button>
        </Halt>
      )}
    </FlowFrame>
  );
}
