/** A report of a failed install that is safe to paste into a support request. */
import type { DiagnosticsInput } from '../../shared/installer.ts';

/**
 * Each pattern replaces its match with a label that says what stood there, so the line stays
 * readable. Word boundaries limit the digit rule to runs of exactly six: `123456` is replaced,
 * `1234567` stays. The path rule takes the folders along with the file name, so
 * `/home/me/.ssh/id_rsa` goes whole, while `~/.ssh/id_rsa` keeps its `~`.
 */
const redactLine = (line: string): string =>
  line
    .replace(/\b(Bearer\s+)[\w.~+/=-]+/g, '$1[REDACTED:bearer-token]')
    .replace(/\b[0-9a-f]{32}\b/gi, '[REDACTED:32hex]')
    .replace(/\b\d{6}\b/g, '[REDACTED:pairing-code]')
    .replace(/(?:\/(?:Users|home)\/\S*\/|\/root\/|\/\.ssh\/)[\w.-]+(?=[\s'"`]|$)/g, '[REDACTED:ssh-key-path]')
    .replace(/SHA256:[A-Za-z0-9+/=]+/g, '[REDACTED:host-fingerprint]');

/**
 * Failure texts and log lines pass through `redactLine` one at a time. Empty lists are written out
 * as `[]` or `(empty)`, so a reader can tell that nothing was recorded.
 */
export function buildDiagnostics({ alias, stage, preflight, logTail }: DiagnosticsInput): string {
  const { probes, failures } = preflight;
  const { os, tailscale } = probes;
  return [
    '## BreloUI installer diagnostics',
    `alias: ${alias ?? 'n/a'}`,
    `stage: ${stage}`,
    '## Preflight',
    `ok: ${preflight.ok}`,
    `ingressMode: ${preflight.ingressMode}`,
    failures.length > 0 ? 'failures:' : 'failures: []',
    ...failures.flatMap(({ cause, action }) => [
      `  - cause: ${redactLine(cause)}`,
      `    action: ${redactLine(action)}`,
    ]),
    `probes: reachability=${probes.reachability} os=${os.id}/${os.arch} release=${os.release ?? 'unknown'}` +
      ` sudoAccess=${probes.sudoAccess} tailscale=running=${tailscale.running} ipv4=${tailscale.ipv4}` +
      ` clockSkewSeconds=${probes.clockSkewSeconds} alreadyInstalled=${probes.alreadyInstalled}` +
      ` windowsAgent=${probes.windowsAgent} keyFormat=${probes.keyFormat}`,
    '## Install log (tail)',
    ...(logTail.length > 0 ? logTail.map(redactLine) : ['(empty)']),
  ].join('\n');
}
