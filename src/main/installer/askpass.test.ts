/*
 * Runs the askpass scripts as real programs against a live session and compares what they print.
 * The first suite opens a session per case, sets the passphrase, passes one prompt and expects
 * either that passphrase or a refusal. The second mounts a folder where nothing may execute and
 * expects the script in the next place.
 */
import { execFile, spawnSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { describe, expect, onTestFinished, test } from 'vitest';
import { createAskpassSession } from './askpass.ts';

/** There is no cmd.exe here, so of the batch file its last line is run, which sh reads alike. */
const SHELL_ARGUMENTS = {
  linux: (script: string) => [script],
  // After `-c` and the command, sh takes the next argument as `$0`, so the script's path fills
  // that slot and the prompt arrives as `$1`, inside `"$@"`.
  win32: (script: string) => [
    '-c',
    readFileSync(script, 'utf8').split('\r\n').at(-1)!.replace('%*', '"$@"'),
    script,
  ],
};

describe.each(['linux', 'win32'] as const)('the script for %s', platform => {
  test.each([
    ["Enter passphrase for key '/home/me/.ssh/id_ed25519': ", 'sesame'],
    ["me@jump.example.com's password: ", null],
    ['(me@jump.example.com) Enter passphrase: ', null],
    ['--version', null],
  ])('answers %j with %j', async (prompt, expected) => {
    const session = await createAskpassSession([tmpdir()], platform);
    const { env, cleanup } = session;
    session.passphrase = 'sesame';
    const args = [...SHELL_ARGUMENTS[platform](env.SSH_ASKPASS!), prompt];
    // The session's server lives in this process, so a synchronous run would block it from
    // answering. Cleanup waits for the exit because it deletes the script.
    const answer = await new Promise(resolve =>
      execFile('/bin/sh', args, { env }, (failure, printed) => resolve(failure ? null : printed)),
    ).finally(cleanup);
    expect(answer).toBe(expected);
  });
});

test('the script goes where programs may run', async ({ skip }) => {
  const home = mkdtempSync(join(tmpdir(), 'brelo-askpass-'));
  const closed = join(home, 'closed');
  mkdirSync(closed);
  const { status } = spawnSync('mount', ['-t', 'tmpfs', '-o', 'noexec', 'tmpfs', closed]);
  // Registered before the skip, so the folder goes either way; a mounted one must be unmounted
  // before it can be removed.
  onTestFinished(() => {
    if (status === 0) spawnSync('umount', [closed]);
    rmSync(home, { recursive: true });
  });
  skip(status !== 0, 'only root may mount');
  const { env, cleanup } = await createAskpassSession([closed, join(home, 'open')], 'linux');
  expect(dirname(dirname(env.SSH_ASKPASS!))).toBe(join(home, 'open'));
  cleanup();
  // The failed attempt must take its own folder away again.
  expect(readdirSync(closed)).toEqual([]);
});
