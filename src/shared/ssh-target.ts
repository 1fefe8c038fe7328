/** What the installer connects to. Host and page name it alike. */

export interface CustomSshTarget {
  kind: 'custom';
  host: string;
  port?: number;
  user?: string;
  /** A private key's path on this machine. */
  identityFile?: string;
}

/** An alias of the user's SSH configuration, or a host of its own. */
export type SshTarget = string | CustomSshTarget;

/** Whatever the page has sent. */
export function isEmptySshTarget(target: unknown): boolean {
  const name =
    typeof target === 'object' && target !== null ? (target as Partial<CustomSshTarget>).host : target;
  return typeof name !== 'string' || name.trim() === '';
}

const withUser = ({ user, host }: CustomSshTarget): string => (user ? `${user}@${host}` : host);

export const sshTargetDestination = (target: SshTarget): string =>
  typeof target === 'string' ? target.trim() : withUser(target);

export function sshTargetExtraArgs(target: SshTarget): string[] {
  if (typeof target === 'string') return [];
  const { port, identityFile } = target;
  return [...(port === undefined ? [] : ['-p', String(port)]), ...(identityFile ? ['-i', identityFile] : [])];
}

export function sshTargetLabel(target: SshTarget): string {
  if (typeof target === 'string') return target;
  return target.port === undefined ? withUser(target) : `${withUser(target)}:${target.port}`;
}
