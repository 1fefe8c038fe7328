/** The ways in which people reach their servers, tried against a real one. */
import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:net';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { newHome, SECRETS, user } from '../../../test/support/install-user.ts';
import type { SshTarget } from '../../shared/ssh-target.ts';

const SSHD = '/usr/sbin/sshd';
const AT_ONCE = 5;

/**
 * An empty way is the plain case: the alias "prod", a key without a passphrase, a server not yet
 * known, and a story of TRUSTED.
 */
interface Way {
  /** What the user has set for "prod". */
  settings?: string;
  /** And for other hosts. */
  also?: string;
  target?: SshTarget;
  /** The names under which the server's key is known. */
  knows?: string[];
  /** What the server's login shell runs. */
  profile?: string;
  passphrase?: string;
  /** What the user is asked, and how it ends. */
  story?: string;
}

const TRUSTED = 'trust ED25519, exit 0';

/**
 * Every host, jump hosts included, is the same server on 127.0.0.1. `HostKeyAlias` makes ssh look
 * up its key under another name, so each unknown jump host has to be trusted separately.
 */
function waysTo(port: number, at: (name: string) => string): Record<string, Way> {
  const server = `HostName 127.0.0.1\nPort ${port}`;
  const key = (name: string) => `IdentityFile ${at(name)}`;
  const jump = (name: string) => `Host jump\nHostKeyAlias jump\n${server}\n${key(name)}`;
  return {
    'an alias': {},
    'a typed address': { target: { kind: 'custom', host: '127.0.0.1', port, identityFile: at('open') } },
    'a typed name that the configuration maps': { target: { kind: 'custom', host: 'prod' } },
    'an included file': { also: `Include more/*.conf`, target: 'included' },
    'a jump host that is known': { settings: 'ProxyJump jump', also: jump('open'), knows: ['jump'] },
    'jump hosts that are not known': {
      settings: `ProxyJump jump,second:${port}`,
      also: `${jump('open')}\nHost second\nHostKeyAlias second\nHostName 127.0.0.1\n${key('open')}`,
      story: `trust ED25519 of jump, trust ED25519 of second:${port}, ${TRUSTED}`,
    },
    'a jump host that wants another key': {
      settings: 'ProxyJump jump',
      also: jump('locked'),
      story: `trust ED25519 of jump, passphrase, ${TRUSTED}`,
    },
    HostKeyAlias: { settings: 'HostKeyAlias box' },
    'known hosts of its own': { settings: `UserKnownHostsFile "${at('own known')}" /dev/null` },
    'a changed key': {
      settings: 'HostKeyAlias changed',
      story: "This host's key has changed since you last connected.",
    },
    'a locked key': { settings: key('locked'), story: 'trust ED25519, passphrase, exit 0' },
    'a wrong passphrase': {
      settings: key('locked'),
      passphrase: 'other',
      story: "trust ED25519, passphrase, Your SSH key couldn't be unlocked.",
    },
    'no accepted key': {
      settings: key('stranger'),
      story: 'trust ED25519, This server accepts none of your SSH keys.',
    },
    'an agent': { settings: `${key('open.pub')}\nIdentityAgent ${at('agent')}` },
    'a shared connection': {
      settings: `ControlMaster auto\nControlPersist 1\nControlPath ${at('shared')}`,
    },
    RemoteCommand: { settings: 'RemoteCommand tmux attach' },
    'a silent LogLevel': { settings: 'LogLevel QUIET' },
    'a wordy LogLevel': { settings: 'LogLevel DEBUG3\nVisualHostKey yes' },
    RequestTTY: { settings: 'RequestTTY force' },
    'a forwarding that fails': {
      settings: `LocalForward 127.0.0.1:${port} 127.0.0.1:1\nExitOnForwardFailure yes`,
    },
    'a talking shell': { profile: 'echo Welcome; printf "to the server"' },
    'a sudo that wants no password': { profile: 'id() { echo 1000; }; sudo() { return 0; }' },
    'a sudo that wants one': {
      profile: 'id() { echo 1000; }; sudo() { return 1; }; tailscale() { return 1; }',
      story: 'trust ED25519, sudo-password, exit 0',
    },
  };
}

test.skipIf(!existsSync(SSHD))(
  'every way of ssh leads to an install, and no secret stays',
  async () => {
    const home = newHome();
    const at = (name: string) => join(home, name);
    const read = (name: string) => readFileSync(at(name), 'utf8');
    mkdirSync(at('tmp'));
    let log = '';
    // Each connection has an sshd of its own, which needs no port that was free a moment ago.
    const server = createServer({ pauseOnConnect: true }, socket => {
      // -i serves the one connection on stdin and stdout, and -e sends the log to stderr, where it
      // is gathered. The socket is paused so that no byte is read here before sshd has it.
      const sshd = spawn(SSHD, ['-i', '-e', '-f', at('sshd_config')], { stdio: [socket, socket, 'pipe'] });
      sshd.stderr!.on('data', text => (log += text));
      // sshd has its own handle by now; this one has to go, or the connection could stay open
      // after sshd ends.
      socket.destroy();
    });
    await once(server.listen(0, '127.0.0.1'), 'listening');
    onTestFinished(() => void server.close());
    const { port } = server.address() as { port: number };
    for (const name of ['host', 'open', 'stranger', 'locked']) {
      const passphrase = name === 'locked' ? SECRETS.passphrase : '';
      // One round of key derivation keeps unlocking quick.
      execFileSync('ssh-keygen', ['-q', '-t', 'ed25519', '-a', '1', '-N', passphrase, '-f', at(name)]);
    }
    // "stranger" is left out, so the server refuses it.
    writeFileSync(at('authorized'), read('open.pub') + read('locked.pub'));
    // Each way has a home of its own on the server.
    writeFileSync(at('.bash_profile'), 'export HOME="$HOME/$WAY/server"; . "$HOME/profile"');
    // AcceptEnv lets the client's WAY through for the profile above, which lies in the HOME set
    // here. StrictModes is off because sshd would otherwise check who can write to the folders of
    // the keys file. DEBUG1 logs the authentication methods that the test looks for.
    const settings = `HostKey ${at('host')}
    AuthorizedKeysFile ${at('authorized')}
    StrictModes no
    LogLevel DEBUG1
    AcceptEnv WAY
    SetEnv HOME=${home}`;
    writeFileSync(at('sshd_config'), settings);
    if (process.getuid?.() === 0) mkdirSync('/run/sshd', { recursive: true });

    // -D keeps the agent in the foreground, so the kill reaches it and not a parent that has
    // already left.
    const agent = spawn('ssh-agent', ['-D', '-a', at('agent')]);
    onTestFinished(() => void agent.kill());
    // The socket appears once the agent listens; ssh-add would fail before.
    await vi.waitUntil(() => existsSync(at('agent')), 30_000);
    execFileSync('ssh-add', ['-q', at('open')], { env: { ...process.env, SSH_AUTH_SOCK: at('agent') } });
    // Ends with 0 if the password on the server equals the expected one, or if none is expected. A
    // missing or wrong password where one is expected gives 1.
    writeFileSync(at('install.sh'), 'cmp -s ~/.brelo-sudo-pass ~/expected || ! [ -e ~/expected ]');
    vi.stubEnv('TMPDIR', at('tmp'));
    onTestFinished(() => void vi.unstubAllEnvs());

    async function tell(name: string, way: Way, number: number): Promise<string> {
      const { settings = '', also = '', target, knows = [], profile = '', passphrase } = way;
      const folder = (path: string) => at(`${number}/${path}`);
      for (const path of ['server', '.ssh/more']) mkdirSync(folder(path), { recursive: true });
      writeFileSync(folder('server/profile'), profile);
      // Left as if by an earlier install; the preflight has to remove it.
      if (name === 'a sudo that wants no password') writeFileSync(folder('server/.brelo-sudo-pass'), 'old');
      if (way.story?.includes('sudo'))
        writeFileSync(folder('server/expected'), `${SECRETS['sudo-password']}\n`);
      // ssh keeps the first value that it finds for a setting, so those of the way come first and
      // the defaults under "Host *" last.
      const prod = `${settings}\nHostName 127.0.0.1\nPort ${port}`;
      // IdentityFile adds up instead: with the open key listed too, the ways with a locked or
      // strange key would get in by it.
      const ownKey = settings.includes('IdentityFile') ? '' : `IdentityFile ${at('open')}`;
      writeFileSync(folder('.ssh/more/work.conf'), `Host included\n${prod}\n${ownKey}`);
      // Without "none", the agent of whoever runs the test could offer keys. WAY picks the
      // server's home, so it must be the number in the folder's name.
      const all = `IdentityAgent none\nUserKnownHostsFile ${folder('known')}\nSetEnv WAY=${number}`;
      const config = `${also}\nHost prod\n${prod}\n${ownKey}\nHost *\n${all}\n`;
      writeFileSync(folder('.ssh/config'), config);
      // HOME doesn't move ssh's files.
      const real = config.replace('more/', folder('.ssh/more/'));
      writeFileSync(folder('ssh_config'), real);
      // -F makes each call read this file and skip the system's configuration. The copy in .ssh is
      // the one that `listHosts` reads.
      writeFileSync(folder('ssh'), `#!/bin/sh\nexec ssh -F '${folder('ssh_config')}' "$@"\n`, {
        mode: 0o755,
      });
      const [type, hostKey] = read('host.pub').split(' ');
      const known = knows.map(host => `${host} ${type} ${hostKey}\n`);
      // The name "changed" gets a key that isn't the server's, so ssh sees a changed one.
      writeFileSync(folder('known'), `${known.join('')}changed ${read('open.pub')}`);

      const secrets = { ...SECRETS, ...(passphrase && { passphrase }) };
      const { installer, install } = user(
        at(String(number)),
        folder('ssh'),
        `file://${at('install.sh')}`,
        secrets,
      );
      const aliases = (await installer.listHosts()).map(({ alias }) => alias);
      if (name === 'an included file') expect(aliases).toEqual(['included', 'prod']);
      const story = await install(target);
      await installer.stop();
      expect(readdirSync(folder('server'))).not.toContain('.brelo-sudo-pass');
      return story;
    }

    const ways = Object.entries(waysTo(port, at));
    const stories: Record<string, string> = {};
    const tellAll = async (areJumps: boolean) => {
      // Numbered before the filter, so no folder is used by both rounds.
      const waiting = ways
        .map(([name, way], number) => ({ name, way, number }))
        .filter(({ way: { settings = '' } }) => areJumps === settings.includes('ProxyJump'));
      // The workers share one queue. `shift` takes from it in a single step, so no way is told
      // twice.
      const work = async () => {
        for (let next = waiting.shift(); next; next = waiting.shift())
          stories[next.name] = await tell(next.name, next.way, next.number);
      };
      await Promise.all(Array.from({ length: AT_ONCE }, work));
    };
    await tellAll(false);
    // The server takes passwords too, and must never be offered the passphrase as one.
    expect(log).toContain('method publickey');
    // The line above proves that the log is caught; on an empty one this would pass for nothing.
    // Only the ways without a jump host have run so far.
    expect(log).not.toMatch(/method (password|keyboard-interactive)/);
    await tellAll(true);
    expect(stories).toEqual(Object.fromEntries(ways.map(([name, { story = TRUSTED }]) => [name, story])));
    expect(readdirSync(at('tmp'))).toEqual([]);
  },
  240_000,
);
