// Everything that must hold: types, style, import directions, the build and every test.
// Arguments go to the test runner, so `npm test -- --project unit store` runs a part.

import { spawnSync } from 'node:child_process';
import { mkdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { ensureBrowser, ensureBuilt, ensurePackages, root, run, say } from './prepare.mjs';

ensurePackages();
ensureBrowser();
run(process.execPath, [join(root, 'scripts', 'check.mjs')]);
ensureBuilt();

say('Running the tests…');
const report = join(root, 'node_modules', '.cache', 'test-report.json');
mkdirSync(join(report, '..'), { recursive: true });
const tests = spawnSync(
  process.execPath,
  [
    join(root, 'node_modules', 'vitest', 'vitest.mjs'),
    'run',
    '--reporter=default',
    '--reporter=json',
    `--outputFile.json=${report}`,
    ...process.argv.slice(2),
  ],
  { cwd: root, stdio: 'inherit' },
);
const { numPassedTests, numFailedTests } = JSON.parse(readFileSync(report, 'utf8'));
console.log(`${numPassedTests} passed, ${numFailedTests} failed`);
process.exit(tests.status ?? 1);
