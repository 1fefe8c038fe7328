/** Looks at a box before anything is written to it. A probe that fails gives its fallback. */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { PreflightResult, PreflightProbes as Probes } from '../../shared/installer.ts';
import { type HostKey, offeredKey, saysKeyChanged, saysKeyUnknown } from './host-keys.ts';
import { REMOVE_SUDO_FILE } from './install-secrets.ts';
import {
  execLocal,
  execRemote,
  inLoginShell,
  MARK,
  type Machine,
  markedAnswers,
  type Remote,
} from './ssh.ts';
import { classifyPreflight } from './verdict.ts';

/** What the box is asked, in one connection. What might hang comes last. */
const QUESTIONS = [
  'uname -s; uname -m; uname -r',
  'date -u +%s',
  'test -f ~/.brelo/auth.json && echo INSTALLED',
  'if [ "$(id -u)" = 0 ]; then echo root; elif ! command -v sudo >/dev/null 2>&1; then echo none; ' +
    'elif sudo -n true 2>/dev/null; then echo nopasswd; else echo password; fi',
  'command -v tailscale >/dev/null 2>&1 && tailscale status --json 2>/dev/null',
];
/** An install of an earlier version may have left its password. */
const ASK_ALL = inLoginShell(
  [REMOVE_SUDO_FILE, ...QUESTIONS.map(question => `echo ${MARK}; ${question}`)].join('; '),
);
const PATIENCE_MS = 30_000;

/** `hostKey` has to be trusted first. */
export async function preflightBox(
  remote: Remote,
): Promise<{ verdict: PreflightResult; hostKey: HostKey | null }> {
  // Read before the connection, whose time therefore counts: if this is 1000 and the box, 3
  // seconds later, says 1003, the skew is -3. Above zero, the box is behind.
  const here = Math.floor(Date.now() / 1000);
  const [{ stdout, stderr }, windowsAgent, keyFormat] = await Promise.all([
    execRemote(remote, ASK_ALL, { timeoutMs: PATIENCE_MS }),
    probeWindowsAgent(remote.machine),
    probeKeyFormat(remote.machine),
  ]);
  // The names below follow the order of QUESTIONS, so a new question needs the same place in both.
  const answers = markedAnswers(stdout);
  const [system = '', clock = '', installed, sudo, tailscale = ''] = answers;
  // A changed key is never offered for trust. If no key can be had for an unknown host, `hostKey`
  // is null and the host counts as unreachable.
  const hostKey =
    answers.length === 0 && !saysKeyChanged(stderr) && saysKeyUnknown(stderr)
      ? await offeredKey(remote)
      : null;
  // One answer is enough for "ok", whatever the exit code, as the last question fails on a box
  // without Tailscale.
  const probes: Probes = {
    reachability: answers.length > 0 ? 'ok' : hostKey ? 'unknown-host' : reasonIn(stderr),
    hostFingerprint: hostKey,
    os: readSystem(system),
    sudoAccess: sudo === 'root' || sudo === 'nopasswd' || sudo === 'password' ? sudo : 'none',
    tailscale: readTailscale(tailscale),
    clockSkewSeconds: /^\d+$/.test(clock) ? here - Number(clock) : 0,
    alreadyInstalled: installed === 'INSTALLED',
    windowsAgent,
    keyFormat,
  };
  return { verdict: classifyPreflight(probes, remote.target), hostKey };
}

/**
 * A refusal with an unknown key beside it is not "auth-failed", which for a locked key would make
 * the installer ask for a passphrase.
 */
function reasonIn(stderr: string): Probes['reachability'] {
  if (saysKeyChanged(stderr)) return 'changed-key';
  const isRefused = /Permission denied|publickey|Too many authentication failures/i.test(stderr);
  return isRefused && !saysKeyUnknown(stderr) ? 'auth-failed' : 'unreachable';
}

function readSystem(answer: string): Probes['os'] {
  // The three uname lines "Linux", "aarch64" and "6.1" give linux, arm64 and 6.1. An empty answer
  // gives unknown twice and null.
  const [kernel, machine, release] = answer.split('\n').map(line => line.trim());
  return {
    id: kernel === 'Linux' ? 'linux' : kernel === 'Darwin' ? 'darwin' : 'unknown',
    arch: machine === 'x86_64' ? 'x64' : machine === 'arm64' || machine === 'aarch64' ? 'arm64' : 'unknown',
    release: release || null,
  };
}

function readTailscale(answer: string): Probes['tailscale'] {
  // An empty answer isn't JSON, and a running status without `Self` or its addresses throws too;
  // both end in the catch. Running without an IPv4 address counts as not running.
  try {
    const status = JSON.parse(answer);
    const addresses: unknown[] = status.BackendState === 'Running' ? status.Self.TailscaleIPs : [];
    const ipv4 = addresses.map(String).find(address => /^\d{1,3}(\.\d{1,3}){3}$/.test(address)) ?? null;
    return { running: ipv4 !== null, ipv4 };
  } catch {
    return { running: false, ipv4: null };
  }
}

async function probeWindowsAgent({ platform }: Machine): Promise<Probes['windowsAgent']> {
  if (platform !== 'win32') return 'not-windows';
  // ssh-add -l ends with 1 if the agent holds no keys and with 2 if it can't be reached. Other
  // outcomes, such as success without output, count as no agent.
  const { code, stdout } = await execLocal('ssh-add', ['-l'], { timeoutMs: 5000 });
  if (code === 0 && stdout.trim()) return 'ok';
  return code === 1 ? 'no-identities' : 'no-agent';
}

async function probeKeyFormat({ platform, sshFolder }: Machine): Promise<Probes['keyFormat']> {
  if (platform !== 'win32') return 'not-windows';
  for (const name of ['id_ed25519', 'id_ecdsa', 'id_rsa', 'id_dsa']) {
    // A missing file reads as empty, so the search goes on to the next name; the first PuTTY key
    // ends it.
    const key = await readFile(join(sshFolder, name), 'utf8').catch(() => '');
    if (key.trimStart().startsWith('PuTTY-User-Key-File-2:')) return 'putty';
  }
  return 'ok';
}
