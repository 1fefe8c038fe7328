/** What the table of settings means for one client: its rows, its marks and its reset. */
import type { SettingsSection } from '../foundation/page-events.ts';
import { voiceUi } from '../foundation/platform.ts';
import { type Platform, SETTINGS, type SettingEntry } from './setting-entries.ts';
import { SETTING_SECTIONS } from './setting-sections.ts';

export type Entries = readonly SettingEntry[];

/** By configuration key. */
export type SettingValues = Readonly<Record<string, unknown>>;

export const PLATFORM: Platform = 'desktop';

const isInBuild = (section: SettingsSection) => voiceUi || section !== 'cto';

/**
 * Sections and settings pass the same test, so a build without voice drops the 'cto' page together
 * with its entries.
 */
export const VOICE_SECTIONS = SETTING_SECTIONS.filter(({ id }) => isInBuild(id));
export const VOICE_SETTINGS = SETTINGS.filter(({ section }) => isInBuild(section));

export const railSection = (id: unknown) => VOICE_SECTIONS.find(section => section.id === id);

export const fieldId = (entry: Pick<SettingEntry, 'id'>): string => `setting-${entry.id}`;

export const settingsForPlatform = (entries: Entries, platform: Platform) =>
  entries.filter(entry => entry.platform === 'both' || entry.platform === platform);

export const settingsForSection = (entries: Entries, section: SettingsSection, platform: Platform) =>
  settingsForPlatform(entries, platform).filter(entry => entry.section === section);

/**
 * Compares by identity: a default that is an array or object counts as changed unless the value is
 * the very same one.
 */
const isModified = (entry: SettingEntry, value: unknown) => value !== entry.default;

/**
 * A value that is null or undefined counts as the default, and entries without a configuration key
 * are passed over, so neither marks the section.
 */
export const sectionIsModified = (
  entries: Entries,
  section: SettingsSection,
  platform: Platform,
  values: SettingValues,
): boolean =>
  settingsForSection(entries, section, platform).some(
    entry => entry.configKey !== null && isModified(entry, values[entry.configKey] ?? entry.default),
  );

/**
 * Entries without a key yield an empty list, which flatMap drops. Where two entries share a key,
 * the default of the later one wins.
 */
export const resetAllPayload = (entries: Entries): SettingValues =>
  Object.fromEntries(entries.flatMap(entry => (entry.configKey ? [[entry.configKey, entry.default]] : [])));

/** A chip's text as the number that the box keeps, where it keeps one. */
export function coerceSettingValue(entry: SettingEntry, value: unknown): unknown {
  // Only a segmented control with a number as its default is converted; other values pass through
  // as they are.
  if (entry.control !== 'segmented' || typeof entry.default !== 'number') return value;
  // With a default of 14, '16' becomes 16 and 'abc' becomes 14, but an empty text becomes 0, since
  // Number('') is 0.
  return Number.isFinite(Number(value)) ? Number(value) : entry.default;
}

/** The fields among the entries, card by card. */
export function groupFields(entries: Entries): { title?: string; entries: SettingEntry[] }[] {
  const groups: ReturnType<typeof groupFields> = [];
  for (const entry of entries) {
    // Skipped before the last card is looked at, so a custom entry between two of one group
    // doesn't split their card.
    if (entry.control === 'custom') continue;
    const last = groups.at(-1);
    // Only neighbours share a card: groups A, A, none, A give three cards, the last titled A
    // again. An entry without a group gets a card of its own.
    if (entry.group && last?.title === entry.group) last.entries.push(entry);
    else groups.push({ title: entry.group, entries: [entry] });
  }
  return groups;
}
