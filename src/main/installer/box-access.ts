/** The secrets of one install: the key's passphrase on this machine, and the sudo password's file on the box. */
import type { SshTarget } from '../../shared/ssh-target.ts';
import { type AskpassSession, createAskpassSession } from './askpass.ts';
import { execRemote, inLoginShell, type Machine, type Remote } from './ssh.ts';

const SUDO_FILE = '"$HOME/.brelo-sudo-pass"';

export class BoxAccess {
  private session: AskpassSession | undefined;
  private hasSudoFile = false;

  /** `fileWork` is what an earlier install still does to the file: its late removal would take the new one. */
  constructor(
    private readonly machine: Machine,
    readonly target: SshTarget,
    private fileWork: Promise<unknown> = Promise.resolve(),
  ) {}

  get remote(): Remote {
    return { machine: this.machine, target: this.target, env: this.session?.env };
  }

  async unlock(passphrase: string): Promise<void> {
    this.session = await createAskpassSession(passphrase, this.machine.platform);
  }

  writeSudoPass(password: string): Promise<void> {
    return this.inTurn(async () => {
      this.hasSudoFile = true;
      // A file that is already there would keep its mode.
      const script = `umask 077; rm -f ${SUDO_FILE}; cat > ${SUDO_FILE}`;
      await execRemote(this.remote, inLoginShell(script), { stdin: password });
    });
  }

  /** A removal that failed is tried again at the next call. */
  clearSudoPass(): Promise<void> {
    return this.inTurn(async () => {
      if (!this.hasSudoFile) return;
      const { code } = await execRemote(this.remote, inLoginShell(`rm -f ${SUDO_FILE}`), {
        timeoutMs: 15_000,
      });
      this.hasSudoFile = code !== 0;
    });
  }

  /** The file goes first, since removing it takes the key. */
  async release(): Promise<void> {
    await this.clearSudoPass();
    this.forgetPassphrase();
  }

  forgetPassphrase(): void {
    this.session?.cleanup();
    this.session = undefined;
  }

  private inTurn(work: () => Promise<void>): Promise<void> {
    const done = this.fileWork.then(work).catch(() => {});
    this.fileWork = done;
    return done;
  }
}
