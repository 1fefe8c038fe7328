/** What host and page say to each other about an install over SSH. */
import type { SshTarget } from './ssh-target.ts';

export type InstallStage = 'preflight' | 'download' | 'extract' | 'service' | 'pairing' | 'done';
export type SecretKind = 'passphrase' | 'sudo-password';

export interface SshHostEntry {
  alias: string;
  patterns: string[];
}

export interface Fingerprint {
  algo: string;
  sha256: string;
  /** Whose key it is, when that isn't the box but a host on the way to it. */
  jumpHost?: string;
}

export interface PreflightFailure {
  cause: string;
  action: string;
}

export interface PreflightProbes {
  reachability: 'ok' | 'unknown-host' | 'changed-key' | 'auth-failed' | 'unreachable';
  hostFingerprint: Fingerprint | null;
  os: { id: 'linux' | 'darwin' | 'unknown'; arch: 'x64' | 'arm64' | 'unknown'; release: string | null };
  sudoAccess: 'root' | 'nopasswd' | 'password' | 'none';
  tailscale: { running: boolean; ipv4: string | null };
  /** This machine's time minus the box's. */
  clockSkewSeconds: number;
  alreadyInstalled: boolean;
  windowsAgent: 'not-windows' | 'ok' | 'no-identities' | 'no-agent';
  keyFormat: 'not-windows' | 'ok' | 'putty';
}

export interface PreflightResult {
  ok: boolean;
  ingressMode: 'tailscale' | 'macos-loopback' | 'public-tls' | 'no-root';
  probes: PreflightProbes;
  failures: PreflightFailure[];
  /** The key that has to be trusted first. */
  unknownHost: Fingerprint | null;
}

export interface InstallerState {
  active: boolean;
  stage: InstallStage;
  logTail: string[];
  preflight: PreflightResult | null;
  activeHandleId: string | null;
  target: SshTarget | null;
  waitingForTrust: boolean;
  trustHandleId: string | null;
  pendingFingerprint: Fingerprint | null;
  waitingForSecret: boolean;
  secretHandleId: string | null;
  secretKind: SecretKind | null;
}

export type InstallerEvent = { handleId: string } & (
  | { kind: 'line'; text: string }
  | { kind: 'stage'; stage: InstallStage }
  | { kind: 'preflight-failed'; failures: PreflightFailure[] }
  | { kind: 'fingerprint'; fingerprint: Fingerprint }
  | { kind: 'secret'; secretKind: SecretKind; prompt: string }
  | { kind: 'done'; code: number | null; signal: string | null; ok: boolean }
  | { kind: 'error'; message: string }
);

export interface DiagnosticsInput {
  alias?: string;
  stage: InstallStage;
  preflight: PreflightResult;
  logTail: readonly string[];
}
