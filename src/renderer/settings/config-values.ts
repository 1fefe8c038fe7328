/** What the settings show of the box's configuration, by configuration key. */
import { useShallow } from 'zustand/shallow';
import { valueAt } from '../foundation/store/config-changes.ts';
import { useStore } from '../foundation/store/store.ts';
import type { SettingValues } from './schema.ts';

export function useConfigValues(keys: readonly string[]): SettingValues {
  // The selector builds a new array each time. The shallow comparison goes by its items, so a
  // change elsewhere in the store doesn't render the settings again.
  const values = useStore(useShallow(state => keys.map(key => valueAt(state, key))));
  return Object.fromEntries(keys.map((key, i) => [key, values[i]]));
}

export const useConfigValue = (key: string): unknown => useStore(state => valueAt(state, key));
