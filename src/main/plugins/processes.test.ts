import { spawn } from 'node:child_process';
import { EventEmitter, once } from 'node:events';
import { existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { until } from '../../../test/support/loopback-box.ts';
import { execEnv, killTree, makeExec, resolveShellInvocation, startFailure } from './processes.ts';

const linux = { platform: 'linux', home: '/home/ana', env: process.env };
const job = new AbortController().signal;

test.each([
  ['sh', 'linux', '/bin/sh -c'],
  ['sh', 'win32', 'D:\\Users\\ana\\Git\\bin\\bash.exe -c'],
  ['powershell', 'win32', 'powershell.exe -NoProfile -NonInteractive -Command'],
  ['powershell', 'darwin', 'shell "powershell" is only available on Windows.'],
] as const)('%s on %s', (shell, platform, expected) => {
  const env = { ProgramFiles: 'C:\\Programs', 'ProgramFiles(x86)': '', LOCALAPPDATA: 'D:\\Users\\ana' };
  const found = resolveShellInvocation(shell, { platform, env }, path => path.startsWith('D:'));
  expect('error' in found ? found.error : [found.program, ...found.args].join(' ')).toBe(expected);
});

test('Windows without a POSIX shell says what to install', () => {
  expect(resolveShellInvocation('sh', { platform: 'win32', env: {} })).toEqual({
    error: expect.stringMatching(
      /^shell "sh" needs a POSIX shell\. Install Git for Windows \(https:.*\), or set `shell: powershell`/,
    ),
  });
});

test.each([
  [{ PATH: '/bin' }, '/opt/homebrew/bin:/usr/local/bin:/bin'],
  [{}, '/opt/homebrew/bin:/usr/local/bin:/usr/bin'],
])('macOS programs find the tools of its package manager: %j', (env, path) => {
  const mac = { platform: 'darwin', home: '/Users/ana', env: { PATH: '/usr/bin' } };
  expect(execEnv(env as Record<string, string>, mac).PATH).toBe(path);
});

test('a program that cannot be started fails the run', async () => {
  const run = makeExec(job, () => undefined, linux)('no-such-program', []);
  await expect(run).rejects.toThrow(startFailure('no-such-program', 'linux', 'spawn no-such-program ENOENT'));
});

test.each([
  ['exit 3', 3],
  ['kill -9 $$', 137],
])('"%s" ends with code %i', async (script, code) => {
  expect(await makeExec(job, () => undefined, linux)('/bin/sh', ['-c', script])).toEqual({
    code,
    stdout: '',
  });
});

test('the log gets all output, the job only its last 2 MiB', async () => {
  let logged = '';
  const log = (text: string) => {
    logged += text.replace('[stdout] ', '');
    return undefined;
  };
  const script = "yes 'ñandú' | head -n 400000";
  const { stdout } = await makeExec(job, log, linux)('/bin/sh', ['-c', script]);
  expect(logged).toBe('ñandú\n'.repeat(400_000));
  const [mark, ...kept] = stdout.split('\n');
  expect(mark).toBe('[truncated to last 2097152 bytes]');
  expect(Buffer.byteLength(kept.join('\n'))).toBe(2 * 1024 * 1024);
});

test('a program waits while the log is full', async () => {
  let goOn = () => {};
  let logged = 0;
  const exec = makeExec(
    job,
    text => {
      logged += text.length;
      return new Promise(resolve => {
        goOn = resolve;
      });
    },
    linux,
  );
  let ended = false;
  const run = exec('/bin/sh', ['-c', 'head -c 5000000 /dev/zero']).finally(() => {
    ended = true;
  });
  await new Promise(resolve => setTimeout(resolve, 200));
  expect(ended).toBe(false);
  expect(logged).toBeLessThan(1_000_000);
  const opening = setInterval(() => goOn(), 0);
  await run;
  clearInterval(opening);
  expect(logged).toBeGreaterThan(5_000_000);
});

/** Stays until it may go, and leaves a sign when it got so far. */
const LINGER = 'touch here; while [ ! -e go ]; do sleep 0.05; done; touch left';
const LEAVE_GROUP =
  'child_process.spawn("sh", ["-c", process.argv[1]], { detached: true, stdio: "inherit" }).unref()';

test.each([
  ['deaf and holding the output', `(trap "" TERM; ${LINGER}) &`, false],
  ['deaf, with its output elsewhere', `(trap "" TERM; ${LINGER}) >/dev/null 2>&1 &`, false],
  ['out of the group, holding the output', `${process.execPath} -e '${LEAVE_GROUP}' '${LINGER}' &`, true],
])('a killed run closes, whatever it left behind: %s', async (_, start, livesOn) => {
  const cwd = mkdtempSync(join(tmpdir(), 'brelo-kill-'));
  const is = (name: string) => existsSync(join(cwd, name));
  const child = spawn('/bin/sh', ['-c', `trap "exit 0" TERM; ${start} wait; wait`], { detached: true, cwd });
  await until(() => is('here'));
  killTree(child, 'linux', 100);
  await once(child, 'close');
  expect(child.exitCode).toBe(0);
  // After the grace period has passed, whichever way.
  await new Promise(resolve => setTimeout(resolve, 150));
  writeFileSync(join(cwd, 'go'), '');
  if (livesOn) await until(() => is('left'));
  else await new Promise(resolve => setTimeout(resolve, 200));
  expect(is('left')).toBe(livesOn);
  rmSync(cwd, { recursive: true });
});

test('Windows ends the tree by its own tool', () => {
  const child = Object.assign(new EventEmitter(), { pid: 42 });
  const start = vi.fn(() => new EventEmitter());
  killTree(child as never, 'win32', 0, start as never);
  expect(start).toHaveBeenCalledWith('taskkill', ['/pid', '42', '/T', '/F'], expect.anything());
});
