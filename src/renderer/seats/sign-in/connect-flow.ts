/** Connecting a provider for the first time, in whichever way the box says that it is done. */

import type {
  ProviderAuthReply,
  ProviderAuthRequest,
  SubscriptionProviderStatus,
} from '../../../shared/accounts.ts';
import { killPty } from '../../files/terminal/pty-queue.ts';
import { boxApi } from '../../foundation/api.ts';
import { ofBox } from '../../foundation/box-left.ts';
import { createChange } from '../../foundation/change.ts';
import { nowMs } from '../../foundation/clock.ts';
import { refreshModelCatalog } from '../../foundation/model-catalog.ts';
import { useStore } from '../../foundation/store/store.ts';
import { withoutSecret } from '../../rules/failures.ts';
import { CLAUDE_SITE_URL } from '../../rules/hosts.ts';
import { listOf, numOrNull, textIn } from '../../rules/values.ts';
import { isAnyTurnRunning, putRestartOff, restartChatEngine } from '../restart-engine.ts';
import { BAD_CODE_TEXT, type ClaudeLogin, dropLogin, typeCode, watchLogin } from './claude-login.ts';
import { type CommonPhase, Flow, quietly, type Step } from './flow.ts';
import { deviceAuthErrorMessage, isPollExpired, UNREACHABLE_TEXT } from './sign-in.ts';

const DEVICE_POLL_INTERVAL_MS = 3000;
/** For the countdown only: it is the box that lets a code expire. */
export const DEVICE_POLL_LIMIT_MS = 900_000;
const CLAUDE_POLL_INTERVAL_MS = 1000;
const CLAUDE_POLL_LIMIT_MS = 300_000;
const CLAUDE_INSTALL_POLL_INTERVAL_MS = 2000;
export const CLAUDE_INSTALL_POLL_LIMIT_MS = 300_000;
const RESTART_POLL_INTERVAL_MS = 3000;
/**
 * Counted from the end of the restart. The first check to begin after these 30 s is the last one,
 * and a question that is still open then has until 40 s, this limit plus LAST_ANSWER_MS.
 */
const RESTART_POLL_LIMIT_MS = 30_000;
/** A last question that is still unanswered after so long won't help. */
const LAST_ANSWER_MS = 10_000;

/**
 * From 'starting' the way leads to one of the forms of sign-in, and success in any of them passes
 * through 'applying' to 'done'. 'endsTurns' can stand in two places: before a Claude login or its
 * installer, and before the restart.
 */
export type ConnectPhase =
  | CommonPhase
  | { kind: 'waiting'; url: string; instructions: string }
  | { kind: 'needsCode'; url: string; instructions: string; methodIndex: number; inputError?: string }
  | { kind: 'needsKey'; consoleUrl: string | null; inputError?: string }
  | ({ kind: 'needsClaudeLogin' } & ClaudeLogin)
  | { kind: 'installingClaudeCli'; sessionKey: string; cwd: string }
  /** `isSaved`: the credential, so that only the restart is left. */
  | { kind: 'endsTurns'; isSaved: boolean; goOn: () => void }
  | { kind: 'applying' }
  | { kind: 'done' }
  | { kind: 'installFailed'; message: string };

/**
 * Typed as a Record over the kinds, so a new phase without a label doesn't compile.
 */
const PHASE_LABELS: Record<ConnectPhase['kind'], string> = {
  starting: 'Connecting…',
  waiting: 'Waiting for sign-in',
  needsCode: 'Enter the code',
  needsKey: 'Enter your API key',
  needsClaudeLogin: 'Awaiting Claude sign-in',
  installingClaudeCli: 'Installing the Claude CLI',
  endsTurns: 'Agents are working',
  applying: 'Applying…',
  done: 'Connected',
  failed: 'Failed',
  installFailed: 'Failed',
};

export const connectPhaseLabel = ({ kind }: ConnectPhase): string => PHASE_LABELS[kind];

/**
 * Has no full stop, because one message closes it with a stop and the other goes on with 'from'
 * and the site.
 */
const INSTALL_ADVICE = 'The server itself is fine — try again, use a different model, or install it manually';

/** Null for a reply to another action. */
export async function askProviderAuth(request: ProviderAuthRequest): Promise<ProviderAuthReply | null> {
  // A rejected call isn't caught here: callers either add a catch of their own or wrap the call in
  // `quietly`.
  const reply = await boxApi().opencodeProviderAuth(request);
  return reply?.action === request.action ? reply : null;
}

interface PendingLogin {
  /**
   * The same key serves to poll the login, to type into its terminal and to drop it.
   */
  sessionKey: string;
  /** By the box's clock. */
  startedAt: number;
  cwd: string;
}

/** A provider has come online. Its card may have been closed meanwhile: whoever lists providers reads them again. */
export const providersOnline = createChange();

/** The box knows a device sign-in only by its provider: a cancel would hit the one that was started last. */
const lastStarts = ofBox(new Map<string, Step>());

/**
 * `begin` asks the box how the provider signs in and enters the phase for it; a submitted value or
 * polling then brings the credential, and `apply` restarts the chat engine and waits for the
 * provider to show as connected. An answer may come after its step has ended, so look at
 * `step.ended` after an await before changing the phase.
 */
export class ConnectFlow extends Flow<ConnectPhase> {
  /**
   * Set by `leave` and cleared by `start`. `ask` and `stayOffline` read it, since applying goes on
   * when the card has gone.
   */
  private isLeft = false;
  /** The user has been asked. */
  private mayEndTurns = false;

  constructor(private readonly id: string) {
    super();
  }

  protected async begin(step: Step): Promise<void> {
    // Noted before the request goes out, so that a later start for the same provider replaces it
    // and `dropLateStart` can tell that this one is no longer the latest.
    lastStarts.set(this.id, step);
    // A yes from an earlier run doesn't count for this one.
    this.mayEndTurns = false;
    // The marker keeps a failed call apart from null, which means a reply to another action.
    const reply = await askProviderAuth({ action: 'start', id: this.id }).catch(() => 'unreachable' as const);
    if (reply === 'unreachable') return step.ended ? undefined : this.fail(UNREACHABLE_TEXT);
    // Looked at before the reply is judged, because the box may have begun a login that nobody
    // waits for any more.
    if (step.ended) return this.dropLateStart(step, reply);
    if (!reply) return this.fail('Unexpected response from the server.');
    const page = { url: textIn(reply.url), instructions: textIn(reply.instructions) };
    if (reply.shape === 'claude-login') return this.findCli(step, reply);
    // The polling hangs on the step that `enter` returns for 'waiting', not on the one that
    // `begin` was given.
    if (reply.shape === 'oauth-auto') return this.waitForDevice(this.enter({ kind: 'waiting', ...page }));
    if (reply.shape === 'oauth-code') {
      this.enter({ kind: 'needsCode', ...page, methodIndex: numOrNull(reply.methodIndex) ?? 0 });
      return;
    }
    // Every other shape is asked for a key. The console link is an extra: without a status it is
    // null and the form still opens.
    const status = await this.readStatus();
    if (!step.ended) this.enter({ kind: 'needsKey', consoleUrl: status?.console ?? null });
  }

  /** The user had left by the time that the box began. */
  private dropLateStart(step: Step, reply: ProviderAuthReply | null): void {
    // A Claude login has a key of its own, so dropping it hits no other. A device cancel goes out
    // only while this step is the latest: if start A is followed by start B, A's late reply sends
    // nothing and B lives on.
    if (reply?.shape === 'claude-login') dropLogin(textIn(reply.sessionKey));
    else if (reply?.shape === 'oauth-auto' && lastStarts.get(this.id) === step)
      void quietly(askProviderAuth({ action: 'oauth-cancel', id: this.id }));
  }

  /** What the user has pasted: a code or a key. */
  readonly submit = async (value: string): Promise<void> => {
    const { phase, step, id } = this;
    // Here the code only goes into the CLI's terminal, and the polling in `logIn` finds out
    // whether it worked. The other two kinds get their verdict from the box at once, through
    // `handIn`.
    if (phase.kind === 'needsClaudeLogin') {
      await typeCode(phase.sessionKey, value, fields => this.patch(step, fields));
    } else if (phase.kind === 'needsCode') {
      await this.handIn(
        { action: 'code', id, methodIndex: phase.methodIndex, code: value },
        value,
        'Sign-in failed',
      );
    } else if (phase.kind === 'needsKey') {
      await this.handIn({ action: 'key', id, key: value }, value, 'Save failed');
    }
  };

  private async handIn(request: ProviderAuthRequest, value: string, whatFailed: string): Promise<void> {
    const { step } = this;
    const reply = await askProviderAuth(request).catch(() =>
      this.patch(step, { inputError: UNREACHABLE_TEXT }),
    );
    // A null reply is passed over: the phase stays as it is and the user can submit again.
    if (!reply || step.ended) return;
    if (reply.ok === true) return void this.apply({ restarted: false });
    // For a key, 'unauthorized' becomes 'That key didn't work. Try again.' Other errors are
    // quoted, with the typed value taken out in case the box repeats it.
    const inputError =
      reply.error === 'unauthorized'
        ? `That ${request.action} didn't work. Try again.`
        : `${whatFailed}: ${withoutSecret(textIn(reply.error) || 'unknown', value)}`;
    this.patch(step, { inputError });
  }

  /**
   * Undefined stands both for a provider that isn't listed and for an answer that didn't come;
   * callers can't tell the two apart.
   */
  private async readStatus(): Promise<SubscriptionProviderStatus | undefined> {
    const reply = await quietly(askProviderAuth({ action: 'status' }));
    return listOf(reply?.providers).find(provider => provider?.id === this.id);
  }

  private waitForDevice(step: Step): void {
    const { id } = this;
    let settled = false;
    // Leaving while the sign-in is open cancels it on the box. After a verdict no cancel is sent,
    // as it could hit a newer sign-in of the same provider.
    step.onEnd(() => settled || quietly(askProviderAuth({ action: 'oauth-cancel', id })));
    step.every(DEVICE_POLL_INTERVAL_MS, async () => {
      const reply = await quietly(askProviderAuth({ action: 'oauth-status', id }));
      // Anything but 'ok' and 'error', a failed call included, decides nothing, and the next round
      // asks again.
      if (step.ended || (reply?.state !== 'ok' && reply?.state !== 'error')) return;
      // Set before the phase changes, so that the callback above already finds it true.
      settled = true;
      if (reply.state === 'ok') void this.apply({ restarted: false });
      else this.fail(deviceAuthErrorMessage(reply.error));
    });
  }

  private async findCli(step: Step, reply: ProviderAuthReply): Promise<void> {
    const login = {
      sessionKey: textIn(reply.sessionKey),
      startedAt: numOrNull(reply.startedAt) ?? nowMs(),
      cwd: textIn(reply.cwd, '~'),
    };
    const [cli, endsTurns] = await Promise.all([
      quietly(boxApi().opencodeClaudeCliStatus()),
      // At the end of this sign-in the box restarts its chat engine by itself.
      isAnyTurnRunning(),
    ]);
    // No phase has taken charge of the login yet, so it has to be dropped here.
    if (step.ended) return dropLogin(login.sessionKey);
    // Only an answer that doesn't report the CLI as installed leads to the installer. Without any
    // answer the sign-in is tried anyway.
    const goOn = () => (cli && cli.installed !== true ? this.install(login) : this.logIn(login));
    if (endsTurns) this.ask(false, goOn, () => dropLogin(login.sessionKey));
    else goOn();
  }

  /** Before a restart of the chat engine that would end somebody's turn. */
  private ask(isSaved: boolean, act: () => void, giveUp: () => void): void {
    // The flag goes up before `act`, which leads to another phase: the callback below would
    // otherwise give up the very thing the user has agreed to.
    const goOn = () => {
      this.mayEndTurns = true;
      act();
    };
    const step = this.enter({ kind: 'endsTurns', isSaved, goOn });
    step.onEnd(() => this.mayEndTurns || giveUp());
    // With the card gone there is nobody to ask, so the step ends at once and `giveUp` runs.
    if (this.isLeft) step.end();
  }

  private install(login: PendingLogin): void {
    const sessionKey = `claude-install-${nowMs()}`;
    const step = this.enter({ kind: 'installingClaudeCli', sessionKey, cwd: login.cwd });
    const giveUp = (message: string) => void this.enter({ kind: 'installFailed', message });
    let exited = false;
    let installed = false;
    step.onEnd(
      boxApi().onPtyEvent(event => {
        exited ||= event?.sessionKey === sessionKey && event.kind === 'exit';
      }),
    );
    step.onEnd(() => {
      killPty(sessionKey);
      // After a successful install the login must live on, because `logIn` takes it over under the
      // same key. In every other ending it is dropped with the installer.
      if (!installed) dropLogin(login.sessionKey);
    });
    step.every(CLAUDE_INSTALL_POLL_INTERVAL_MS, async () => {
      // At one check every 2 s, the 300 s allow for about 150 of them.
      if (step.hasLasted(CLAUDE_INSTALL_POLL_LIMIT_MS))
        return giveUp(`The Claude CLI didn't install in time. ${INSTALL_ADVICE}.`);
      // An answer from before the installer's end says nothing of its success.
      const hadExited = exited;
      const cli = await quietly(boxApi().opencodeClaudeCliStatus());
      if (!cli || step.ended) return;
      // Set before `logIn` is called, so that the end of this step doesn't drop the login that is
      // about to be used.
      installed = cli.installed === true;
      if (installed) this.logIn(login);
      else if (hadExited)
        giveUp(
          `The Claude CLI installer exited without installing the binary. ${INSTALL_ADVICE} from ${CLAUDE_SITE_URL}.`,
        );
    });
  }

  private logIn({ sessionKey, startedAt, cwd }: PendingLogin): void {
    const step = this.enter({ kind: 'needsClaudeLogin', sessionKey, cwd, url: '' });
    let exited = false;
    // The watcher fills in the link and cleans up when the step ends. A bad exit is only noted
    // here; the polling below decides what it means.
    watchLogin(step, sessionKey, {
      patch: fields => this.patch(step, fields),
      onFailedExit: () => {
        exited = true;
      },
    });
    step.every(CLAUDE_POLL_INTERVAL_MS, async () => {
      if (step.hasLasted(CLAUDE_POLL_LIMIT_MS))
        return this.fail("The Claude sign-in didn't complete in time. Try again.");
      // The box has the last word, also after the CLI has ended badly.
      const hadExited = exited;
      const reply = await quietly(askProviderAuth({ action: 'claude-status', sessionKey, startedAt }));
      // An `ok` of false settles nothing, not even after a bad exit: the polling goes on until
      // another answer or the time limit.
      if (step.ended || reply?.ok === false) return;
      const state = reply?.progress?.state;
      // 'completed' tells `apply` that the box sees to the restart; 'pre-existing' leaves it to
      // `apply`.
      if (state === 'completed' || state === 'pre-existing')
        void this.apply({ restarted: state === 'completed' });
      else if (reply && hadExited) this.fail(BAD_CODE_TEXT);
    });
  }

  /** The chat engine learns of a credential only when it starts. */
  private async apply({ restarted }: { restarted: boolean }): Promise<void> {
    const step = this.enter({ kind: 'applying' });
    const { boxSeq, setOpencodeRestartNeeded } = useStore.getState();
    // Asked only when the restart is still to come and the user hasn't agreed yet. A yes calls
    // `apply` again with `mayEndTurns` set, so the question isn't put twice.
    if (!restarted && !this.mayEndTurns && (await isAnyTurnRunning()))
      return this.ask(true, () => void this.apply({ restarted }), putRestartOff);
    if (restarted) setOpencodeRestartNeeded(false);
    else await quietly(restartChatEngine());
    // An engine with much to do restarts slowly: the provider's own time begins here.
    const restartedAt = nowMs();
    const hasHad = (ms: number) => isPollExpired(restartedAt, nowMs(), ms);
    // Lets one question run at a time: while it is open, further rounds send nothing and only
    // watch the clock.
    let asking = false;
    step.every(RESTART_POLL_INTERVAL_MS, async () => {
      // The store has moved on to another value of `boxSeq`, so answers from now on wouldn't
      // concern the box that was restarted.
      if (boxSeq !== useStore.getState().boxSeq) return step.end();
      // Taken before the question is put, so a slow answer can't use up the last try: one asked at
      // 27 s and answered at 31 s is followed by another check.
      const isLast = hasHad(RESTART_POLL_LIMIT_MS);
      if (asking) return hasHad(RESTART_POLL_LIMIT_MS + LAST_ANSWER_MS) ? this.stayOffline() : undefined;
      asking = true;
      const status = await this.readStatus();
      asking = false;
      if (step.ended) return;
      if (status?.connected) {
        this.enter({ kind: 'done' });
        refreshModelCatalog();
        providersOnline.notify();
      } else if (isLast) this.stayOffline();
    });
  }

  private stayOffline(): void {
    const message = "Saved, but the provider didn't come online. Check the credential and try again.";
    this.fail(message);
    // The failed phase has no card to show it by then, so the message goes out as a toast.
    if (this.isLeft) useStore.getState().pushAppToast({ tone: 'error', message });
  }

  override start(): () => void {
    this.isLeft = false;
    return super.start();
  }

  /** A restart goes on without its card. */
  protected override leave(): void {
    this.isLeft = true;
    // While applying, the base class isn't told of the leaving, so the polling goes on to its end.
    // `isLeft` is set in either case.
    if (this.phase.kind !== 'applying') super.leave();
  }
}
