// Plain JavaScript on Node's own modules, since the start script reads it before anything is installed.
import { existsSync } from 'node:fs';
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

export function findOnPath(name, { env, platform } = process) {
  const { delimiter, isAbsolute, join } = platform === 'win32' ? win32 : posix;
  const folders = isAbsolute(name) ? [''] : (env.PATH ?? '').split(delimiter);
  return folders.map(folder => join(folder, name)).find(path => existsSync(path));
}

export function findBrowser(system = process) {
  const { env, platform } = system;
  if (env.BRELO_BROWSER) return env.BRELO_BROWSER;
  return (BROWSERS[platform] ?? BROWSERS.linux)
    .map(path => path.replace(/%([^%]+)%/, (_, name) => env[name] ?? ''))
    .map(path => findOnPath(path, system))
    .find(Boolean);
}
