/** The two settings that this machine keeps. What runs here and where files land is not for the box to say. */
import { create } from 'zustand';
import { getBreloPreload } from '../foundation/bridge.ts';
import { textIn } from '../rules/values.ts';
import { inTurn } from './in-turn.ts';

interface HostSettings {
  pluginsEnabled: boolean;
  downloadsDir: string;
}

/** Empty without a host. */
export const useHostSettings = create<Partial<HostSettings>>(() => ({}));

const queue = inTurn();
let underWay = 0;

async function askHost(): Promise<HostSettings> {
  const bridge = getBreloPreload();
  const [pluginsEnabled, config] = await Promise.all([bridge?.pluginsGetEnabled?.(), bridge?.configGet?.()]);
  return { pluginsEnabled: pluginsEnabled === true, downloadsDir: textIn(config?.downloadsDir) };
}

export async function readHostSettings(): Promise<void> {
  if (!getBreloPreload()) return;
  try {
    const held = await askHost();
    if (underWay === 0) useHostSettings.setState(held);
  } catch (error) {
    console.warn("[settings] couldn't read this machine's settings:", error);
  }
}

/**
 * Shows the value at once, and after the last change what the host has. When telling the host fails, or what is to
 * follow it, the host gets its old value back: it holds on to one that it couldn't write down.
 */
async function change<K extends keyof HostSettings>(
  key: K,
  value: HostSettings[K],
  tell: (value: HostSettings[K]) => Promise<void>,
  follow?: () => Promise<unknown>,
): Promise<void> {
  useHostSettings.setState({ [key]: value });
  underWay += 1;
  try {
    await queue(async () => {
      const before = await askHost();
      await tell(value)
        .then(follow)
        .catch(async error => {
          await tell(before[key]).catch(() => {});
          throw error;
        });
    });
  } finally {
    underWay -= 1;
    await readHostSettings();
  }
}

/** False when there is no host to tell. */
export async function setPluginsEnabled(on: boolean): Promise<boolean> {
  const tell = getBreloPreload()?.pluginsSetEnabled;
  if (tell) await change('pluginsEnabled', on, tell);
  else useHostSettings.setState({ pluginsEnabled: on });
  return tell !== undefined;
}

/** The host goes first, as it may refuse the folder. */
export function setDownloadsDir(folder: string, tellBox: () => Promise<unknown>): Promise<unknown> {
  const tell = getBreloPreload()?.setDownloadsDir;
  return tell ? change('downloadsDir', folder, tell, tellBox) : tellBox();
}
