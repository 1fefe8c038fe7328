/*
 * Turns the host picker's typed fields into an SSH target, or into an error that can name the
 * field at fault. A listed host resolves to its bare alias, and the other fields are then ignored;
 * a custom one becomes an object.
 */
import type { CustomSshTarget, SshTarget } from '../../shared/ssh-target.ts';

/** The host picker's entry for a host that the user's SSH configuration doesn't name. */
export const CUSTOM_HOST_VALUE = '__custom__';

/** The host picker's fields as they are typed. */
export interface InstallTargetSelection {
  alias: string;
  host: string;
  port: string;
  user: string;
  identityFile: string;
}

export interface TargetError {
  message: string;
  /** The one to mend. */
  field?: 'host' | 'port';
}

type ResolvedTarget = { ok: true; target: SshTarget } | { ok: false; error: TargetError };

const fail = (message: string, field?: TargetError['field']): ResolvedTarget => ({
  ok: false,
  error: { message, field },
});

export function resolveInstallTarget(selection: InstallTargetSelection): ResolvedTarget {
  const alias = selection.alias.trim();
  if (selection.alias !== CUSTOM_HOST_VALUE) {
    return alias ? { ok: true, target: alias } : fail('Select a host.');
  }
  const host = selection.host.trim();
  if (!host) return fail('Host or IP is required.', 'host');
  const target: CustomSshTarget = { kind: 'custom', host };
  if (selection.port.trim()) {
    // A blank port was passed over above, because `Number('')` is 0 and would fail the range.
    // `Number` ignores outer spaces, so ' 65535 ' passes; 'ssh' gives NaN and 22.5 isn't whole.
    const port = Number(selection.port);
    if (!Number.isInteger(port) || port < 1 || port > 65535)
      return fail('Port must be between 1 and 65535.', 'port');
    target.port = port;
  }
  const user = selection.user.trim();
  const identityFile = selection.identityFile.trim();
  // Spreading an empty string adds nothing, so blank fields leave no key behind.
  return { ok: true, target: { ...target, ...(user && { user }), ...(identityFile && { identityFile }) } };
}
