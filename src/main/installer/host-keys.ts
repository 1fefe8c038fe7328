/**
 * Reads what ssh says of a host's key, shows the key that the host offers, and writes down exactly the one that the
 * user has seen.
 */
import { createHash } from 'node:crypto';
import { appendFile, mkdir, readFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { Fingerprint } from '../../shared/installer.ts';
import { sshTargetDestination } from '../../shared/ssh-target.ts';
import { execLocal, type Remote } from './ssh.ts';
import { probeSshG } from './ssh-config.ts';

const KEYSCAN_TIMEOUT_MS = 20_000;

type TrustOutcome =
  | { ok: true; line: string }
  | { ok: false; reason: 'keyscan-failed' | 'fingerprint-mismatch' | 'write-failed'; message: string };

/** Somebody may be in between: such a key is never offered for trust. */
export const saysKeyChanged = (stderr: string): boolean =>
  stderr.includes('REMOTE HOST IDENTIFICATION HAS CHANGED');

export const saysKeyUnknown = (stderr: string): boolean =>
  /Host key verification failed|authenticity of host/i.test(stderr);

export function parseFingerprint(stderr: string): Fingerprint | null {
  for (const line of stderr.split('\n')) {
    const sha256 = /SHA256:[a-z0-9+/=]+/i.exec(line)?.[0];
    const algo = /\b(ED25519|ECDSA|RSA|DSA)\b/i.exec(line)?.[0];
    if (sha256 && algo) return { algo: algo.toUpperCase(), sha256 };
  }
  return null;
}

const computeFingerprint = (keyBase64: string): string =>
  `SHA256:${createHash('sha256').update(Buffer.from(keyBase64, 'base64')).digest('base64')}`;

const fingerprintsMatch = (a: string, b: string): boolean => a.replace(/=+$/, '') === b.replace(/=+$/, '');

const hostKeyAlgoLabel = (algo: string): string =>
  (/ed25519|ecdsa|rsa|dsa/i.exec(algo.replace('dss', 'dsa'))?.[0] ?? algo).toUpperCase();

async function resolveKnownHostsKey({ machine, target }: Remote) {
  if (typeof target !== 'string') return { hostname: target.host, port: target.port ?? 22 };
  const { hostname, port } = await probeSshG(machine, target);
  return { hostname: hostname ?? target, port: port ?? 22 };
}

async function scanHostKeys(remote: Remote) {
  const { hostname, port } = await resolveKnownHostsKey(remote);
  const args = ['-t', 'ed25519,rsa,ecdsa', ...(port === 22 ? [] : ['-p', String(port)]), '--', hostname];
  const { code, stdout } = await execLocal(remote.machine.keyscan, args, { timeoutMs: KEYSCAN_TIMEOUT_MS });
  const host = port === 22 ? hostname : `[${hostname}]:${port}`;
  return (code === null ? [] : stdout.split('\n')).flatMap(line => {
    const [, algo, key] =
      /^[^#\s]\S*\s+((?:ssh|ecdsa)-\S+)\s+([A-Za-z0-9+/=]+)(?:\s|$)/.exec(line.trim()) ?? [];
    return algo && key ? [{ algo, sha256: computeFingerprint(key), line: `${host} ${algo} ${key}` }] : [];
  });
}

export async function probeOfferedFingerprint(remote: Remote): Promise<Fingerprint | null> {
  const keys = await scanHostKeys(remote);
  const ofKind = (kind: string) => keys.find(key => key.algo.startsWith(kind));
  const best = ofKind('ssh-ed25519') ?? ofKind('ecdsa-') ?? ofKind('ssh-rsa') ?? keys[0];
  return best ? { algo: hostKeyAlgoLabel(best.algo), sha256: best.sha256 } : null;
}

export async function trustHost(remote: Remote, shown: Fingerprint): Promise<TrustOutcome> {
  const keys = await scanHostKeys(remote);
  if (keys.length === 0) {
    const message = `ssh-keyscan returned no keys for ${sshTargetDestination(remote.target)}.`;
    return { ok: false, reason: 'keyscan-failed', message };
  }
  const line = keys.find(key => fingerprintsMatch(key.sha256, shown.sha256))?.line;
  if (!line) {
    const message =
      'The key the host presented does not match the fingerprint you were shown. Do not trust this host — it may be a different machine.';
    return { ok: false, reason: 'fingerprint-mismatch', message };
  }
  try {
    await appendKnownHostsLine(join(remote.machine.sshFolder, 'known_hosts'), line);
    return { ok: true, line };
  } catch (error) {
    const message = `Could not write to ~/.ssh/known_hosts: ${(error as Error).message}`;
    return { ok: false, reason: 'write-failed', message };
  }
}

/** Appends as ssh itself does: every other byte stays, and so do the file's mode and a link to it. */
async function appendKnownHostsLine(path: string, line: string): Promise<void> {
  await mkdir(dirname(path), { recursive: true, mode: 0o700 });
  const known = await readFile(path, 'latin1').catch((error: NodeJS.ErrnoException) => {
    if (error.code === 'ENOENT') return '';
    throw error;
  });
  if (known.split(/\r?\n/).includes(line)) return;
  const lead = known === '' || known.endsWith('\n') ? '' : '\n';
  await appendFile(path, `${lead}${line}\n`, { mode: 0o600 });
}
