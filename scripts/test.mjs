// Everything that must hold: types, style, import directions, the build and every test.
// Arguments go to the test runner, so `npm test -- --project unit store` runs a part.
import { spawnSync } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { ensureBrowser, ensureBuilt, ensurePackages, program, root, run, say } from './prepare.mjs';

ensurePackages();
ensureBrowser();
run(process.execPath, [join(root, 'scripts', 'check.mjs')]);
ensureBuilt();

say('Running the tests…');
const report = program('.cache/test-report.json');
mkdirSync(dirname(report), { recursive: true });
// A run that breaks off must not show the figures of the one before.
rmSync(report, { force: true });
const tests = spawnSync(
  process.execPath,
  [
    program('vitest/vitest.mjs'),
    'run',
    '--reporter=default',
    '--reporter=json',
    `--outputFile.json=${report}`,
    ...process.argv.slice(2),
  ],
  { cwd: root, stdio: 'inherit' },
);
if (existsSync(report)) {
  const { numPassedTests, numFailedTests, success } = JSON.parse(readFileSync(report, 'utf8'));
  // A file whose setup fails has no failed test.
  const broken = success || numFailedTests > 0 ? '' : ', but not every file could run';
  console.log(`${numPassedTests} passed, ${numFailedTests} failed${broken}`);
}
process.exit(tests.status ?? 1);
