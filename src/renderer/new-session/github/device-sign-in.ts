/** Signs the box in to GitHub by a code that the user enters there. The sign-in itself never reaches the page. */
import { createStore } from 'zustand/vanilla';
import type { DeviceGrant } from '../../../shared/forge.ts';
import { boxApi } from '../../foundation/api.ts';
import { copyText } from '../../foundation/kit/copy-button.tsx';
import { ship } from '../../foundation/log.ts';
import { messageOf } from '../../rules/failures.ts';
import { orOverdue } from '../../rules/shared-read.ts';
import { numOrNull, strOrNull } from '../../rules/values.ts';

/**
 * Failures in a row; an answer of "pending" sets the count back to zero.
 */
const MAX_CONSECUTIVE_ERRORS = 3;
/**
 * The shortest pause between two polls, even if the box names a shorter one or none.
 */
const MIN_INTERVAL_S = 5;
const UNREACHABLE = "Couldn't reach the server. Try again.";

export type SignInStage =
  | { stage: 'starting' | 'not-configured' | 'expired' }
  | { stage: 'code'; grant: DeviceGrant; deadline: number; autoCopied: boolean }
  | { stage: 'error'; message: string };

/**
 * Rounds down to whole seconds: 65,400 ms gives "1:05". A negative time or NaN gives "0:00".
 */
export function countdownLabel(remainingMs: number): string {
  const seconds = Math.max(0, Math.floor(remainingMs / 1000) || 0);
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`;
}

/**
 * Each start makes one run with a signal of its own. The run moves the store through its stages
 * and ends in a last stage or in a call of onConnected, unless it was stopped.
 */
export class DeviceSignIn {
  readonly store = createStore<SignInStage>(() => ({ stage: 'starting' }));
  private ending = new AbortController();

  constructor(private readonly onConnected: () => void) {}

  /** Also begins anew, after a failure. */
  start = (): void => {
    // Ends a run that may still be waiting, so that there aren't two polling at once.
    this.stop();
    this.ending = new AbortController();
    // Held in a constant because `ending` is replaced by the next start, and this run must go by
    // its own signal.
    const { signal } = this.ending;
    // The second argument replaces the whole state; merging would leave the fields of an earlier
    // stage behind.
    this.store.setState({ stage: 'starting' }, true);
    void this.run(signal)
      .catch((): SignInStage => ({ stage: 'error', message: UNREACHABLE }))
      .then(outcome => {
        // A stopped run rejects through throwIfAborted and arrives here as an error, which must
        // not overwrite the stage of its successor.
        if (signal.aborted) return;
        if (outcome === 'connected') this.onConnected();
        else this.store.setState(outcome, true);
      });
  };

  /** The box isn't told. */
  stop = (): void => this.ending.abort();

  private async run(signal: AbortSignal): Promise<SignInStage | 'connected'> {
    const { notConfigured, connected, grant } = await boxApi().forgeDeviceStart();
    // Without this, an answer that comes after a stop would still put its code on show.
    signal.throwIfAborted();
    if (notConfigured) return { stage: 'not-configured' };
    if (connected) return 'connected';
    if (!grant || !strOrNull(grant.userCode) || !strOrNull(grant.verificationUri))
      return { stage: 'error', message: UNREACHABLE };
    // For the countdown alone. The polling doesn't look at it and goes on until the box says that
    // the code has expired.
    const deadline = Date.now() + grant.expiresIn * 1000;
    this.store.setState({ stage: 'code', grant, deadline, autoCopied: false }, true);
    // Not waited for, so a clipboard that refuses doesn't hold up the polling.
    void this.copy(grant.userCode);
    const outcome = await this.poll(grant, signal);
    if (outcome === 'connected') return outcome;
    // The answer that told of the sign-in may have been lost, and the box has forgotten its code.
    const status = await orOverdue(boxApi().forgeStatus()).catch(() => null);
    return status?.connected ? 'connected' : outcome;
  }

  private async copy(code: string): Promise<void> {
    try {
      await copyText(code);
      // The sign-in may have moved on while the code was being copied, and then the stage is left
      // as it is.
      this.store.setState(shown => (shown.stage === 'code' ? { ...shown, autoCopied: true } : shown));
    } catch {
      // The code has a button of its own.
    }
  }

  private async poll(grant: DeviceGrant, signal: AbortSignal): Promise<SignInStage | 'connected'> {
    // In seconds. A missing value becomes 0, which the pause below raises to 5; a value of 8 stays
    // 8.
    let interval = numOrNull(grant.pollInterval) ?? 0;
    let errors = 0;
    for (;;) {
      await new Promise(resolve => setTimeout(resolve, Math.max(interval, MIN_INTERVAL_S) * 1000));
      signal.throwIfAborted();
      let message: string;
      try {
        const { status, pollInterval, error } = await boxApi().forgeDevicePoll({ grantId: grant.grantId });
        if (status === 'done') return 'connected';
        if (status === 'expired') return { stage: 'expired' };
        if (status === 'pending') {
          errors = 0;
          // A missing interval or one of 0 keeps the former one.
          interval = numOrNull(pollInterval) || interval;
          continue;
        }
        // Any other status counts as an error, though not yet as the end: it is polled again until
        // the limit is reached.
        message = strOrNull(error) ?? 'GitHub sign-in failed.';
      } catch (failure) {
        ship('warn', 'github device poll failed', { error: messageOf(failure) });
        message = UNREACHABLE;
      }
      errors += 1;
      // The third error in a row ends the sign-in with its own message; the two before it are not
      // shown.
      if (errors >= MAX_CONSECUTIVE_ERRORS) return { stage: 'error', message };
    }
  }
}
