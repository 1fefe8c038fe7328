/** Runs commands on a box through the system's `ssh`, so that the user's configuration, agent and jump hosts hold. */
import { spawn } from 'node:child_process';
import { type SshTarget, sshTargetDestination, sshTargetExtraArgs } from '../../shared/ssh-target.ts';

/** What the installer uses of this machine. */
export interface Machine {
  ssh: string;
  /** The user's ".ssh". */
  sshFolder: string;
  platform: string;
}

/** The way to one box. `env` is that of a passphrase session, and lets ssh ask for the passphrase. */
export interface Remote {
  machine: Machine;
  target: SshTarget;
  env?: Record<string, string>;
}

export interface Exit {
  code: number | null;
  signal: string | null;
}

export interface RunResult extends Exit {
  stdout: string;
  stderr: string;
}

interface RunOptions {
  timeoutMs?: number;
  stdin?: string;
  env?: Record<string, string>;
  /** The program's input stays open after `stdin`, until `endInput`. */
  keepsInput?: boolean;
}

/** A shared connection outlives its ssh and keeps the outputs open: they are read no longer than this. */
const DRAIN_MS = 1000;

/** ssh puts host and user into the user's ProxyCommand, which a shell reads. */
export const isUnsafeTarget = (target: SshTarget): boolean =>
  /(^|[@\s])-|[\p{Cc}`$;&|<>(){}'"]/u.test(sshTargetDestination(target));

/** Of the user's settings all hold but these, which would change what a command does or what ssh says of it. */
const PLAIN = [
  'ConnectTimeout=10',
  'RemoteCommand=none',
  'PermitLocalCommand=no',
  'ClearAllForwardings=yes',
  'LogLevel=INFO',
  'VisualHostKey=no',
];
/** Where ssh may ask, it would also send the key's passphrase to the server as the account's password. */
const ASKING = ['PasswordAuthentication=no', 'KbdInteractiveAuthentication=no'];

export const asOptions = (settings: string[]): string[] => settings.flatMap(setting => ['-o', setting]);

export function sshArgs({ target, env }: Remote, command: string, terminal: '-T' | '-tt' = '-T'): string[] {
  return [
    ...asOptions([...PLAIN, ...(env ? ASKING : ['BatchMode=yes'])]),
    ...sshTargetExtraArgs(target),
    terminal,
    '--',
    sshTargetDestination(target),
    command,
  ];
}

function launch(
  program: string,
  args: string[],
  { stdin, env, keepsInput }: RunOptions,
  onOutput: (text: string, from: 'stdout' | 'stderr') => void,
) {
  const isWindows = process.platform === 'win32';
  const child = spawn(program, args, {
    stdio: [stdin === undefined ? 'ignore' : 'pipe', 'pipe', 'pipe'],
    env: { ...process.env, SSH_ASKPASS_REQUIRE: 'never', ...env },
    // A jump host's ssh would ask its questions in the terminal that we were started from.
    detached: !isWindows,
    windowsHide: true,
  });
  // A process that ends without reading says so by its exit code.
  child.stdin?.on('error', () => {});
  const write = (text: string) => void child.stdin?.write(text);
  write(`${stdin}\n`);
  const endInput = () => void child.stdin?.end();
  if (!keepsInput) endInput();
  for (const from of ['stdout', 'stderr'] as const) {
    child[from]?.setEncoding('utf8').on('data', text => onOutput(text, from));
  }
  const done = new Promise<Exit>((resolve, reject) => {
    child.on('error', reject);
    child.on('close', (code, signal) => resolve({ code, signal }));
    child.on('exit', (code, signal) => setTimeout(resolve, DRAIN_MS, { code, signal }).unref());
  });
  return { done, write, endInput, kill: () => void (child.killed || child.kill('SIGTERM')) };
}

/** Whatever becomes of the program is a result. */
export function execLocal(program: string, args: string[], options: RunOptions = {}): Promise<RunResult> {
  const { timeoutMs = 30_000 } = options;
  const output = { stdout: '', stderr: '' };
  const { done, kill } = launch(program, args, options, (text, from) => {
    output[from] += text;
  });
  return new Promise(resolve => {
    const finish = (exit: Exit, note = '') => {
      clearTimeout(timer);
      resolve({ ...exit, stdout: output.stdout, stderr: output.stderr + note });
    };
    const timer = setTimeout(() => {
      kill();
      finish({ code: null, signal: 'SIGTERM' }, `\n[timed out after ${timeoutMs}ms]`);
    }, timeoutMs);
    done.then(finish, (error: Error) =>
      finish({ code: -1, signal: null }, `\n[spawn error: ${error.message}]`),
    );
  });
}

export const execRemote = (remote: Remote, command: string, options: Omit<RunOptions, 'env'> = {}) =>
  execLocal(remote.machine.ssh, sshArgs(remote, command), { ...options, env: remote.env });

/** A long command in a terminal of its own, so that it ends with the connection. */
export const streamRemote = (remote: Remote, command: string, onOutput: (text: string) => void) =>
  launch(remote.machine.ssh, sshArgs(remote, command, '-tt'), { env: remote.env }, onOutput);

/** A command that is told by the end of its input that we have ended, even when we were killed. */
export const holdRemote = (
  remote: Remote,
  command: string,
  stdin: string,
  onOutput: (text: string) => void,
) =>
  launch(
    remote.machine.ssh,
    sshArgs(remote, command),
    { env: remote.env, stdin, keepsInput: true },
    onOutput,
  );

/** Stands before each answer, since a login shell may have words of its own. */
export const MARK = '@brelo@';

/** What the command has printed after each mark. */
export const markedAnswers = (output: string): string[] =>
  output
    .split(MARK)
    .slice(1)
    .map(answer => answer.trim());

export const shellQuote = (text: string): string => `'${text.replaceAll("'", `'\\''`)}'`;

export const inLoginShell = (script: string): string => `bash -lc ${shellQuote(script)}`;
