/** Which settings a typed text finds. */
import { type Entries, settingsForPlatform } from './schema.ts';
import type { Platform, SettingEntry } from './setting-entries.ts';

export function searchSettings(entries: Entries, query: string, platform: Platform): SettingEntry[] {
  const wanted = query.trim().toLowerCase();
  // Needed because every string includes the empty one: a blank query would otherwise find all
  // settings.
  if (!wanted) return [];
  // The line break keeps a match from running from the label's end into the help.
  return settingsForPlatform(entries, platform).filter(({ label, help }) =>
    `${label}\n${help}`.toLowerCase().includes(wanted),
  );
}
