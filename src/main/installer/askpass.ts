/** Hands a key's passphrase to ssh from memory, over a socket that only this user can open. */
import { spawnSync } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { chmodSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:net';
import { join } from 'node:path';
import { shellQuote } from './ssh.ts';

export interface AskpassSession {
  env: Record<string, string>;
  /** Without one, ssh gets no answer. */
  passphrase: string | null;
  /** Whether ssh has wanted a passphrase. It does so only for a key that the server would take. */
  hasAsked: boolean;
  cleanup(): void;
}

/** Both scripts run this, with ssh's prompt as its arguments. It holds nothing that cmd.exe reads within quotes. */
const ANSWER = [
  // A jump host's ssh doesn't get our options, and may ask for an account's password.
  "if (/^(Enter passphrase|$)/.test(process.argv.slice(1).join(' ')) === false) process.exit(1)",
  'process.exitCode = 1',
  "const line = require('net').connect(process.env.BRELO_ASKPASS_FILE)",
  "line.write('?')",
  "line.on('data', part => { process.exitCode = 0; process.stdout.write(part) })",
].join('; ');

const SCRIPT = [
  '#!/bin/sh',
  '[ -n "$BRELO_ASKPASS_FILE" ] || exit 1',
  `exec ${shellQuote(process.execPath)} -e ${shellQuote(ANSWER)} -- "$@"`,
].join('\n');

const WINDOWS_SCRIPT = [
  '@echo off',
  'if "%BRELO_ASKPASS_FILE%"=="" exit /b 1',
  `"${process.execPath}" -e "${ANSWER}" -- %*`,
].join('\r\n');

const remove = (folder: string) => {
  try {
    rmSync(folder, { recursive: true, force: true });
  } catch {
    // What is left holds no secret.
  }
};

/** A new folder with the script in it, in the first place where programs may run. */
function placeScript(places: string[], isWindows: boolean): { folder: string; script: string } {
  let problem: unknown;
  for (const place of places) {
    let folder = '';
    try {
      mkdirSync(place, { recursive: true, mode: 0o700 });
      folder = mkdtempSync(join(place, 'brelo-askpass-'));
      const script = join(folder, isWindows ? 'askpass.cmd' : 'askpass.sh');
      writeFileSync(script, isWindows ? WINDOWS_SCRIPT : SCRIPT, { mode: 0o700 });
      const { error } = isWindows ? {} : spawnSync(script, { env: {} });
      if (!error) return { folder, script };
      problem = error;
    } catch (error) {
      problem = error;
    }
    if (folder) remove(folder);
  }
  throw problem;
}

export async function createAskpassSession(places: string[], platform: string): Promise<AskpassSession> {
  const isWindows = platform === 'win32';
  const { folder, script } = placeScript(places, isWindows);
  const channel = isWindows ? `\\\\.\\pipe\\brelo-askpass-${randomUUID()}` : join(folder, 'passphrase');
  // Only who asks is answered: every user of a Windows machine may read a named pipe, but not write to it.
  const server = createServer(socket =>
    socket
      .on('error', () => {})
      .once('data', () => {
        session.hasAsked = true;
        socket.end(session.passphrase ?? '');
      }),
  );
  const session: AskpassSession = {
    env: { SSH_ASKPASS: script, SSH_ASKPASS_REQUIRE: 'force', BRELO_ASKPASS_FILE: channel },
    passphrase: null,
    hasAsked: false,
    cleanup: () => {
      server.close();
      session.passphrase = null;
      remove(folder);
    },
  };
  try {
    await once(server.listen(channel), 'listening');
    if (!isWindows) chmodSync(channel, 0o600);
  } catch (error) {
    session.cleanup();
    throw error;
  }
  return session;
}
