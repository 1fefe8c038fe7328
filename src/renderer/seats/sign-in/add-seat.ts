/** One more login for a provider: a seat in an account that is there, or a new account. */
import type { BoxReply } from '../../../shared/box-calls.ts';
import { refreshAccountsAndUsage } from '../../foundation/accounts.ts';
import { boxApi } from '../../foundation/api.ts';
import { useStore } from '../../foundation/store/store.ts';
import { isObj } from '../../rules/values.ts';
import { changeSeats } from '../change-seats.ts';
import { findSeat } from '../places.ts';
import { wholeView } from '../seat-choice.ts';
import { accountsFailureMessage, providerLabel } from '../seat-words.ts';
import { BAD_CODE_TEXT } from './claude-login.ts';
import { type Opening, SeatSignIn } from './seat-sign-in.ts';

type SeatStatus = BoxReply<'accounts:seat-status'>;

/**
 * Gives SeatSignIn its box calls and its wording. `settle` turns the box's verdict into a phase; a
 * login of another organisation waits there until the user calls `createAccount` or leaves.
 */
export class AddSeat extends SeatSignIn<SeatStatus> {
  protected readonly texts = {
    badCode: BAD_CODE_TEXT,
    unreachable:
      "Couldn't reach the server to check the sign-in. If you finished it, the seat will appear in the list once the box is reachable.",
    notCancelled: "Couldn't cancel the sign-in on the server — it will expire by itself.",
  };

  constructor(
    private readonly provider: string,
    private readonly accountId: string | undefined,
  ) {
    super();
  }

  protected async open(): Promise<Opening> {
    const { provider, accountId } = this;
    // Without an account id the spread adds nothing: the request then has no `accountId` key at
    // all and asks for a new account.
    const reply = await boxApi().accountsAddSeat({ provider, ...(accountId && { accountId }) });
    // A refusal is returned, not thrown, and a reply that is no object counts as one. A rejected
    // call isn't caught here and goes on to the caller.
    if (!isObj(reply) || 'error' in reply) return { refusal: accountsFailureMessage(reply) };
    return { id: reply.seatId, connect: reply.connect };
  }

  protected readStatus = (seatId: string) => boxApi().accountsSeatStatus({ seatId });
  protected drop = (seatId: string) => boxApi().accountsCancelSeat({ seatId });

  /**
   * Takes the status as final: one that is still pending would fall through to the last branch and
   * fail the flow, so it must not be passed in.
   */
  protected settle(seatId: string, status: SeatStatus): void {
    if (status.state === 'ok') {
      // The box's own id for the seat goes first; the polled one stands in when the status carries
      // no seat.
      void this.finish(status.seat?.id ?? seatId, status.seat?.label ?? 'the new seat', !!this.accountId);
    } else if (status.error === 'different-org') {
      // `createAccount` needs this id and does nothing while it is null.
      this.openId = seatId;
      this.enter({ kind: 'different-org', orgName: status.orgName, busy: false });
    } else {
      this.fail(accountsFailureMessage(status));
    }
  }

  /** For a login of another organisation. */
  readonly createAccount = async (): Promise<void> => {
    // Taken before the first await, so that what follows the box's answer still concerns the step
    // and the login the user clicked on.
    const { phase, step, openId: seatId } = this;
    if (phase.kind !== 'different-org' || phase.busy || seatId === null) return;
    this.patch(step, { busy: true });
    const confirm = () => boxApi().accountsAddSeatConfirm({ seatId, newAccount: true });
    const ending = await changeSeats(confirm, {
      provider: this.provider,
      whatFailed: "Couldn't create the account",
      // The view has to hold the seat before the account counts as created.
      isDone: view => findSeat(view, seatId) !== null,
    });
    if (!ending.done) {
      // The question stands again and its buttons work, so the user can retry or cancel.
      this.patch(step, { busy: false });
      const { message } = ending;
      if (message) useStore.getState().pushAppToast({ tone: 'error', message });
    } else if (!step.ended) {
      // The login has become a seat, so the id no longer stands for one that awaits a decision.
      this.openId = null;
      await this.finish(seatId, phase.orgName ?? 'the new account', false);
    }
  };

  private async finish(seatId: string, fallbackLabel: string, joinedAccount: boolean): Promise<void> {
    const { step, provider } = this;
    // Comes before the store is read, because the labels below are those of the refreshed list.
    await refreshAccountsAndUsage();
    if (step.ended) return;
    const view = useStore.getState().accounts.find(each => each?.provider === provider);
    const place = findSeat(view && wholeView(view), seatId);
    // Stays as it is when the list doesn't hold the seat: for 'claude' and a status without a seat
    // it reads 'Added the new seat to Claude.'
    let message = `Added ${fallbackLabel} to ${providerLabel(provider)}.`;
    if (place && joinedAccount) message = `Added ${place.seat.label} to ${place.account.label}.`;
    else if (place)
      message = `Added the account “${place.account.label}” — ${place.seat.email || place.seat.label} is signed in.`;
    this.enter({ kind: 'done', message });
  }
}
