/** The secrets of one install: the key's passphrase on this machine, and the sudo password's file on the box. */
import { tmpdir } from 'node:os';
import { setTimeout as sleep } from 'node:timers/promises';
import type { SshTarget } from '../../shared/ssh-target.ts';
import { type AskpassSession, createAskpassSession } from './askpass.ts';
import { holdRemote, inLoginShell, MARK, type Machine, type Remote } from './ssh.ts';

export const REMOVE_SUDO_FILE = 'rm -f "$HOME/.brelo-sudo-pass"';

const WRITE_MS = 30_000;
const REMOVE_MS = 15_000;
const BEAT_MS = 60_000;

/**
 * The file lies on the box only as long as this runs. It ends with its input, so also when this program is killed, and
 * when it hasn't heard from us for five minutes, since a server doesn't notice a broken line.
 */
const KEEP_SUDO_FILE = [
  `trap '${REMOVE_SUDO_FILE}' EXIT`,
  'umask 077',
  // A file that is already there would keep its mode.
  REMOVE_SUDO_FILE,
  'IFS= read -r word',
  `printf "%s\\n" "$word" > "$HOME/.brelo-sudo-pass" && echo ${MARK} && while read -rt 300 word; do :; done`,
].join('; ');

export class InstallSecrets {
  private session: AskpassSession | undefined;
  private keeper: ReturnType<typeof holdRemote> | undefined;
  private beat: NodeJS.Timeout | undefined;

  /** `earlier` is what an earlier install still does to the file: its late removal would take the new one. */
  constructor(
    private readonly machine: Machine,
    readonly target: SshTarget,
    private readonly earlier: Promise<unknown> = Promise.resolve(),
  ) {}

  get remote(): Remote {
    return { machine: this.machine, target: this.target, env: this.session?.env };
  }

  /** Whether ssh has asked for a passphrase that it would need. */
  get isLocked(): boolean {
    return this.session?.hasAsked === true;
  }

  /** From here on ssh asks us. */
  async listen(): Promise<void> {
    const { platform, sshFolder } = this.machine;
    const places = [tmpdir(), process.env.XDG_RUNTIME_DIR ?? '', sshFolder].filter(Boolean);
    this.session = await createAskpassSession(places, platform);
  }

  unlock(passphrase: string): void {
    if (this.session) this.session.passphrase = passphrase;
  }

  /** Settles when the file is there, or can't be: then the install script tells of it. */
  async writeSudoPass(password: string): Promise<void> {
    await this.earlier;
    await new Promise<void>(resolve => {
      let said = '';
      this.keeper = holdRemote(this.remote, inLoginShell(KEEP_SUDO_FILE), password, text => {
        said += text;
        if (said.includes(MARK)) resolve();
      });
      this.beat = setInterval(this.keeper.write, BEAT_MS, '\n').unref();
      this.keeper.done.then(
        () => resolve(),
        () => resolve(),
      );
      setTimeout(resolve, WRITE_MS).unref();
    });
  }

  async clearSudoPass(): Promise<void> {
    const { keeper } = this;
    if (!keeper) return;
    clearInterval(this.beat);
    keeper.endInput();
    await Promise.race([keeper.done.catch(() => {}), sleep(REMOVE_MS, undefined, { ref: false })]);
    keeper.kill();
  }

  async release(): Promise<void> {
    this.forgetPassphrase();
    await this.clearSudoPass();
  }

  forgetPassphrase(): void {
    this.session?.cleanup();
    this.session = undefined;
  }
}
