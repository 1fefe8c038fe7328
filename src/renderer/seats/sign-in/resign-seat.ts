/** Signing a seat back in. The box leaves the seat alone until it knows that the login is the same account. */
import type { BoxReply } from '../../../shared/box-calls.ts';
import { refreshAccounts, refreshAccountsAndUsage } from '../../foundation/accounts.ts';
import { boxApi } from '../../foundation/api.ts';
import { isObj } from '../../rules/values.ts';
import { accountsFailureMessage, liveSeatNoteParts } from '../seat-words.ts';
import { type Opening, SeatSignIn, type SignInTexts } from './seat-sign-in.ts';

/** The least time to read that it worked. */
const RESIGN_DONE_HOLD_MS = 1500;

export interface ResignTarget {
  provider: string;
  seatId: string;
  seatLabel: string;
  accountLabel?: string;
  email?: string;
}

type ResignStatus = BoxReply<'accounts:resign-status'>;

export class ResignSeat extends SeatSignIn<ResignStatus> {
  protected readonly texts: SignInTexts;

  constructor(private readonly target: ResignTarget) {
    super();
    // Part of all four texts, so that whichever way the sign-in ends early, the user reads that
    // the seat is as before.
    const unchanged = `${target.seatLabel} was not changed`;
    this.texts = {
      badCode: `That code didn't work (it may have expired). ${unchanged} — start the sign-in again.`,
      unreachable: `Couldn't reach the server to check the sign-in. ${unchanged} — try again once the box is reachable.`,
      cancelled: `Sign-in cancelled — ${unchanged}.`,
      notCancelled: `Couldn't cancel the sign-in on the server — it will expire by itself. ${unchanged}.`,
    };
  }

  /**
   * A call that throws is turned into a refusal by `begin`, so this deals only with replies.
   */
  protected async open(): Promise<Opening> {
    const { provider, seatId, seatLabel } = this.target;
    const reply = await boxApi().accountsResignSeat({ provider, seatId });
    if (isObj(reply) && !('error' in reply)) return { id: reply.flowId, connect: reply.connect };
    // Also takes a reply that is null or no object: its error is undefined and so differs from
    // `live-seat`.
    if (reply?.error !== 'live-seat') return { refusal: accountsFailureMessage(reply) };
    // The page's list may not know yet that the box uses this login; the refusal doesn't wait for
    // it.
    void refreshAccounts();
    const { command, after } = liveSeatNoteParts(provider);
    const advice = command ? ` Run ${command}${after}` : '';
    return {
      refusal: `${seatLabel} is now the login this box itself uses, so it can't be re-signed here.${advice}`,
    };
  }

  protected readStatus = (flowId: string) => boxApi().accountsResignStatus({ flowId });
  protected drop = (flowId: string) => boxApi().accountsResignCancel({ flowId });

  /**
   * The open id is cleared before this is called, so leaving during the hold cancels nothing on
   * the box.
   */
  protected async settle(_flowId: string, status: ResignStatus): Promise<void> {
    if (status.state !== 'ok') return this.fail(accountsFailureMessage(status));
    // The address that the box confirmed goes before the one known at the start.
    const email = status.seat?.email || this.target.email;
    const message = email
      ? `Signed back in as ${email}`
      : `${status.seat?.label || this.target.seatLabel} is signed back in`;
    // The message shows at once, but `held` lasts until both the refresh and the 1,500 ms are
    // over: a refresh of 400 ms ends it at 1,500, one of 3,000 ms at 3,000.
    const step = this.enter({ kind: 'done', message, held: true });
    await Promise.all([
      refreshAccountsAndUsage(),
      new Promise(resolve => setTimeout(resolve, RESIGN_DONE_HOLD_MS)),
    ]);
    // Does nothing if the user has left meanwhile, as the step has ended.
    this.patch(step, { held: false });
  }
}
