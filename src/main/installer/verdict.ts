/** Whether a box can take the install, and if not, what the user can do about it. */
import type { PreflightFailure, PreflightProbes, PreflightResult } from '../../shared/installer.ts';
import { type SshTarget, sshTargetDestination, sshTargetExtraArgs } from '../../shared/ssh-target.ts';

/**
 * The comparison is strict and takes the absolute skew, so 60 seconds fast or slow still passes
 * and 61 fails.
 */
const CLOCK_SKEW_FAIL_SECONDS = 60;

/**
 * `satisfies` checks each entry against PreflightFailure yet keeps the exact keys, so a misspelt
 * `FAILURES.name` doesn't compile. The functions below pick just some of these; `unsafeName`,
 * `locked`, `passphrase` and `noSudoPassword` are there for importers.
 */
export const FAILURES = {
  unsafeName: {
    cause: "This isn't a host or user name that SSH can use.",
    action: 'Remove the leading dash, quotes or shell characters from it, then try again.',
  },
  trust: {
    cause: "This host's identity is not yet trusted.",
    action: 'Review the host key fingerprint and choose Trust to continue, or pick a different host.',
  },
  changedKey: {
    cause: "This host's key has changed since you last connected.",
    action:
      'Someone may be intercepting the connection. If the server was reinstalled, remove its old line from ~/.ssh/known_hosts and try again.',
  },
  unreachable: {
    cause: 'Could not connect to the host over SSH.',
    action: 'Check the alias resolves, the server is reachable, and SSH is running on the expected port.',
  },
  locked: {
    cause: 'Your SSH key is locked.',
    action: 'Try again with its passphrase, or run `ssh-add` first.',
  },
  passphrase: {
    cause: "Your SSH key couldn't be unlocked.",
    action: 'The passphrase may be wrong. Try again.',
  },
  putty: {
    cause: 'PuTTY-format key detected.',
    action:
      'Convert the key with PuTTYgen (Conversions → Export OpenSSH key), then `ssh-add` it — OpenSSH cannot read .ppk files.',
  },
  agentOff: {
    cause: 'The OpenSSH Authentication Agent service is not running.',
    action:
      'Enable the OpenSSH Authentication Agent service: services.msc → OpenSSH Authentication Agent → Startup type: Automatic, then `ssh-add` your key.',
  },
  noIdentities: {
    cause: 'No SSH identities are loaded in the agent.',
    action: 'Run `ssh-add <path-to-key>` to load your key into the OpenSSH agent.',
  },
  noSudoPassword: {
    cause: 'This box needs a password to run commands as root, and none was given.',
    action: 'Connect as root instead, or install Tailscale on the box, then run the installer again.',
  },
} satisfies Record<string, PreflightFailure>;

/**
 * The verdict is `ok` exactly when no failure was found. The ingress mode is worked out either way
 * and doesn't count as a failure: a supported Linux box without sudo or Tailscale can be `ok` with
 * 'no-root'.
 */
export function classifyPreflight(probes: PreflightProbes, target: SshTarget): PreflightResult {
  const failures = failuresOf(probes, target);
  // The fingerprint goes out only with the `trust` failure. A changed key yields null here, so the
  // result offers nothing to accept.
  const unknownHost = probes.reachability === 'unknown-host' ? probes.hostFingerprint : null;
  return { ok: failures.length === 0, ingressMode: decideIngressMode(probes), probes, failures, unknownHost };
}

const noAcceptedKey = (target: SshTarget): PreflightFailure => ({
  cause: 'This server accepts none of your SSH keys.',
  action: `Add one from a terminal: \`${['ssh-copy-id', ...sshTargetExtraArgs(target), sshTargetDestination(target)].join(' ')}\`. If you have none yet, \`ssh-keygen\` makes one.`,
});

/**
 * Gives the failures in the order in which they are listed. A host key that is unknown or changed
 * is reported alone, since the user has to settle that before the other findings matter.
 */
function failuresOf(probes: PreflightProbes, target: SshTarget): PreflightFailure[] {
  const { reachability, os, keyFormat, windowsAgent } = probes;
  if (reachability === 'unknown-host') return [FAILURES.trust];
  if (reachability === 'changed-key') return [FAILURES.changedKey];
  const isRefused = reachability === 'auth-failed';
  // Linux passes with whichever architecture was recognised, macOS with arm64 alone. An unknown
  // system fails whatever its architecture.
  const isSupported = os.id === 'linux' ? os.arch !== 'unknown' : os.id === 'darwin' && os.arch === 'arm64';
  const skew = Math.abs(probes.clockSkewSeconds);
  // Each entry is either `false` or a failure, and the filter drops the `false` ones. With
  // 'auth-failed', a skew of -75 and a PuTTY key, the result is the refused key, "off by 75s",
  // then the PuTTY advice. The platform is judged only after a connection that worked, because
  // otherwise its probes have nothing to go by.
  return [
    reachability === 'unreachable' && FAILURES.unreachable,
    isRefused && noAcceptedKey(target),
    reachability === 'ok' && !isSupported && unsupported(os),
    skew > CLOCK_SKEW_FAIL_SECONDS && {
      cause: `Server clock is off by ${skew}s.`,
      action: "Certificate issuance and OAuth will fail. Sync the server's time, then try again.",
    },
    isRefused && keyFormat === 'putty' && FAILURES.putty,
    isRefused && windowsAgent === 'no-agent' && FAILURES.agentOff,
    isRefused && windowsAgent === 'no-identities' && FAILURES.noIdentities,
  ].filter(failure => failure !== false);
}

/**
 * Called only for a target that failed the support check, so the `darwin` text can speak of Intel
 * Macs: arm64 never gets here.
 */
const unsupported = ({ id, arch }: PreflightProbes['os']): PreflightFailure => ({
  cause: `Unsupported target: ${id}/${arch}.`,
  action: {
    darwin: 'Intel Macs are not supported as a BreloUI server.',
    linux: `Linux ${arch} is not on the supported list (the installer ships x86_64 and aarch64).`,
    unknown: 'The installer does not support this operating system.',
  }[id],
});

/**
 * The order decides: a running Tailscale wins on macOS too, and sudo access counts only for a box
 * that is neither on Tailscale nor a Mac.
 */
function decideIngressMode({ tailscale, os, sudoAccess }: PreflightProbes): PreflightResult['ingressMode'] {
  if (tailscale.running) return 'tailscale';
  if (os.id === 'darwin') return 'macos-loopback';
  return sudoAccess === 'none' ? 'no-root' : 'public-tls';
}
