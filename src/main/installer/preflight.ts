/** Looks at a box before anything is written to it. A probe that fails gives its fallback. */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { PreflightResult, PreflightProbes as Probes } from '../../shared/installer.ts';
import { parseFingerprint, probeOfferedFingerprint, saysKeyChanged, saysKeyUnknown } from './host-keys.ts';
import { execLocal, execRemote, inLoginShell, type Machine, type Remote } from './ssh.ts';
import { classifyPreflight } from './verdict.ts';

export async function preflightBox(remote: Remote): Promise<PreflightResult> {
  const [reach, os, sudoAccess, tailscale, clockSkewSeconds, alreadyInstalled, windowsAgent, keyFormat] =
    await Promise.all([
      probeReachability(remote),
      probeOs(remote),
      probeSudo(remote),
      probeTailscale(remote),
      probeClock(remote),
      probeAuthFile(remote),
      probeWindowsAgent(remote.machine),
      probeKeyFormat(remote.machine),
    ]);
  const box = { os, sudoAccess, tailscale, clockSkewSeconds, alreadyInstalled };
  return classifyPreflight({ ...reach, ...box, windowsAgent, keyFormat });
}

/** What the script printed, or "" when it failed. */
async function ask(remote: Remote, script: string): Promise<string> {
  const { code, stdout } = await execRemote(remote, inLoginShell(script), { timeoutMs: 10_000 });
  return code === 0 ? stdout.trim() : '';
}

async function probeReachability(remote: Remote): Promise<Pick<Probes, 'reachability' | 'hostFingerprint'>> {
  const command = inLoginShell('command -v true >/dev/null 2>&1 && echo ok || echo no-true');
  const { code, stdout, stderr } = await execRemote(remote, command, { timeoutMs: 15_000 });
  const plain = (reachability: Probes['reachability']) => ({ reachability, hostFingerprint: null });
  if (saysKeyChanged(stderr)) return plain('changed-key');
  if (code === 0 && stdout.trim() === 'ok') return plain('ok');
  const sshFailed = code === 255 || code === null;
  const isUnknown = sshFailed && saysKeyUnknown(stderr);
  const hostFingerprint =
    parseFingerprint(stderr) ?? (isUnknown ? await probeOfferedFingerprint(remote) : null);
  if (hostFingerprint) return { reachability: 'unknown-host', hostFingerprint };
  const isRefused = sshFailed && !isUnknown && /Permission denied|publickey/i.test(stderr);
  return plain(isRefused ? 'auth-failed' : 'unreachable');
}

async function probeOs(remote: Remote): Promise<Probes['os']> {
  const answer = await ask(remote, 'uname -s; uname -m; uname -r');
  const [kernel, machine, release] = answer.split('\n').map(line => line.trim());
  return {
    id: kernel === 'Linux' ? 'linux' : kernel === 'Darwin' ? 'darwin' : 'unknown',
    arch: machine === 'x86_64' ? 'x64' : machine === 'arm64' || machine === 'aarch64' ? 'arm64' : 'unknown',
    release: release || null,
  };
}

async function probeSudo(remote: Remote): Promise<Probes['sudoAccess']> {
  const answer = await ask(
    remote,
    'if [ "$(id -u)" = 0 ]; then echo root; elif ! command -v sudo >/dev/null 2>&1; then echo none; ' +
      'elif sudo -n true 2>/dev/null; then echo nopasswd; else echo password; fi',
  );
  return answer === 'root' || answer === 'nopasswd' || answer === 'password' ? answer : 'none';
}

async function probeTailscale(remote: Remote): Promise<Probes['tailscale']> {
  const script = 'command -v tailscale >/dev/null 2>&1 || exit 1; tailscale status --json 2>/dev/null';
  try {
    const status = JSON.parse(await ask(remote, script));
    const addresses: unknown[] = status.BackendState === 'Running' ? status.Self.TailscaleIPs : [];
    const ipv4 = addresses.map(String).find(address => /^\d{1,3}(\.\d{1,3}){3}$/.test(address)) ?? null;
    return { running: ipv4 !== null, ipv4 };
  } catch {
    return { running: false, ipv4: null };
  }
}

async function probeClock(remote: Remote): Promise<number> {
  const here = Math.floor(Date.now() / 1000);
  const answer = await ask(remote, 'date -u +%s');
  return /^\d+$/.test(answer) ? here - Number(answer) : 0;
}

const probeAuthFile = async (remote: Remote): Promise<boolean> =>
  (await ask(remote, 'test -f ~/.brelo/auth.json && echo INSTALLED || echo FRESH')) === 'INSTALLED';

async function probeWindowsAgent({ platform }: Machine): Promise<Probes['windowsAgent']> {
  if (platform !== 'win32') return 'not-windows';
  const { code, stdout } = await execLocal('ssh-add', ['-l'], { timeoutMs: 5000 });
  if (code === 0 && stdout.trim()) return 'ok';
  return code === 1 ? 'no-identities' : 'no-agent';
}

async function probeKeyFormat({ platform, sshFolder }: Machine): Promise<Probes['keyFormat']> {
  if (platform !== 'win32') return 'not-windows';
  for (const name of ['id_ed25519', 'id_ecdsa', 'id_rsa', 'id_dsa']) {
    const key = await readFile(join(sshFolder, name), 'utf8').catch(() => '');
    if (key.trimStart().startsWith('PuTTY-User-Key-File-2:')) return 'putty';
  }
  return 'ok';
}
