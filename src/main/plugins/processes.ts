/** Runs the programs of a job, and ends them with everything that they started. */
import { type ChildProcess, type ChildProcessByStdio, spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { constants } from 'node:os';
import { win32 } from 'node:path';
import type { Readable } from 'node:stream';
import { StringDecoder } from 'node:string_decoder';
import type { Env, Machine } from './job-rules.ts';
import type { Shell } from './manifest.ts';

/** Of one program's output, this much is kept for the job; its log gets all of it. */
const EXEC_STDOUT_CAP_BYTES = 2 * 1024 * 1024;
/** Between the polite and the forced end. */
const KILL_GRACE_MS = 5_000;
/** Programs started from the desktop don't get the PATH of the user's terminal. */
const DARWIN_PATH_PREFIX = ['/opt/homebrew/bin', '/usr/local/bin'];
const GIT_BASH_ROOT_KEYS = ['ProgramFiles', 'ProgramFiles(x86)', 'LOCALAPPDATA'];

export interface ExecOptions {
  cwd?: string;
  env?: Env;
  /** Keeps the output out of the job's log. */
  quiet?: boolean;
  signal?: AbortSignal;
}

export interface ExecResult {
  code: number;
  stdout: string;
}

export type Exec = (program: string, args: string[], options?: ExecOptions) => Promise<ExecResult>;

/** Takes output. When it returns a promise it is full, and the program waits for that. */
export type OutputSink = (text: string) => Promise<void> | undefined;

export function resolveShellInvocation(
  shell: Shell,
  { platform, env }: Pick<Machine, 'platform' | 'env'>,
  exists: (path: string) => boolean = existsSync,
): { program: string; args: string[] } | { error: string } {
  if (shell === 'powershell') {
    return platform === 'win32'
      ? { program: 'powershell.exe', args: ['-NoProfile', '-NonInteractive', '-Command'] }
      : { error: 'shell "powershell" is only available on Windows.' };
  }
  if (platform !== 'win32') return { program: '/bin/sh', args: ['-c'] };
  const bash = GIT_BASH_ROOT_KEYS.map(key => env[key])
    .filter(root => root !== undefined && root !== '')
    .map(root => win32.join(root as string, 'Git\\bin\\bash.exe'))
    .find(exists);
  if (bash) return { program: bash, args: ['-c'] };
  return {
    error:
      'shell "sh" needs a POSIX shell. Install Git for Windows (https://git-scm.com/download/win), ' +
      'or set `shell: powershell` in the manifest.',
  };
}

/** On macOS with the folders where its package manager puts programs. */
export function execEnv(
  env: Env | undefined,
  machine: Machine,
): Readonly<Record<string, string | undefined>> {
  if (machine.platform !== 'darwin') return env ?? machine.env;
  const path = env?.PATH ?? machine.env.PATH;
  // An empty entry would stand for the working folder.
  return { ...(env ?? machine.env), PATH: [...DARWIN_PATH_PREFIX, path].filter(Boolean).join(':') };
}

export function startFailure(program: string, platform: string, reason: string): string {
  return platform === 'darwin'
    ? `${program} not found on PATH — install it via Homebrew (tools installed only through a per-user ` +
        `version manager are not visible to desktop applications): ${reason}`
    : `${program} could not be started — check that it is installed and on PATH: ${reason}`;
}

function signalTree(child: ChildProcess, signal: NodeJS.Signals): void {
  try {
    if (child.pid === undefined) child.kill(signal);
    else process.kill(-child.pid, signal);
  } catch {
    // Nobody is left to hear it.
  }
}

export function killTree(child: ChildProcess, platform: string, graceMs: number, start = spawn): void {
  const posix = platform !== 'win32';
  let closed = false;
  child.once('close', () => {
    closed = true;
  });
  if (posix) signalTree(child, 'SIGTERM');
  else if (child.pid !== undefined) {
    const args = ['/pid', String(child.pid), '/T', '/F'];
    start('taskkill', args, { stdio: 'ignore', windowsHide: true }).on('error', () => {});
  }
  setTimeout(() => {
    // Also when the program itself has gone: what it started may be deaf to the polite word.
    if (posix) signalTree(child, 'SIGKILL');
    if (!closed) {
      // Whoever left the group may hold the other ends for ever.
      child.stdout?.destroy();
      child.stderr?.destroy();
    }
  }, graceMs).unref();
}

/** The end of a program's output. */
class OutputTail {
  private chunks: Buffer[] = [];
  private size = 0;
  private truncated = false;

  add(chunk: Buffer): void {
    this.chunks.push(chunk);
    this.size += chunk.length;
    while (this.size - (this.chunks[0]?.length ?? 0) >= EXEC_STDOUT_CAP_BYTES) {
      this.size -= this.chunks.shift()?.length ?? 0;
      this.truncated = true;
    }
  }

  toString(): string {
    const all = Buffer.concat(this.chunks);
    let start = Math.max(0, all.length - EXEC_STDOUT_CAP_BYTES);
    if (start === 0 && !this.truncated) return all.toString('utf8');
    // Not in the middle of a character.
    while (((all[start] ?? 0) & 0xc0) === 0x80) start += 1;
    return `[truncated to last ${EXEC_STDOUT_CAP_BYTES} bytes]\n${all.toString('utf8', start)}`;
  }
}

async function readOutput(stream: Readable, take: (chunk: Buffer) => void, log: OutputSink): Promise<void> {
  const decoder = new StringDecoder('utf8');
  try {
    for await (const chunk of stream) {
      take(chunk);
      const text = decoder.write(chunk);
      if (text !== '') await log(text);
    }
  } catch {
    // Cut off when the program was killed.
  }
}

/** The runner for one job: what it starts ends with the job's signal, and then the run fails. */
export function makeExec(job: AbortSignal, log: OutputSink, machine: Machine): Exec {
  return async (program, args, { cwd, env, quiet = false, signal } = {}) => {
    const failed = (error: unknown) =>
      new Error(startFailure(program, machine.platform, (error as Error).message));
    let child: ChildProcessByStdio<null, Readable, Readable>;
    try {
      child = spawn(program, args, {
        cwd,
        env: execEnv(env, machine),
        stdio: ['ignore', 'pipe', 'pipe'],
        // The leader of a group of its own, so that all its descendants can be signalled together.
        detached: machine.platform !== 'win32',
        windowsHide: true,
      });
    } catch (error) {
      throw failed(error);
    }

    const kill = () => {
      ignoreSignals();
      killTree(child, machine.platform, KILL_GRACE_MS);
    };
    const signals = signal ? [job, signal] : [job];
    const ignoreSignals = () => {
      for (const one of signals) one.removeEventListener('abort', kill);
    };
    const closed = new Promise<number>((resolve, reject) => {
      child.once('error', error => reject(failed(error)));
      child.once('close', (code, killer) => resolve(code ?? 128 + (killer ? constants.signals[killer] : 0)));
    }).finally(ignoreSignals);
    if (signals.some(one => one.aborted)) kill();
    else for (const one of signals) one.addEventListener('abort', kill);

    const output = new OutputTail();
    const [code] = await Promise.all([
      closed,
      readOutput(
        child.stdout,
        chunk => output.add(chunk),
        text => (quiet ? undefined : log(`[stdout] ${text}`)),
      ),
      readOutput(
        child.stderr,
        () => {},
        text => (quiet ? undefined : log(`[stderr] ${text}`)),
      ),
    ]);
    job.throwIfAborted();
    return { code, stdout: output.toString() };
  };
}
