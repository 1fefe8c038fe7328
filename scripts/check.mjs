// Types, style and import directions.
import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { ensurePackages, root, run, say } from './prepare.mjs';

ensurePackages();
const PROJECTS = ['src/shared', 'src/bridge', 'src/desktop', 'src/main', 'src/renderer', '.'];
const bin = name => join(root, 'node_modules', '.bin', name);

say('Checking style and import directions…');
run(bin('biome'), ['check', '--error-on-warnings', '--max-diagnostics=100']);

say('Checking types…');
const codes = await Promise.all(
  PROJECTS.map(
    project =>
      new Promise(resolve => {
        const child = spawn(bin('tsc'), ['-p', join(root, project)], {
          cwd: root,
          stdio: 'inherit',
          shell: process.platform === 'win32',
        });
        child.on('exit', code => resolve(code ?? 1));
      }),
  ),
);
if (codes.some(code => code !== 0)) process.exit(1);
