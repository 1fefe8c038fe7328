// Opens the client: installs and builds what is missing first.
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { ensureBrowser, ensureBuilt, ensurePackages, root } from './prepare.mjs';

if (process.platform === 'linux' && !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY) {
  console.error('There is no display here, so the window cannot open.');
  console.error('With Xvfb installed, `xvfb-run -a npm start` opens it on a display of its own.');
  process.exit(1);
}
ensurePackages();
ensureBrowser();
ensureBuilt();

// In this very process: another one would only delay the window.
process.argv[1] = join(root, 'dist', 'host', 'main.js');
await import(pathToFileURL(process.argv[1]).href);
