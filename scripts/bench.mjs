// What must stay quick, with its figures and its limits. Arguments go to the runner: `npm run bench -- store`.
// The page's libraries run as they do for the user, without their checks for developers.
import { ensureBrowser, ensureBuilt, ensurePackages, program, run } from './prepare.mjs';

ensurePackages();
ensureBrowser();
ensureBuilt();
run(
  process.execPath,
  [
    program('vitest/vitest.mjs'),
    'run',
    '--config=test/bench/vitest.config.ts',
    '--disable-console-intercept=true',
    ...process.argv.slice(2),
  ],
  { env: { ...process.env, NODE_ENV: 'production' } },
);
