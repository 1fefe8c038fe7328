/** Programs of the system, started with a list of arguments and never through a shell. */
import { execFile, spawn } from 'node:child_process';
import { promisify } from 'node:util';

export type Command = [program: string, ...args: string[]];
/** Returns what the program prints; fails when the program is missing or ends in failure. */
export type Run = (command: Command, env?: NodeJS.ProcessEnv) => Promise<string>;

const execute = promisify(execFile);

export const runner =
  (env: NodeJS.ProcessEnv): Run =>
  async ([program, ...args], more) =>
    (await execute(program, args, { env: { ...env, ...more } })).stdout;

/** A program still running by then has taken what it was given, and may be the user's browser itself. */
const TAKEN_MS = 2000;

/** Starts a program that lives on without us. Fails when it refuses. */
export function hand([program, ...args]: Command, env: NodeJS.ProcessEnv): Promise<void> {
  return new Promise((resolve, reject) => {
    const child = spawn(program, args, { env, detached: true, stdio: 'ignore' });
    child.unref();
    const timer = setTimeout(resolve, TAKEN_MS);
    child.on('error', reject);
    child.on('exit', code => {
      clearTimeout(timer);
      if (code === 0) resolve();
      else reject(new Error(`${program} ended with code ${code}`));
    });
  });
}

/** The shell ends the program as soon as our end of the pipe closes, however we end. */
const WHILE_WE_LIVE = '"$@" 2>&1 & read -r _; kill $!';

/** Starts a program that has something to tell for as long as we run. Not for Windows. */
export function listenTo(command: Command, heard: (text: string) => void): void {
  const child = spawn('sh', ['-c', WHILE_WE_LIVE, 'sh', ...command], { stdio: ['pipe', 'pipe', 'ignore'] });
  child.on('error', () => {});
  child.stdout.setEncoding('utf8').on('data', heard);
}
