/** Follows an install that the host makes over SSH, answers its questions, and claims the box at its end. */

import { createStore } from 'zustand';
import type { BreloPreload } from '../../../shared/bridge.ts';
import type { Fingerprint, InstallerEvent, InstallerState, SecretKind } from '../../../shared/installer.ts';
import { type SshTarget, sshTargetLabel } from '../../../shared/ssh-target.ts';
import { copyText } from '../../foundation/kit/copy-button.tsx';
import { messageOf } from '../../rules/failures.ts';
import type { SshPairing } from '../connect-panel-model.ts';

const LOG_LINES_MAX = 500;
const CLAIM_TRANSIENT_ATTEMPTS = 5;
/** A new box needs a moment for its certificate. */
const CLAIM_TRANSIENT_DELAY_MS = 4000;
/** Lines that come within about a frame are drawn together. A timer, since a hidden window has no frames. */
const GATHER_LINES_MS = 16;

type Prompt = { fingerprint: Fingerprint } | { secretKind: SecretKind };

interface Install
  extends Omit<SshPairing, 'mode' | 'hostsLoaded' | 'targetError' | 'logLineCount' | 'awaitingPrompt'> {
  lines: readonly string[];
  prompt: Prompt | null;
  /** Empty for an install that was begun before this step showed. */
  hostLabel: string;
}

const FRESH: Install = {
  running: false,
  stage: 'preflight',
  elapsedSeconds: 0,
  lines: [],
  done: null,
  installError: null,
  preflightFailure: null,
  prompt: null,
  hostLabel: '',
  claimRunning: false,
  claimError: null,
  cancelled: false,
  paired: false,
};

export class InstallFlow {
  readonly store = createStore<Install>(() => FRESH);
  private readonly set = this.store.setState;
  private handle: string | null = null;
  /** Installs whose events no longer count. */
  private readonly dead = new Set<string>();
  /** The user has cancelled an install whose handle isn't known yet. */
  private cancelWanted = false;
  /** Grows with every start and cancel, so that what was waiting can tell that its turn is over. */
  private turn = 0;
  private starting: Promise<void> | undefined;
  private gathered: string[] = [];

  constructor(private readonly bridge: BreloPreload) {}

  start(): () => void {
    const stop = this.bridge.onInstallerEvent(event => this.take(event));
    this.bridge.installerState().then(
      state => this.recover(state),
      () => {},
    );
    return () => {
      stop();
      // The next screen may make or keep another pairing.
      if (this.store.getState().claimRunning) this.cancel();
    };
  }

  tick(seconds: number): void {
    this.set(({ elapsedSeconds }) => ({ elapsedSeconds: elapsedSeconds + seconds }));
  }

  install(target: SshTarget): void {
    const turn = ++this.turn;
    const earlier = this.starting;
    this.handle = null;
    this.gathered = [];
    this.set({ ...FRESH, running: true, hostLabel: sshTargetLabel(target) });
    this.starting = (async () => {
      // The host takes one at a time, and may still be checking for one that was cancelled.
      await earlier;
      if (turn !== this.turn) return;
      this.cancelWanted = false;
      try {
        this.follows((await this.bridge.installerStart({ alias: target })).handleId);
      } catch (error) {
        if (turn === this.turn) this.end({ installError: messageOf(error) });
      }
    })();
  }

  cancel(): void {
    this.turn++;
    if (this.store.getState().running) {
      this.cancelWanted = true;
      if (this.handle) this.follows(this.handle);
    }
    void this.bridge.authCancelClaim();
    this.end({ cancelled: true, claimRunning: false });
  }

  editTarget(): void {
    this.set({ preflightFailure: null });
  }

  trustHostDecision(trust: boolean): void {
    this.answer(handleId => this.bridge.installerTrustHost({ handleId, trust }));
  }

  /** Null declines. */
  submitSecret(secret: string | null): void {
    this.answer(handleId => this.bridge.installerAskpassRespond({ handleId, secret }));
  }

  async copyDiagnostics(): Promise<void> {
    const { preflight, target } = await this.bridge.installerState();
    if (!preflight || !target) return;
    const { stage, lines: logTail } = this.store.getState();
    const alias = sshTargetLabel(target);
    await copyText(await this.bridge.installerGetDiagnostics({ preflight, stage, logTail, alias }));
  }

  private answer(send: (handleId: string) => Promise<void>): void {
    if (!this.handle || !this.store.getState().prompt) return;
    this.set({ prompt: null });
    send(this.handle).catch(error => this.end({ installError: messageOf(error) }));
  }

  private recover(state: InstallerState): void {
    if (this.turn > 0) return;
    const { pendingFingerprint: fingerprint, secretKind, preflight } = state;
    const handle = state.trustHandleId ?? state.secretHandleId ?? state.activeHandleId;
    if (handle && this.follows(handle)) {
      const prompt = fingerprint ? { fingerprint } : secretKind && { secretKind };
      this.set({ running: true, prompt, stage: state.stage, lines: state.logTail });
    } else if (preflight && !preflight.ok) {
      this.set({ preflightFailure: { failures: preflight.failures } });
    }
  }

  /** Whether this is the install on the card. The first live handle becomes that, or is cancelled as wished. */
  private follows(handleId: string): boolean {
    if (this.dead.has(handleId) || (this.handle ?? handleId) !== handleId) return false;
    if (this.cancelWanted) {
      this.dead.add(handleId);
      this.bridge.installerCancel({ handleId }).catch(() => {});
      return false;
    }
    this.handle = handleId;
    return true;
  }

  private take(event: InstallerEvent): void {
    if (!this.follows(event.handleId)) return;
    if (event.kind === 'line') {
      if (this.gathered.push(event.text) === 1) setTimeout(() => this.drawLines(), GATHER_LINES_MS);
    } else if (event.kind === 'stage') {
      this.set({ running: true, stage: event.stage });
    } else if (event.kind === 'fingerprint' || event.kind === 'secret') {
      this.set({ running: true, preflightFailure: null, prompt: event });
    } else if (event.kind === 'preflight-failed') {
      this.end({ preflightFailure: { failures: event.failures } });
    } else if (event.kind === 'error') {
      this.end({ installError: event.message });
    } else {
      this.end({ done: event, claimRunning: event.ok });
      if (event.ok) void this.runClaim();
    }
  }

  private drawLines(): void {
    const fresh = this.gathered.splice(0);
    if (fresh.length > 0) this.set(({ lines }) => ({ lines: lines.concat(fresh).slice(-LOG_LINES_MAX) }));
  }

  private end(outcome: Partial<Install>): void {
    if (this.handle) this.dead.add(this.handle);
    this.handle = null;
    this.drawLines();
    this.set({ running: false, prompt: null, ...outcome });
  }

  private async runClaim(): Promise<void> {
    const { turn } = this;
    const isWanted = () => turn === this.turn;
    const fail = (claimError: string) => isWanted() && this.set({ claimRunning: false, claimError });
    try {
      for (let attempt = 1; isWanted(); attempt++) {
        const outcome = await this.bridge.installerMintAndClaim({});
        if (outcome.ok) {
          // The host has stored it, so it counts even after a cancel.
          if (!this.store.getState().running) this.set({ claimRunning: false, paired: true });
          return;
        }
        const mayPass = outcome.kind === 'network' || outcome.kind === 'server_error';
        if (!mayPass || attempt === CLAIM_TRANSIENT_ATTEMPTS) return void fail(outcome.message);
        await new Promise(resolve => setTimeout(resolve, CLAIM_TRANSIENT_DELAY_MS));
      }
    } catch (error) {
      fail(messageOf(error));
    }
  }
}
