/** No installed package exists yet, so nothing updates itself. Tests play an update by a script. */
import { setTimeout as sleep } from 'node:timers/promises';
import type { UpdateEvent, Updater } from '../api.ts';
import { Listeners } from '../listeners.ts';

/** BRELO_UPDATES holds it as JSON. */
export interface UpdateScript {
  version: string;
  /** Defaults to true. */
  newer?: boolean;
  /** The check, or the download, fails with this. */
  checkError?: string;
  downloadError?: string;
  /** Between two steps of the download. */
  stepMs?: number;
}

const noUpdater: Updater = {
  check: async () => null,
  download: async () => {
    throw new Error('This client cannot update itself.');
  },
  quitAndInstall: () => {},
  on: () => () => {},
};

export function createUpdater(script: string | undefined, quit: () => void): Updater {
  return script === undefined ? noUpdater : playUpdates(JSON.parse(script) as UpdateScript, quit);
}

function playUpdates(script: UpdateScript, quit: () => void): Updater {
  const listeners = new Listeners<UpdateEvent>();
  const { version, newer = true, stepMs = 0 } = script;
  const fail = (message: string): never => {
    listeners.tell({ type: 'error', message });
    throw new Error(message);
  };
  return {
    on: callback => listeners.add(callback),
    async check() {
      listeners.tell({ type: 'checking' });
      if (script.checkError) fail(script.checkError);
      listeners.tell(newer ? { type: 'available', info: { version } } : { type: 'none', info: { version } });
      return { version, newer };
    },
    async download() {
      for (const percent of [0, 50, 100]) {
        listeners.tell({ type: 'progress', percent });
        await sleep(stepMs);
        if (script.downloadError) fail(script.downloadError);
      }
      listeners.tell({ type: 'downloaded', info: { version } });
    },
    quitAndInstall: quit,
  };
}
