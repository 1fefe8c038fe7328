// What every command needs before it can do its own work: packages, a build, a browser.
// Each step is skipped when its result is already there. Node's own modules only, since
// this runs before anything is installed.
import { spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { findBrowser, findOnPath, NO_BROWSER } from '../src/desktop/chromium/find-browser.mjs';

export const root = fileURLToPath(new URL('..', import.meta.url));

export const say = text => console.log(`• ${text}`);

/** Runs a command with its output shown; the process ends with the command's code when it fails. */
export function run(command, args, options = {}) {
  const done = spawnSync(command, args, { cwd: root, stdio: 'inherit', ...options });
  if (done.error) throw done.error;
  if (done.status !== 0) process.exit(done.status ?? 1);
}

/** A package's program, for Node to run. */
export const program = path => join(root, 'node_modules', path);

const readIfThere = path => (existsSync(path) ? readFileSync(path, 'utf8') : '');

export function ensurePackages() {
  const stamp = join(root, 'node_modules', '.installed-from');
  const wanted = createHash('sha256')
    .update(readFileSync(join(root, 'package-lock.json')))
    .digest('hex');
  if (readIfThere(stamp) === wanted) return;
  say('Installing packages…');
  // On Windows npm is a script, which only a shell can run.
  const shell = process.platform === 'win32';
  run('npm', ['ci', '--include=dev', '--no-audit', '--no-fund', '--loglevel=error'], { shell });
  writeFileSync(stamp, wanted);
}

/** A short text that changes whenever a file that goes into the build does. */
function sourceState() {
  const hash = createHash('sha256');
  const visit = path => {
    const info = statSync(path);
    if (info.isDirectory()) for (const name of readdirSync(path).sort()) visit(join(path, name));
    else hash.update(`${path}\0${info.size}\0${info.mtimeMs}\n`);
  };
  for (const part of ['src', 'test/box', 'test/support', 'vite.config.ts', 'scripts', 'package-lock.json']) {
    visit(join(root, part));
  }
  return hash.digest('hex');
}

export function ensureBuilt() {
  const stamp = join(root, 'dist', '.built-from');
  const wanted = sourceState();
  if (readIfThere(stamp) === wanted) return;
  say('Building…');
  run(process.execPath, [join(root, 'scripts', 'build.mjs')]);
  writeFileSync(stamp, wanted);
}

/** On Debian, when we may. */
function installChromium() {
  if (process.platform !== 'linux' || process.getuid?.() !== 0 || !findOnPath('apt-get')) return;
  say('Installing Chromium…');
  const quiet = {
    stdio: ['ignore', 'ignore', 'inherit'],
    env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
  };
  run('apt-get', ['update', '-q'], quiet);
  run('apt-get', ['install', '-yq', '--no-install-recommends', 'chromium'], quiet);
}

export function ensureBrowser() {
  if (findBrowser()) return;
  installChromium();
  if (findBrowser()) return;
  console.error(NO_BROWSER);
  process.exit(1);
}
