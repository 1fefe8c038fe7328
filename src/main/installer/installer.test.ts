import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { fakeServer } from '../../../test/support/fake-ssh.ts';
import type { InstallerEvent } from '../../shared/installer.ts';
import type { SshTarget } from '../../shared/ssh-target.ts';
import { buildDiagnostics } from './diagnostics.ts';
import { Installer, type InstallerContext } from './installer.ts';

vi.setConfig({ testTimeout: 60_000 });
const PATIENT = { timeout: 30_000 };
const SECRETS = { passphrase: 'öpen $esame', 'sudo-password': "r00t's word" };

function newHome() {
  const home = mkdtempSync(join(tmpdir(), 'brelo-install-'));
  onTestFinished(() => rmSync(home, { recursive: true, force: true }));
  return home;
}

const SCRIPT_URL = 'https://get.test/install.sh';

function installerAt(
  home: string,
  ssh: string,
  keyscan: string,
  url: string,
  send: InstallerContext['send'],
) {
  const machine = { ssh, keyscan, sshFolder: join(home, '.ssh'), platform: 'linux' };
  const source: InstallerContext['source'] = {
    id: 'dev',
    installShUrl: url,
    releaseHost: 'https://get.test',
  };
  const installer = new Installer({ machine, source, send, persist: () => {} });
  onTestFinished(() => installer.stop());
  return installer;
}

/** A user who answers every question. `install` tells the story: questions, stages and the end. */
function user(home: string, ssh: string, keyscan = ssh, installShUrl = SCRIPT_URL) {
  let story: string[] = [];
  let end = () => {};
  const send = (event: InstallerEvent) => {
    if (event.kind === 'stage' || event.kind === 'line') return;
    if (event.kind === 'fingerprint') {
      story.push(`trust ${event.fingerprint.algo}`);
      return installer.answer(event.handleId, event.kind, true);
    }
    if (event.kind === 'secret') {
      story.push(event.secretKind);
      return installer.answer(event.handleId, event.kind, SECRETS[event.secretKind]);
    }
    story.push(
      event.kind === 'done'
        ? `exit ${event.code}`
        : 'failures' in event
          ? event.failures[0]!.cause
          : event.message,
    );
    end();
  };
  const installer = installerAt(home, ssh, keyscan, installShUrl, send);
  const install = (target: SshTarget = 'prod') =>
    new Promise<string>((resolve, reject) => {
      story = [];
      end = () => resolve(story.join(', '));
      installer.start(target).catch(reject);
    });
  return { installer, install };
}

type Server = ReturnType<typeof fakeServer>;
const askForSudo = (server: Server) => server.program('sudo', 'exit 1');

test.each<[string, (server: Server) => void, RegExp]>([
  ['all is well', () => {}, /^trust ED25519, exit 0$/],
  ['the key has changed', server => server.write('changed-key'), /^This host's key has changed/],
  [
    'the passphrase is wrong',
    server => server.write('passphrase', 'other'),
    /passphrase, SSH key authentication was rejected/,
  ],
  ['the clock is off', server => server.program('date', 'echo 1000'), /Server clock is off by \d+s/],
  ['the script fails', server => server.write('install.sh', 'exit 1'), /exit 1$/],
  [
    'Tailscale makes root needless',
    server => {
      askForSudo(server);
      server.program(
        'tailscale',
        `echo '{"BackendState":"Running","Self":{"TailscaleIPs":["fd7a::1","100.64.0.1"]}}'`,
      );
    },
    /^trust ED25519, exit 0$/,
  ],
])('an install where %s', async (_name, arrange, story) => {
  const home = newHome();
  const server = fakeServer(home);
  arrange(server);
  expect(await user(home, server.ssh).install()).toMatch(story);
});

test.each(['-oProxyCommand=reboot', 'a$(reboot)', 'me@-x', 'a -e sh', 'a\nb'])(
  '%j never reaches ssh',
  async host => {
    expect(await user(newHome(), 'no-ssh').install({ kind: 'custom', host })).toMatch(/^This isn't a host/);
  },
);

test('the secrets do their work, show nowhere, and are gone after a quit in mid-install', async () => {
  const home = newHome();
  const server = fakeServer(home);
  const foreign = Buffer.from('old \xff\xfe key\r\n\r\nunended', 'latin1');
  writeFileSync(join(home, '.ssh/known_hosts'), foreign);
  server.write('passphrase', SECRETS.passphrase);
  server.write('install.sh', 'echo "▸ Pairing code: 123456"; sleep 5');
  askForSudo(server);
  const { installer, install } = user(home, server.ssh);
  const story = install();
  await expect.poll(() => installer.state().stage, PATIENT).toBe('pairing');
  expect(server.read('.brelo-sudo-pass')).toBe(`${SECRETS['sudo-password']}\n`);
  await expect(installer.start('db')).rejects.toThrow('an install is already in progress');

  const state = installer.state();
  const report = buildDiagnostics({ ...state, preflight: state.preflight! });
  expect(report).toContain('Pairing code: [REDACTED:pairing-code]');
  await installer.stop();
  expect(await story).toBe('trust ED25519, passphrase, sudo-password, exit null');
  expect(server.hasSudoFile()).toBe(false);
  expect(existsSync(/BRELO_ASKPASS_FILE=(.+)\/passphrase/.exec(server.calls())![1]!)).toBe(false);
  for (const secret of Object.values(SECRETS))
    expect(server.calls() + report + JSON.stringify(state)).not.toContain(secret);
  expect(readFileSync(join(home, '.ssh/known_hosts'), 'latin1')).toBe(
    `${foreign.toString('latin1')}\n[box.test]:2222 ssh-ed25519 RUQyNTUxOQ==\n`,
  );
});

test.each([
  ['fingerprint', 1],
  ['secret', 2],
])('a cancel just after the answer to the %s question ends the install', async (last, asked) => {
  const home = newHome();
  const server = fakeServer(home);
  askForSudo(server);
  const questions: string[] = [];
  const installer = installerAt(home, server.ssh, server.ssh, SCRIPT_URL, ({ kind, handleId }) => {
    if (kind !== 'fingerprint' && kind !== 'secret') return;
    questions.push(kind);
    installer.answer(handleId, kind, kind === 'fingerprint' || 'word');
    if (kind === last) installer.cancel(handleId);
  });
  await installer.start('prod');
  expect(installer.state().active).toBe(false);
  expect(questions).toHaveLength(asked);
  await expect.poll(server.hasSudoFile, PATIENT).toBe(false);
});

test('a start right behind a cancel waits for the cancelled install to end', async () => {
  const home = newHome();
  const server = fakeServer(home);
  server.write('install.sh', 'sleep 5');
  const { installer } = user(home, server.ssh);
  installer.cancel((await installer.start('prod')).handleId);
  const { handleId } = await installer.start('db');
  expect(installer.state()).toMatchObject({ activeHandleId: handleId, target: 'db' });
});

test('a question that nobody answers is declined after five minutes', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const home = newHome();
  const { ssh } = fakeServer(home);
  const kinds: string[] = [];
  const installer = installerAt(home, ssh, ssh, SCRIPT_URL, ({ kind }) => {
    kinds.push(kind);
    vi.advanceTimersByTime(300_000);
  });
  await installer.start('prod');
  expect(kinds).toEqual(['fingerprint', 'preflight-failed']);
  expect(installer.state().waitingForTrust).toBe(false);
});

const SSHD = '/usr/sbin/sshd';

test('against a real OpenSSH server', async ({ skip }) => {
  skip(!existsSync(SSHD), `there is no ${SSHD}`);
  const home = newHome();
  const at = (name: string) => join(home, name);
  const listening = async (server: ReturnType<typeof createServer>) => {
    await once(server.listen(0, '127.0.0.1'), 'listening');
    return (server.address() as AddressInfo).port;
  };
  let script: 'whole' | 'missing' | 'cut' = 'whole';
  const site = createServer((_request, reply) => {
    const text = `echo "▸ Extracting to $BRELO_CHANNEL"\n`;
    reply.writeHead(script === 'missing' ? 404 : 200, {
      connection: 'close',
      'content-length': Buffer.byteLength(text) + Number(script === 'cut'),
    });
    reply.end(text);
  });
  onTestFinished(() => void site.close());
  const url = `http://127.0.0.1:${await listening(site)}/install.sh`;
  const spare = createServer();
  const port = await listening(spare);
  await once(spare.close(), 'close');

  for (const [name, passphrase] of [
    ['host', ''],
    ['id', SECRETS.passphrase],
  ] as const) {
    execFileSync('ssh-keygen', ['-q', '-t', 'ed25519', '-a', '1', '-N', passphrase, '-f', at(name)]);
  }
  if (process.getuid?.() === 0) mkdirSync('/run/sshd', { recursive: true });
  const settings = [
    `ListenAddress 127.0.0.1:${port}`,
    `HostKey ${at('host')}`,
    `AuthorizedKeysFile ${at('id.pub')}`,
    'StrictModes no',
    'PidFile none',
    'MaxStartups 50',
    'LogLevel DEBUG1',
    `SetEnv HOME=${home}`,
  ];
  writeFileSync(at('sshd_config'), settings.join('\n'));
  const sshd = spawn(SSHD, ['-D', '-e', '-f', at('sshd_config')]);
  onTestFinished(() => void sshd.kill());
  let log = '';
  sshd.stderr.on('data', text => (log += text));
  await expect.poll(() => log, PATIENT).toContain('Server listening');

  // HOME doesn't move ssh's files.
  const options = [
    `HostName 127.0.0.1`,
    `Port ${port}`,
    `IdentityFile ${at('id')}`,
    'IdentityAgent none',
    `UserKnownHostsFile ${at('.ssh/known_hosts')}`,
  ];
  writeFileSync(at('ssh_config'), options.join('\n'));
  writeFileSync(at('ssh'), `#!/bin/sh\nexec ssh -F '${at('ssh_config')}' "$@"\n`, { mode: 0o755 });
  const { installer, install } = user(home, at('ssh'), 'ssh-keyscan', url);

  expect(await install()).toMatch(/^trust ED25519, passphrase, (sudo-password, )?exit 0$/);
  expect(installer.state().logTail).toContain('▸ Extracting to dev');
  script = 'missing';
  expect(await install()).toMatch(/^passphrase, .*exit 22$/);
  script = 'cut';
  expect(await install()).toMatch(/exit 18$/);
  expect(installer.state().logTail).not.toContain('▸ Extracting to dev');

  // The server takes passwords too, and must never be offered the passphrase as one.
  const publicKey = readFileSync(at('id.pub'), 'utf8');
  writeFileSync(at('id.pub'), '');
  expect(await install()).toBe('passphrase, SSH key authentication was rejected.');
  expect(log).toContain('method publickey');
  expect(log).not.toMatch(/method (password|keyboard-interactive)/);

  writeFileSync(at('.ssh/known_hosts'), `[127.0.0.1]:${port} ${publicKey}`);
  expect(await install()).toMatch(/^This host's key has changed/);
});
