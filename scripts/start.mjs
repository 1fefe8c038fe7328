// Opens the client: installs and builds what is missing first.
import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { ensureBrowser, ensureBuilt, ensurePackages, root } from './prepare.mjs';

if (process.platform === 'linux' && !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY) {
  console.error('There is no display here, so the window cannot open.');
  process.exit(1);
}
ensurePackages();
ensureBrowser();
ensureBuilt();

const host = spawn(process.execPath, [join(root, 'dist', 'host', 'main.js'), ...process.argv.slice(2)], {
  stdio: 'inherit',
});
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => host.kill(signal));
host.on('exit', code => process.exit(code ?? 0));
