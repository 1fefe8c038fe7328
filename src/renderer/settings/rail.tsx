/*
 * Draws the settings' sections as a vertical tab list and moves between them by click or arrow
 * key. The active section belongs to the parent: the rail reports a selection through onSelect and
 * draws what comes back. Just the active tab is in the Tab order, and the arrows reach the others.
 * Tabs and panels are tied together by ids built from the section's id.
 */
import {
  BookOpen,
  Folder,
  Gauge,
  GitBranch,
  Key,
  KeyRound,
  type LucideIcon,
  Mic,
  PhoneCall,
  Plug,
  Settings,
  Sparkles,
  Terminal,
} from 'lucide-react';
import { Fragment, type KeyboardEvent } from 'react';
import { classes } from '../foundation/kit/classes.ts';
import { ROW_SELECTED } from '../foundation/kit/layout.tsx';
import type { SettingsSection } from '../foundation/page-events.ts';
import { moveMenuHighlight } from '../rules/keyboard.ts';
import { PLATFORM, type SettingValues, sectionIsModified, VOICE_SECTIONS, VOICE_SETTINGS } from './schema.ts';
import styles from './settings.module.css';

/**
 * The Record type needs an icon for each section, so adding a section without one fails the type
 * check.
 */
const SECTION_ICONS: Record<SettingsSection, LucideIcon> = {
  general: Settings,
  box: Terminal,
  accounts: KeyRound,
  models: Sparkles,
  background: Gauge,
  sessions: GitBranch,
  knowledge: BookOpen,
  files: Folder,
  extensions: Plug,
  secrets: Key,
  voice: Mic,
  cto: PhoneCall,
};

/**
 * Both pairs of arrows work. A key that isn't listed gives undefined, and the handler leaves it to
 * the browser.
 */
const STEPS: Record<string, number | undefined> = { ArrowDown: 1, ArrowRight: 1, ArrowUp: -1, ArrowLeft: -1 };

/**
 * The id has to match the one that the rail gives its buttons. If no such tab is on the page,
 * nothing happens.
 */
export const focusTab = (id: SettingsSection): void => document.getElementById(`tab-${id}`)?.focus();

interface RailProps {
  active: SettingsSection;
  values: SettingValues;
  onSelect: (id: SettingsSection) => void;
}

export function Rail({ active, values, onSelect }: RailProps) {
  function onRailKeyDown(event: KeyboardEvent): void {
    const step = STEPS[event.key];
    if (!step) return;
    // Keeps the arrow keys from scrolling as well.
    event.preventDefault();
    const at = VOICE_SECTIONS.findIndex(({ id }) => id === active);
    const { id } = VOICE_SECTIONS[moveMenuHighlight(at, step, VOICE_SECTIONS.length)]!;
    // Selection follows the focus. The focus can move at once, before the parent has redrawn,
    // because each tab is already on the page and a tabIndex of -1 still accepts focus from code.
    onSelect(id);
    focusTab(id);
  }

  return (
    <div className={styles.rail}>
      <div className={styles.drag} />
      <h2 id="settings-title" className={styles.title} tabIndex={-1}>
        Settings
      </h2>
      <div className={styles.tabs} role="tablist" aria-label="Settings sections" aria-orientation="vertical">
        {VOICE_SECTIONS.map(({ id, label, group }, i) => {
          // A heading is drawn wherever the group differs from that of the section before, so the
          // sections of a group must stand together or its heading would appear twice.
          const Icon = SECTION_ICONS[id];
          return (
            <Fragment key={id}>
              {group !== VOICE_SECTIONS[i - 1]?.group && (
                <div className={styles.heading} aria-hidden="true">
                  {group}
                </div>
              )}
              <button
                type="button"
                role="tab"
                id={`tab-${id}`}
                className={classes(styles.tab, id === active && ROW_SELECTED)}
                aria-selected={id === active}
                aria-controls={`panel-${id}`}
                tabIndex={id === active ? 0 : -1}
                onClick={() => onSelect(id)}
                onKeyDown={onRailKeyDown}
              >
                <Icon size={14} />
                {label}
                {sectionIsModified(VOICE_SETTINGS, id, PLATFORM, values) && (
                  <i className={styles.modified} title="Modified" />
                )}
              </button>
            </Fragment>
          );
        })}
      </div>
    </div>
  );
}
