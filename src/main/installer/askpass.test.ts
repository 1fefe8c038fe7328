import { execFile } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { describe, expect, test } from 'vitest';
import { createAskpassSession } from './askpass.ts';

/** There is no cmd.exe here, so of the batch file its last line is run, which sh reads alike. */
const SHELL_ARGUMENTS = {
  linux: (script: string) => [script],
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
    const { env, cleanup } = await createAskpassSession('sesame', platform);
    const args = [...SHELL_ARGUMENTS[platform](env.SSH_ASKPASS!), prompt];
    const answer = await new Promise(resolve =>
      execFile('/bin/sh', args, { env }, (failure, printed) => resolve(failure ? null : printed)),
    ).finally(cleanup);
    expect(answer).toBe(expected);
  });
});
