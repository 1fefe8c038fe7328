/** Changes of the box's configuration: shown at once, sent in turn for each key, and ending as the box has them. */
import { create } from 'zustand';
import { useShallow } from 'zustand/shallow';
import type { AppConfig } from '../../shared/config.ts';
import { boxApi } from '../foundation/api.ts';
import { mirrorOf } from '../foundation/store/config-mirror.ts';
import { lastConfigReceived } from '../foundation/store/snapshot.ts';
import { useStore } from '../foundation/store/store.ts';
import { applyTheme } from '../foundation/theme/theme.ts';
import { isObj, recordOf } from '../rules/values.ts';
import type { SettingValues } from './schema.ts';

/** The changes of one key that are under way. */
interface Pending {
  wanted: unknown;
  /** What the box holds, as far as its answers tell. Shared by the changes of the key. */
  known: { value: unknown; asOf: AppConfig | null };
  over: Promise<unknown>;
}

const usePending = create<Record<string, Pending | undefined>>(() => ({}));

const readStorePath = (record: unknown, key: string): unknown =>
  key.split('.').reduce((at, part) => (isObj(at) ? at[part] : undefined), record);

function withPath(record: unknown, [part, ...rest]: string[], value: unknown): unknown {
  if (part === undefined) return value;
  return { ...recordOf(record), [part]: withPath(recordOf(record)[part], rest, value) };
}

function setStorePath(key: string, value: unknown): void {
  const [field = '', ...rest] = key.split('.');
  const state = useStore.getState();
  // The phone's own keys have no field here.
  if (field in state) useStore.setState({ [field]: withPath(readStorePath(state, field), rest, value) });
  if (key === 'theme') applyTheme(useStore.getState().theme);
}

/** Brings `known` up to the newest configuration that the box has told by itself. */
function heard(key: string, known: Pending['known']): unknown {
  const asOf = lastConfigReceived();
  if (asOf && asOf !== known.asOf) Object.assign(known, { asOf, value: readStorePath(mirrorOf(asOf), key) });
  return known.value;
}

async function send(patch: SettingValues, changes: Map<string, Pending>): Promise<void> {
  for (const [key, { known }] of changes) heard(key, known);
  const before = lastConfigReceived();
  const reply = await boxApi().configUpdate(patch);
  const overtaken = lastConfigReceived() !== before;
  let inDoubt = false;
  for (const [key, { known }] of changes) {
    const saved = readStorePath(reply, key) == null ? patch[key] : readStorePath(mirrorOf(reply), key);
    if (overtaken && JSON.stringify(heard(key, known)) !== JSON.stringify(saved)) inDoubt = true;
    else known.value = saved;
  }
  // Nothing in an answer says whether it is older or newer than what the box has told meanwhile.
  if (inDoubt)
    await useStore
      .getState()
      .refresh()
      .catch(() => {});
}

/** Rejects when the box didn't take the change; by then the store is as it was. */
export function saveConfig(patch: SettingValues): Promise<void> {
  const { serverUrl } = useStore.getState();
  const earlier = usePending.getState();
  const changes = new Map<string, Pending>();
  const saved = Promise.all(Object.keys(patch).map(key => earlier[key]?.over))
    .then(() => send(patch, changes))
    .finally(() => {
      for (const [key, change] of changes) {
        if (usePending.getState()[key] !== change) continue;
        // A box that was removed meanwhile leaves nothing behind.
        if (useStore.getState().serverUrl === serverUrl) setStorePath(key, heard(key, change.known));
        usePending.setState({ [key]: undefined });
      }
    });

  const over = saved.catch(() => {});
  for (const [key, wanted] of Object.entries(patch)) {
    const held = { value: readStorePath(useStore.getState(), key), asOf: lastConfigReceived() };
    changes.set(key, { wanted, known: earlier[key]?.known ?? held, over });
    setStorePath(key, wanted);
  }
  usePending.setState(Object.fromEntries(changes));
  return saved;
}

/** The values under these keys. One that is on its way doesn't flip back when the box tells of an earlier change. */
export function useConfigValues(keys: readonly string[]): SettingValues {
  const stored = useStore(useShallow(state => keys.map(key => readStorePath(state, key))));
  const pending = usePending();
  return Object.fromEntries(keys.map((key, i) => [key, pending[key] ? pending[key].wanted : stored[i]]));
}

export const useConfigValue = (key: string): unknown => useConfigValues([key])[key];
