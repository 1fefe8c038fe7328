/** Older versions kept each chat's model in this device's storage. It moves to where sessions keep theirs now. */
import type { ModelSelection } from '../../shared/chat.ts';
import { installedApi } from '../foundation/api.ts';
import { pageStorage } from '../foundation/page-storage.ts';
import { sessionSelectionFromRecord, setSessionChoice } from './session-choice.ts';

const DONE_KEY = 'brelo:model-prefs:migrated';
const OLD_KEY = /^brelo:chat:(.+):model$/s;

type OldChoice = { sessionId: string } & ({ kind: 'auto' } | { kind: 'model'; model: ModelSelection });

function parseOldModelPrefs(key: string, value: string | null): OldChoice | null {
  const sessionId = OLD_KEY.exec(key)?.[1];
  if (!sessionId || value === null) return null;
  if (value === 'auto') return { sessionId, kind: 'auto' };
  try {
    const model = sessionSelectionFromRecord(JSON.parse(value));
    return model && { sessionId, kind: 'model', model };
  } catch {
    return null;
  }
}

/**
 * Runs until it has succeeded once on this device. What the box is to keep leaves this device only when the box has
 * taken it.
 */
export async function migrateModelPrefs(): Promise<void> {
  try {
    const storage = pageStorage();
    if (storage.getItem(DONE_KEY) !== null) return;
    const keys = Array.from({ length: storage.length }, (_, index) => storage.key(index) ?? '');
    const seeds = new Map<string, { sessionId: string; model: ModelSelection }>();
    for (const key of keys) {
      const old = parseOldModelPrefs(key, storage.getItem(key));
      if (old?.kind === 'model') seeds.set(key, old);
      if (old?.kind !== 'auto') continue;
      setSessionChoice(old.sessionId, old);
      storage.removeItem(key);
    }
    if (seeds.size) {
      const seed = installedApi().modelPrefsSeed;
      if (!seed) return;
      const sessions = [...seeds.values()].map(({ sessionId, model }) => [sessionId, model]);
      await seed({ sessions: Object.fromEntries(sessions) });
      for (const key of seeds.keys()) storage.removeItem(key);
    }
    storage.setItem(DONE_KEY, '1');
  } catch {
    // The next start tries again.
  }
}
