/** A server to install on, behind a fake ssh. It begins unknown, with an open key and a sudo that asks nothing. */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

export function fakeServer(home: string) {
  const folder = join(home, 'server');
  for (const path of ['server/bin', 'server/.brelo', '.ssh'])
    mkdirSync(join(home, path), { recursive: true });
  const write = (name: string, text = '') => writeFileSync(join(folder, name), text, { mode: 0o755 });
  const program = (name: string, script: string) => write(`bin/${name}`, `#!/bin/sh\n${script}\n`);
  const ssh = join(folder, 'ssh');
  write('ssh', `#!/bin/sh\nBOX='${folder}' exec bash '${join(import.meta.dirname, 'fake-ssh.sh')}' "$@"\n`);
  writeFileSync(join(home, '.ssh/config'), 'Host *\nHost prod prod.internal # the big one\nHost "db"\n');
  program('uname', 'case $1 in -s) echo Linux ;; -m) echo x86_64 ;; *) echo 6.1.0 ;; esac');
  program('id', 'echo 1000');
  program('sudo', 'exit 0');
  program('tailscale', 'exit 1');
  program('curl', 'cat ~/install.sh');
  write(
    'install.sh',
    'echo "▸ Fetching manifest"; cp ~/.brelo-sudo-pass ~/seen 2>/dev/null; echo "▸ Pairing code: 123456"',
  );
  return {
    ssh,
    write,
    program,
    read: (name: string) => readFileSync(join(folder, name), 'utf8'),
    has: (name: string) => existsSync(join(folder, name)),
    /** The arguments and the environment of every call. */
    calls: () => readFileSync(join(home, 'calls'), 'utf8'),
  };
}
