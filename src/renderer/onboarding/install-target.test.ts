/*
 * Runs typed host picker fields through the resolver and compares what comes out, be it a target
 * or an error message.
 */
import { expect, test } from 'vitest';
import type { SshTarget } from '../../shared/ssh-target.ts';
import { CUSTOM_HOST_VALUE, type InstallTargetSelection, resolveInstallTarget } from './install-target.ts';

/**
 * Starts from an empty custom host, so a row names only the fields it is about. Success and
 * failure both come back as a plain value, which lets one table hold them.
 */
const resolve = (fields: Partial<InstallTargetSelection>) => {
  const picked = { alias: CUSTOM_HOST_VALUE, host: '', port: '', user: '', identityFile: '', ...fields };
  const resolved = resolveInstallTarget(picked);
  return resolved.ok ? resolved.target : resolved.error.message;
};

// The row with port 'x' and no host expects the host message, as the host is checked first. Ports
// 0 and 65536 lie just outside the range.
test.each<[Partial<InstallTargetSelection>, SshTarget]>([
  [{ alias: ' build ' }, 'build'],
  [{ alias: ' ' }, 'Select a host.'],
  [{ port: 'x' }, 'Host or IP is required.'],
  [
    { host: ' h ', user: ' ', identityFile: ' ~/key ' },
    { kind: 'custom', host: 'h', identityFile: '~/key' },
  ],
  [
    { host: 'h', port: ' 65535 ', user: 'u' },
    { kind: 'custom', host: 'h', port: 65535, user: 'u' },
  ],
  [{ host: 'h', port: '0' }, 'Port must be between 1 and 65535.'],
  [{ host: 'h', port: '65536' }, 'Port must be between 1 and 65535.'],
  [{ host: 'h', port: '22.5' }, 'Port must be between 1 and 65535.'],
  [{ host: 'h', port: 'ssh' }, 'Port must be between 1 and 65535.'],
])('%j leads to %j', (fields, target) => expect(resolve(fields)).toEqual(target));
