/*
 * Checks the advice that follows a refused key. Shell scripts play ssh, which refuses, and
 * ssh-add, whose exit code tells what the agent holds. The verdict must begin with the refusal and
 * then name just the Windows troubles that apply, in order. On Linux neither probe looks, so the
 * same PuTTY key brings no advice.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { preflightBox } from './preflight.ts';
import { FAILURES } from './verdict.ts';

const PUTTY = 'PuTTY-User-Key-File-2: ssh-rsa';

test.each<[platform: string, sshAdd: string, key: string, advice: (keyof typeof FAILURES)[]]>([
  ['win32', 'echo 256 SHA256:x', '', []],
  ['win32', 'exit 1', '', ['noIdentities']],
  ['win32', 'exit 2', '', ['agentOff']],
  ['win32', 'exit 2', PUTTY, ['putty', 'agentOff']],
  ['linux', 'exit 2', PUTTY, []],
])(
  'a refused key on %s, where ssh-add does "%s" and the key is "%s"',
  async (platform, sshAdd, key, advice) => {
    const folder = mkdtempSync(join(tmpdir(), 'brelo-preflight-'));
    onTestFinished(() => {
      vi.unstubAllEnvs();
      rmSync(folder, { recursive: true });
    });
    const files = {
      ssh: '#!/bin/sh\necho Permission denied >&2; exit 255',
      'ssh-add': `#!/bin/sh\n${sshAdd}`,
      id_rsa: key,
    };
    for (const [name, text] of Object.entries(files))
      writeFileSync(join(folder, name), text, { mode: 0o755 });
    // With this folder as the whole PATH, no real ssh or ssh-add can be found.
    vi.stubEnv('PATH', folder);

    const machine = { ssh: 'ssh', sshFolder: folder, platform };
    const { verdict } = await preflightBox({ machine, target: { kind: 'custom', host: 'prod', port: 22 } });
    const [refusal, ...rest] = verdict.failures;
    expect(refusal?.action).toContain('`ssh-copy-id -p 22 prod`');
    expect(rest).toEqual(advice.map(name => FAILURES[name]));
  },
);
