/** Where the system keeps a user's things. */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';

export interface Folders {
  home: string;
  /** Applications keep their data in folders below this one. */
  appData: string;
  /** Below this one lies what a user has installed. */
  data: string;
  downloads: string;
}

export function systemFolders(platform: string, home: string, env: NodeJS.ProcessEnv): Folders {
  const downloads = join(home, 'Downloads');
  if (platform === 'darwin') {
    const appData = join(home, 'Library', 'Application Support');
    return { home, downloads, appData, data: appData };
  }
  if (platform === 'win32') {
    const data = env.LOCALAPPDATA ?? join(home, 'AppData', 'Local');
    return { home, downloads, data, appData: env.APPDATA ?? join(home, 'AppData', 'Roaming') };
  }
  const appData = env.XDG_CONFIG_HOME || join(home, '.config');
  const data = env.XDG_DATA_HOME || join(home, '.local', 'share');
  return { home, appData, data, downloads: namedDownloads(appData, home) ?? downloads };
}

/** Linux desktops let the user name the folder, often in their own language. */
function namedDownloads(appData: string, home: string): string | undefined {
  try {
    const names = readFileSync(join(appData, 'user-dirs.dirs'), 'utf8');
    return /^XDG_DOWNLOAD_DIR="(.+)"/m.exec(names)?.[1]?.replace('$HOME', home);
  } catch {
    return undefined;
  }
}
