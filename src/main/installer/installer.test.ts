/*
 * Plays whole installs against a fake server and compares what the user sees with what is
 * expected. The story is one text: the questions in their order, then the ending, as in "trust
 * ED25519, exit 0". A test first shapes the server by its files and programs. Two tests listen to
 * the events themselves, to cancel or stay silent at an exact moment.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { fakeServer } from '../../../test/support/fake-ssh.ts';
import { installerAt, newHome, SCRIPT_URL, SECRETS, user } from '../../../test/support/install-user.ts';
import { buildDiagnostics } from './diagnostics.ts';

vi.setConfig({ testTimeout: 60_000 });
const PATIENT = { timeout: 30_000 };
type Server = ReturnType<typeof fakeServer>;
/**
 * A sudo that fails makes the preflight's question print "password", unless the user is root.
 */
const askForSudo = (server: Server) => server.program('sudo', 'exit 1');

test.each<[string, (server: Server) => void, RegExp]>([
  ['all is well', () => {}, /^trust ED25519, exit 0$/],
  ['the key has changed', server => server.write('changed-key'), /^This host's key has changed/],
  [
    'the passphrase is wrong',
    server => server.write('passphrase', 'other'),
    /passphrase, Your SSH key couldn't be unlocked/,
  ],
  ['the clock is off', server => server.program('date', 'echo 1000'), /Server clock is off by \d+s/],
  ['the script fails', server => server.write('install.sh', 'exit 1'), /exit 1$/],
  [
    'Tailscale makes root needless',
    server => {
      // sudo would want a password here, but with Tailscale running no question may come. The IPv6
      // address stands first, and the probe has to pass over it to 100.64.0.1.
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
    // The name is refused before the first connection, so "no-ssh" is never started. With a
    // leading dash, ssh would take the host for an option.
    expect(await user(newHome(), 'no-ssh').install({ kind: 'custom', host })).toMatch(/^This isn't a host/);
  },
);

test('the secrets do their work, show nowhere, and are gone after a quit in mid-install', async () => {
  const home = newHome();
  const server = fakeServer(home);
  // 0xff and 0xfe aren't valid UTF-8 and the last line has no end, so adding a key must keep the
  // bytes and begin a line of its own.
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
  expect(server.has('.brelo-sudo-pass')).toBe(false);
  // The path comes from what ssh was given. Had no passphrase file been handed over, the match
  // would be null and the test would fail here.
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
  const installer = installerAt(home, server.ssh, SCRIPT_URL, ({ kind, handleId }) => {
    if (kind !== 'fingerprint' && kind !== 'secret') return;
    questions.push(kind);
    // The listener runs inside `ask`, after the pause is set, so it can answer at once. That
    // clears the pause, and the cancel behind it finds neither a question nor a run: only the set
    // of cancelled handles remembers it.
    installer.answer(handleId, kind, kind === 'fingerprint' || 'word');
    if (kind === last) installer.cancel(handleId);
  });
  await installer.start('prod');
  expect(installer.state().active).toBe(false);
  expect(questions).toHaveLength(asked);
  await expect.poll(() => server.has('.brelo-sudo-pass'), PATIENT).toBe(false);
});

test('a start right behind a cancel waits for the cancelled install to end', async () => {
  const home = newHome();
  const server = fakeServer(home);
  server.write('install.sh', 'sleep 5');
  const { installer } = user(home, server.ssh);
  // The cancel only kills the script; `run` stays set until it has ended. Without the wait, the
  // next start would find an install in progress and throw.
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
  const installer = installerAt(home, ssh, SCRIPT_URL, ({ kind }) => {
    kinds.push(kind);
    // Exactly the limit of a pause, whose timer is set before the event is sent. It fires here and
    // answers null, which is a refusal.
    vi.advanceTimersByTime(300_000);
  });
  await installer.start('prod');
  expect(kinds).toEqual(['fingerprint', 'preflight-failed']);
  expect(installer.state().waitingForTrust).toBe(false);
});
