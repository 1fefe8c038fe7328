/*
 * Lists the settings pages in a table whose rows each tie a section id to its label, and where
 * needed to a heading and a wide column.
 */
import type { SettingsSection } from '../foundation/page-events.ts';

export interface SettingSection {
  /**
   * Shares its type with the page events, so a row with an id that no event could name doesn't
   * compile.
   */
  id: SettingsSection;
  label: string;
  /** The heading above it in the rail. */
  group?: 'SETUP' | 'AGENT';
  /** Its page takes the wide column. */
  wide?: true;
}

/** In the rail's order. */
export const SETTING_SECTIONS: readonly SettingSection[] = [
  { id: 'general', label: 'General' },
  { id: 'box', label: 'Box', group: 'SETUP' },
  { id: 'accounts', label: 'Accounts', group: 'SETUP' },
  { id: 'models', label: 'Models', group: 'SETUP', wide: true },
  { id: 'background', label: 'Background work', group: 'SETUP' },
  { id: 'sessions', label: 'Sessions', group: 'AGENT' },
  { id: 'knowledge', label: 'Knowledge', group: 'AGENT' },
  { id: 'files', label: 'Files', group: 'AGENT' },
  { id: 'extensions', label: 'Extensions', group: 'AGENT' },
  { id: 'secrets', label: 'Secrets', group: 'AGENT', wide: true },
  { id: 'voice', label: 'Voice', group: 'AGENT' },
  { id: 'cto', label: 'On-call CTO', group: 'AGENT' },
];
