// Plain JavaScript on Node's own modules, since the start script reads it before anything is installed.
import { closeSync, existsSync, openSync, readSync, realpathSync } from 'node:fs';
import { posix, win32 } from 'node:path';

const BROWSERS = {
  linux: ['chromium', 'google-chrome', 'google-chrome-stable', 'chromium-browser', 'microsoft-edge'],
  darwin: ['Google Chrome', 'Chromium', 'Microsoft Edge'].map(
    name => `/Applications/${name}.app/Contents/MacOS/${name}`,
  ),
  win32: ['Google\\Chrome\\Application\\chrome.exe', 'Microsoft\\Edge\\Application\\msedge.exe'].flatMap(
    path => ['ProgramFiles', 'ProgramFiles(x86)', 'LOCALAPPDATA'].map(base => `%${base}%\\${path}`),
  ),
};

export const NO_BROWSER = 'Brelo needs Chrome, Chromium or Edge: install one of them and start again.';

export function findOnPath(name, { env, platform } = process) {
  const { delimiter, isAbsolute, join } = platform === 'win32' ? win32 : posix;
  const folders = isAbsolute(name) ? [''] : (env.PATH ?? '').split(delimiter);
  return folders.map(folder => join(folder, name)).find(path => existsSync(path));
}

/** A launcher that hands over to a snap says so at its beginning. */
function beginningOf(path) {
  const file = openSync(path, 'r');
  try {
    const bytes = Buffer.alloc(4096);
    return bytes.toString('latin1', 0, readSync(file, bytes));
  } finally {
    closeSync(file);
  }
}

/** The name of the snap that a program is, or undefined. It may write neither into hidden folders nor into /tmp. */
export function snapOf(program) {
  try {
    // All commands of snaps are links to one program.
    if (posix.basename(realpathSync(program)) === 'snap') return posix.basename(program);
    return /^#!.*\/snap\/bin\/([\w.-]+)/s.exec(beginningOf(program))?.[1];
  } catch {
    return undefined;
  }
}

export function findBrowser(system = process) {
  const { env, platform } = system;
  if (env.BRELO_BROWSER) return env.BRELO_BROWSER;
  const found = (BROWSERS[platform] ?? BROWSERS.linux)
    .map(path => path.replace(/%([^%]+)%/, (_, name) => env[name] ?? ''))
    .map(path => findOnPath(path, system))
    .filter(Boolean);
  return found.find(path => platform !== 'linux' || !snapOf(path)) ?? found[0];
}
