// Types, style and import directions.
import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { ensurePackages, program, root, run, say } from './prepare.mjs';

ensurePackages();
const PROJECTS = ['src/shared', 'src/bridge', 'src/desktop', 'src/main', 'src/renderer', '.'];

say('Checking style and import directions…');
// Through `run`, a fault here or in Biome ends the process, so the types are then not checked.
run(process.execPath, [join(root, 'scripts', 'order.mjs')]);
run(process.execPath, [
  program('@biomejs/biome/bin/biome'),
  'check',
  '--error-on-warnings',
  '--max-diagnostics=100',
]);

say('Checking types…');
/**
 * The compilers run side by side and each promise resolves with an exit code, so one project's
 * errors don't hide another's. A compiler ended by a signal has the code null, which counts as 1.
 */
const codes = await Promise.all(
  PROJECTS.map(
    project =>
      new Promise(resolve => {
        const args = [program('typescript/bin/tsc'), '-p', join(root, project)];
        const child = spawn(process.execPath, args, { cwd: root, stdio: 'inherit' });
        child.on('exit', code => resolve(code ?? 1));
      }),
  ),
);
if (codes.some(code => code !== 0)) process.exit(1);
