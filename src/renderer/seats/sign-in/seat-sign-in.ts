/** A sign-in that the box holds open for a seat, new or old, until it knows the outcome. */
import type { SeatConnect } from '../../../shared/accounts.ts';
import { useStore } from '../../foundation/store/store.ts';
import { isNonEmptyText, textIn } from '../../rules/values.ts';
import { ACCOUNTS_ERROR_FALLBACK } from '../seat-words.ts';
import { type ClaudeLogin, dropLogin, typeCode, watchLogin } from './claude-login.ts';
import { type CommonPhase, Flow, quietly, type Step } from './flow.ts';
import { UNREACHABLE_TEXT } from './sign-in.ts';

const SEAT_POLL_INTERVAL_MS = 2000;
/** How long the box keeps a pending sign-in. */
export const SERVER_LOGIN_LIMIT_MS = 900_000;
/** A little longer, so that as a rule the box's own words tell of the end. */
const CLIENT_LIMIT_MS = SERVER_LOGIN_LIMIT_MS + 30_000;

export type RunningSignIn =
  ({ kind: 'claude' } & ClaudeLogin) | { kind: 'device'; url: string; instructions: string };

export type SeatSignInPhase =
  | CommonPhase
  | RunningSignIn
  | { kind: 'different-org'; orgName?: string; busy: boolean }
  /** While it is `held`, the message shows and the host isn't told yet. */
  | { kind: 'done'; message: string; held?: boolean };

function signInFromConnect(connect: SeatConnect | null | undefined): RunningSignIn | null {
  if (connect?.shape === 'claude-login' && isNonEmptyText(connect.sessionKey)) {
    return { kind: 'claude', sessionKey: connect.sessionKey, cwd: textIn(connect.cwd, '~'), url: '' };
  }
  if (connect?.shape !== 'oauth-auto') return null;
  return { kind: 'device', url: textIn(connect.url), instructions: textIn(connect.instructions) };
}

export type Opening = { id: string; connect: SeatConnect } | { refusal: string };

export interface SignInTexts {
  badCode: string;
  unreachable: string;
  cancelled?: string;
  notCancelled: string;
}

export abstract class SeatSignIn<Status extends { state: string }> extends Flow<SeatSignInPhase> {
  /** What the box has to be told to drop when the user leaves. */
  protected openId: string | null = null;
  protected abstract readonly texts: SignInTexts;

  protected abstract open(): Promise<Opening>;
  protected abstract readStatus(id: string): Promise<Status>;
  protected abstract drop(id: string): Promise<unknown>;
  /** The box has an outcome. */
  protected abstract settle(id: string, status: Status): void;

  protected async begin(step: Step): Promise<void> {
    const opening = await this.open().catch((): Opening => ({ refusal: UNREACHABLE_TEXT }));
    if ('refusal' in opening) {
      if (!step.ended) this.fail(opening.refusal);
      return;
    }
    const { id, connect } = opening;
    const signIn = signInFromConnect(connect);
    if (signIn && !step.ended) return this.follow(id, signIn);
    void quietly(this.drop(id));
    if (signIn?.kind === 'claude') dropLogin(signIn.sessionKey);
    if (!step.ended) this.fail("This provider's sign-in can't be started from here yet.");
  }

  private follow(id: string, signIn: RunningSignIn): void {
    this.openId = id;
    const step = this.enter(signIn);
    const isOpen = () => this.openId === id && !step.ended;
    if (signIn.kind === 'claude') {
      watchLogin(step, signIn.sessionKey, {
        patch: fields => this.patch(step, fields),
        onFailedExit: () => isOpen() && this.giveUp(this.texts.badCode),
      });
    }
    let asking = false;
    step.every(SEAT_POLL_INTERVAL_MS, async () => {
      if (asking || !isOpen()) return;
      const isLate = step.hasLasted(CLIENT_LIMIT_MS);
      asking = true;
      const answer = await quietly(this.readStatus(id).then(status => ({ status })));
      asking = false;
      if (!isOpen()) return;
      if (answer?.status && answer.status.state !== 'pending') {
        this.openId = null;
        this.settle(id, answer.status);
      } else if (isLate) {
        this.giveUp(answer ? ACCOUNTS_ERROR_FALLBACK : this.texts.unreachable);
      }
    });
  }

  /** Ends with the phase: once the code is typed, there is nothing to do but wait for the box. */
  readonly submitCode = async (code: string): Promise<void> => {
    const { phase, step } = this;
    if (phase.kind !== 'claude') return;
    const typed = await typeCode(phase.sessionKey, code, fields => this.patch(step, fields));
    if (typed) await new Promise<void>(resolve => step.onEnd(resolve));
  };

  /** The user leaves: `close` follows the box's answer, unless the flow has gone by then. */
  async cancel(close: () => void): Promise<void> {
    const { step } = this;
    const id = this.takeOpenId();
    if (id === null) return close();
    const { cancelled, notCancelled } = this.texts;
    const { pushAppToast } = useStore.getState();
    try {
      await this.drop(id);
      if (cancelled) pushAppToast({ message: cancelled });
    } catch {
      pushAppToast({ tone: 'error', message: notCancelled });
    }
    if (!step.ended) close();
  }

  protected override leave(): void {
    this.dropOpen();
    super.leave();
  }

  private giveUp(message: string): void {
    this.dropOpen();
    this.fail(message);
  }

  private dropOpen(): void {
    const id = this.takeOpenId();
    if (id !== null) void quietly(this.drop(id));
  }

  private takeOpenId(): string | null {
    const id = this.openId;
    this.openId = null;
    return id;
  }
}
