/**
 * Reads what ssh says of a host's key, has ssh itself fetch the key that the host offers, and writes down exactly the
 * line that the user has seen the fingerprint of.
 */
import { createHash } from 'node:crypto';
import { appendFile, mkdir, mkdtemp, readFile, rm } from 'node:fs/promises';
import { homedir, tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import type { Fingerprint } from '../../shared/installer.ts';
import { type SshTarget, sshTargetLabel } from '../../shared/ssh-target.ts';
import { asOptions, execLocal, isUnsafeTarget, type Remote, sshArgs } from './ssh.ts';
import { resolveTarget } from './ssh-config.ts';

/** A key that isn't known yet. */
export interface HostKey extends Fingerprint {
  line: string;
  /** Where ssh looks for it. */
  knownHosts: string;
}

/** Somebody may be in between: such a key is never offered for trust. */
export const saysKeyChanged = (stderr: string): boolean =>
  stderr.includes('REMOTE HOST IDENTIFICATION HAS CHANGED');

export const saysKeyUnknown = (stderr: string): boolean =>
  /Host key verification failed|authenticity of host/i.test(stderr);

const computeFingerprint = (keyBase64: string): string =>
  `SHA256:${createHash('sha256').update(Buffer.from(keyBase64, 'base64')).digest('base64')}`;

const hostKeyAlgoLabel = (algo: string): string =>
  (/ed25519|ecdsa|rsa|dsa/i.exec(algo.replace('dss', 'dsa'))?.[0] ?? algo).toUpperCase();

/** No login is tried: nothing of the user's goes to a host that they haven't trusted. */
const ONLY_THE_KEY = [
  'BatchMode=yes',
  'PreferredAuthentications=none',
  'StrictHostKeyChecking=accept-new',
  'HashKnownHosts=no',
  'CheckHostIP=no',
  'UpdateHostKeys=no',
  'ControlPath=none',
];

/** As ssh would write it down, under the name that it would look for. */
async function fetchLine(remote: Remote, jumps: string): Promise<{ line: string; stderr: string }> {
  const folder = await mkdtemp(join(tmpdir(), 'brelo-host-key-'));
  try {
    const file = join(folder, 'known_hosts');
    const settings = [
      ...ONLY_THE_KEY,
      `UserKnownHostsFile="${file}"`,
      ...(jumps ? [`ProxyJump=${jumps}`] : []),
    ];
    const args = [...asOptions(settings), ...sshArgs(remote, 'true')];
    const { stderr } = await execLocal(remote.machine.ssh, args, { env: remote.env });
    const known = await readFile(file, 'utf8').catch(() => '');
    return { line: known.split('\n').find(Boolean) ?? '', stderr };
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

/** "user@host:port" as ssh's own settings write it. */
function parseHop(hop: string): SshTarget {
  const [, user, host = hop, port] = /^(?:ssh:\/\/)?(?:(.+)@)?\[?([^@[\]]+?)\]?(?::(\d+))?$/.exec(hop) ?? [];
  return { kind: 'custom', host, ...(user && { user }), ...(port && { port: Number(port) }) };
}

/** The first unknown key on the way to a box: its own, or that of a jump host. `jumps` lead to the target. */
export async function offeredKey(remote: Remote, jumps = '', isJump = false): Promise<HostKey | null> {
  if (isUnsafeTarget(remote.target)) return null;
  const { line, stderr } = await fetchLine(remote, jumps);
  const { knownHosts, proxyJump } = await resolveTarget(remote);
  const [, algo, key] = line.split(' ');
  if (algo && key) {
    const host = isJump ? { jumpHost: sshTargetLabel(remote.target) } : {};
    return { algo: hostKeyAlgoLabel(algo), sha256: computeFingerprint(key), line, knownHosts, ...host };
  }
  const hops = (jumps || proxyJump).split(',').filter(Boolean);
  const last = hops.pop();
  if (!last || !saysKeyUnknown(stderr)) return null;
  return offeredKey({ ...remote, target: parseHop(last) }, hops.join(','), true);
}

/** Appends as ssh itself does: every other byte stays, and so do the file's mode and a link to it. */
export async function trustHost({ line, knownHosts }: HostKey): Promise<void> {
  const path = knownHosts.replace(/^~(?=\/)/, homedir());
  await mkdir(dirname(path), { recursive: true, mode: 0o700 });
  const known = await readFile(path, 'latin1').catch((error: NodeJS.ErrnoException) => {
    if (error.code === 'ENOENT') return '';
    throw error;
  });
  if (known.split(/\r?\n/).includes(line)) return;
  const lead = known === '' || known.endsWith('\n') ? '' : '\n';
  await appendFile(path, `${lead}${line}\n`, { mode: 0o600 });
}
