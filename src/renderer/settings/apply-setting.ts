/** What a change of a setting does, and what the user is told when it fails. */
import { getBreloPreload } from '../foundation/bridge.ts';
import { useStore } from '../foundation/store/store.ts';
import { hidingSecret } from '../rules/failures.ts';
import { textIn } from '../rules/values.ts';
import { useConfigValues } from './config-values.ts';
import { reported } from './failure-notice.tsx';
import { setDownloadsDir, setPluginsEnabled, useHostSettings } from './host-settings.ts';
import { coerceSettingValue, type SettingValues } from './schema.ts';
import { SETTINGS, type SettingEntry } from './setting-entries.ts';

const FIELD_KEYS = SETTINGS.flatMap(({ configKey, control }) =>
  configKey && control !== 'custom' ? [configKey] : [],
);

/** What the fields show. */
export function useSettingValues(): SettingValues {
  const values = useConfigValues(FIELD_KEYS);
  const downloadsDir = useHostSettings(host => host.downloadsDir);
  return getBreloPreload() ? { ...values, downloadsDir } : values;
}

const save = (patch: SettingValues): Promise<unknown> => {
  const tellBox = () => useStore.getState().saveConfig(patch);
  return typeof patch.downloadsDir === 'string' ? setDownloadsDir(patch.downloadsDir, tellBox) : tellBox();
};

/** For what has a field of its own. True when it was saved. Never fails. */
export const saveSetting = (patch: SettingValues, idPrefix: string, headline: string): Promise<boolean> =>
  reported(save(patch), idPrefix, headline);

/** True when it was saved. Never fails. */
export async function applySetting(entry: SettingEntry, value: unknown): Promise<boolean> {
  const { configKey, control, label } = entry;
  if (!configKey) return false;
  const saved = save({ [configKey]: coerceSettingValue(entry, value) });
  const secret = control === 'password' ? textIn(value) : '';
  return reported(hidingSecret(secret, saved), `err-${configKey}`, `Couldn't set ${label.toLowerCase()}.`);
}

export const requestRestart = (): void => useStore.getState().setOpencodeRestartNeeded(true);

export function togglePlugins(on: boolean): Promise<boolean> {
  const saving = setPluginsEnabled(on).then(told => told && requestRestart());
  return reported(saving, 'err-plugins', "Couldn't toggle plugins.");
}
