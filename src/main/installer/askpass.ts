/** Hands a key's passphrase to ssh from memory, over a socket that only this user can open. */
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { chmodSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { shellQuote } from './ssh.ts';

export interface AskpassSession {
  env: Record<string, string>;
  cleanup(): void;
}

/** Both scripts run this, with ssh's prompt as its arguments. It holds nothing that cmd.exe reads within quotes. */
const ANSWER = [
  // A jump host's ssh doesn't get our options, and may ask for an account's password.
  "if (/^(Enter passphrase|$)/.test(process.argv.slice(1).join(' ')) === false) process.exit(1)",
  "const line = require('net').connect(process.env.BRELO_ASKPASS_FILE)",
  "line.write('?')",
  'line.pipe(process.stdout)',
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

export async function createAskpassSession(passphrase: string, platform: string): Promise<AskpassSession> {
  const isWindows = platform === 'win32';
  const folder = mkdtempSync(join(tmpdir(), 'brelo-askpass-'));
  const script = join(folder, isWindows ? 'askpass.cmd' : 'askpass.sh');
  const channel = isWindows ? `\\\\.\\pipe\\brelo-askpass-${randomUUID()}` : join(folder, 'passphrase');
  // Only who asks is answered: every user of a Windows machine may read a named pipe, but not write to it.
  const server = createServer(socket =>
    socket.on('error', () => {}).once('data', () => socket.end(passphrase)),
  );
  const cleanup = () => {
    server.close();
    server.removeAllListeners('connection');
    try {
      rmSync(folder, { recursive: true, force: true });
    } catch {
      // What is left holds no secret.
    }
  };
  try {
    writeFileSync(script, isWindows ? WINDOWS_SCRIPT : SCRIPT, { mode: 0o700 });
    await once(server.listen(channel), 'listening');
    if (!isWindows) chmodSync(channel, 0o600);
  } catch (error) {
    cleanup();
    throw error;
  }
  return { env: { SSH_ASKPASS: script, SSH_ASKPASS_REQUIRE: 'force', BRELO_ASKPASS_FILE: channel }, cleanup };
}
