// Starts the simulated box and prints its address and a pairing code.
import { join } from 'node:path';
import { ensureBuilt, ensurePackages, root, run } from './prepare.mjs';

ensurePackages();
ensureBuilt();
run(process.execPath, [join(root, 'dist', 'box', 'serve.js'), ...process.argv.slice(2)]);
