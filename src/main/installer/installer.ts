/** One install at a time, from the checks to the claim. It lives in the host, so it outlasts a reload of the page. */
import { setTimeout as sleep } from 'node:timers/promises';
import type { ClaimOutcome } from '../../shared/claim.ts';
import type {
  InstallerEvent,
  InstallerState,
  InstallStage,
  PreflightFailure,
  PreflightResult,
} from '../../shared/installer.ts';
import { isEmptySshTarget, type SshTarget, sshTargetLabel } from '../../shared/ssh-target.ts';
import type { PersistPairing } from '../pairing.ts';
import { mintAndClaim } from './claim.ts';
import { type HostKey, trustHost } from './host-keys.ts';
import { type InstallSource, runInstall } from './install-run.ts';
import { InstallSecrets } from './install-secrets.ts';
import { preflightBox } from './preflight.ts';
import { isUnsafeTarget, type Machine } from './ssh.ts';
import { listSshHosts } from './ssh-config.ts';
import { FAILURES } from './verdict.ts';

const LOG_TAIL_MAX = 200;
/** A question that nobody answers counts as declined after this long. */
const PAUSE_TIMEOUT_MS = 300_000;
/** How long quitting waits for the sudo password to be removed from the box. */
const QUIT_WAIT_MS = 4000;

type Question = Extract<InstallerEvent, { kind: 'fingerprint' | 'secret' }>;
/** Trust, a secret, or null for a refusal. */
type Answer = true | string | null;

export interface InstallerContext {
  machine: Machine;
  source: InstallSource;
  send: (event: InstallerEvent) => void;
  persist: PersistPairing;
}

export class Installer {
  private starts = 0;
  private inProgress = false;
  private stopped = false;
  /** A cancel can come between two questions, when there is nothing to end yet. */
  private readonly cancelled = new Set<string>();
  private stage: InstallStage = 'preflight';
  private logTail: string[] = [];
  private preflight: PreflightResult | null = null;
  /** Of the latest start. It outlives the install, for the claim. */
  private secrets: InstallSecrets | undefined;
  private run: { handleId: string; kill(): void; ended: Promise<void> } | undefined;
  private pause: { question: Question; end(answer: Answer): void } | undefined;

  constructor(private readonly context: InstallerContext) {}

  listHosts() {
    return listSshHosts(this.context.machine.sshFolder);
  }

  state(): InstallerState {
    const question = this.pause?.question;
    const trust = question?.kind === 'fingerprint' ? question : undefined;
    const secret = question?.kind === 'secret' ? question : undefined;
    return {
      active: this.run !== undefined,
      stage: this.stage,
      logTail: [...this.logTail],
      preflight: this.preflight,
      activeHandleId: this.run?.handleId ?? null,
      target: this.secrets?.target ?? null,
      waitingForTrust: trust !== undefined,
      trustHandleId: trust?.handleId ?? null,
      pendingFingerprint: trust?.fingerprint ?? null,
      waitingForSecret: secret !== undefined,
      secretHandleId: secret?.handleId ?? null,
      secretKind: secret?.secretKind ?? null,
    };
  }

  /** Resolves when the script runs or the checks have failed, so only after the user has answered every question. */
  async start(alias: SshTarget): Promise<{ handleId: string }> {
    // An install that was just cancelled needs a moment to end, and is no reason to refuse the next.
    if (this.run && this.cancelled.has(this.run.handleId)) await this.run.ended;
    if (this.inProgress) throw new Error('an install is already in progress');
    if (isEmptySshTarget(alias)) throw new Error('alias is required');
    const target = typeof alias === 'string' ? alias.trim() : alias;
    const secrets = new InstallSecrets(this.context.machine, target, this.secrets?.release());
    const handleId = `install-${++this.starts}-${Date.now()}`;
    this.secrets = secrets;
    this.inProgress = true;
    this.stage = 'preflight';
    this.logTail = [];
    this.preflight = null;
    try {
      const failures = await this.prepare(handleId, secrets);
      if (failures.length > 0) this.context.send({ kind: 'preflight-failed', handleId, failures });
      else if (this.isWanted(handleId)) this.install(handleId, secrets);
      else this.context.send({ kind: 'done', handleId, code: null, signal: null, ok: false });
    } finally {
      if (!this.run) {
        this.inProgress = false;
        void secrets.release();
      }
    }
    return { handleId };
  }

  answer(handleId: string, kind: Question['kind'], answer: Answer): void {
    if (this.pause?.question.handleId === handleId && this.pause.question.kind === kind)
      this.pause.end(answer);
  }

  cancel(handleId: string): void {
    this.cancelled.add(handleId);
    if (this.pause?.question.handleId === handleId) this.pause.end(null);
    else if (this.run?.handleId === handleId) this.run.kill();
  }

  async claim(alias?: SshTarget, claimUrlOverride?: string): Promise<ClaimOutcome> {
    const { machine, persist } = this.context;
    const secrets = this.secrets ?? (alias ? new InstallSecrets(machine, alias) : undefined);
    if (!secrets || isUnsafeTarget(secrets.target)) throw new Error('no install target to claim');
    const outcome = await mintAndClaim(secrets.remote, persist, claimUrlOverride);
    if (outcome.ok) void secrets.release();
    return outcome;
  }

  /** Before the host quits: the next start wouldn't know where a password was left. */
  async stop(): Promise<void> {
    this.stopped = true;
    this.pause?.end(null);
    this.run?.kill();
    await Promise.race([this.secrets?.release(), sleep(QUIT_WAIT_MS, undefined, { ref: false })]);
    this.secrets?.forgetPassphrase();
  }

  private isWanted(handleId: string): boolean {
    return !this.stopped && !this.cancelled.has(handleId);
  }

  /** Runs the checks and asks their questions. Returns what stands in the install's way. */
  private async prepare(handleId: string, secrets: InstallSecrets): Promise<PreflightFailure[]> {
    if (isUnsafeTarget(secrets.target)) return [FAILURES.unsafeName];
    await secrets.listen();
    const trusted = new Set<string>();
    let isUnlocked = false;
    // A jump host may have questions of its own, before the box has its.
    for (;;) {
      const { verdict, hostKey } = await preflightBox(secrets.remote);
      this.preflight = verdict;
      if (hostKey && !trusted.has(hostKey.line)) {
        trusted.add(hostKey.line);
        const problem = await this.askForTrust(handleId, hostKey);
        if (problem) return [problem];
      } else if (verdict.probes.reachability === 'auth-failed' && secrets.isLocked) {
        if (isUnlocked) return [FAILURES.passphrase];
        const prompt = 'Enter the passphrase for your SSH key:';
        const passphrase = await this.ask({ kind: 'secret', handleId, secretKind: 'passphrase', prompt });
        if (typeof passphrase !== 'string') return [FAILURES.locked];
        secrets.unlock(passphrase);
        isUnlocked = true;
      } else {
        return verdict.ok ? this.askForSudo(handleId, secrets, verdict) : verdict.failures;
      }
    }
  }

  private async askForTrust(handleId: string, key: HostKey): Promise<PreflightFailure | undefined> {
    const { algo, sha256, jumpHost, knownHosts } = key;
    const fingerprint = { algo, sha256, ...(jumpHost && { jumpHost }) };
    if (!(await this.ask({ kind: 'fingerprint', handleId, fingerprint }))) return FAILURES.trust;
    try {
      await trustHost(key);
    } catch (error) {
      const action = `Could not write to ${knownHosts}: ${(error as Error).message}`;
      return { cause: 'Could not trust this host.', action };
    }
    return undefined;
  }

  private async askForSudo(
    handleId: string,
    secrets: InstallSecrets,
    verdict: PreflightResult,
  ): Promise<PreflightFailure[]> {
    // Only a public address takes root.
    if (verdict.probes.sudoAccess === 'password' && verdict.ingressMode === 'public-tls') {
      const prompt = `Administrator password needed on ${sshTargetLabel(secrets.target)}`;
      const password = await this.ask({ kind: 'secret', handleId, secretKind: 'sudo-password', prompt });
      if (typeof password !== 'string') return [FAILURES.noSudoPassword];
      await secrets.writeSudoPass(password);
    }
    return [];
  }

  private ask(question: Question): Promise<Answer> {
    return new Promise(resolve => {
      if (!this.isWanted(question.handleId)) return resolve(null);
      const end = (answer: Answer) => {
        clearTimeout(timer);
        this.pause = undefined;
        resolve(answer);
      };
      const timer = setTimeout(end, PAUSE_TIMEOUT_MS, null);
      this.pause = { question, end };
      this.context.send(question);
    });
  }

  private install(handleId: string, secrets: InstallSecrets): void {
    const { source, send } = this.context;
    const { done, kill } = runInstall(secrets.remote, source, {
      line: text => {
        if (this.logTail.push(text) > LOG_TAIL_MAX) this.logTail.shift();
        send({ kind: 'line', handleId, text });
      },
      stage: stage => {
        this.stage = stage;
        send({ kind: 'stage', handleId, stage });
      },
    });
    const end = (event: InstallerEvent) => {
      this.run = undefined;
      this.inProgress = false;
      this.stage = 'done';
      // The claim still needs the key.
      void (event.kind === 'done' && event.ok ? secrets.clearSudoPass() : secrets.release());
      send(event);
    };
    const ended = done.then(
      exit => end({ kind: 'done', handleId, ...exit, ok: exit.code === 0 }),
      (error: Error) => end({ kind: 'error', handleId, message: error.message }),
    );
    this.run = { handleId, kill, ended };
  }
}
