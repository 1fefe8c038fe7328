/*
 * Lists the settings that match a query, each under the name of its section. Ordinary hits can be
 * edited in place through EntryField, with the values handed in by the parent. A custom entry has
 * no such field, so its row offers a button that passes the section to onOpen instead. The count
 * sits in a status region, which lets screen readers announce it as the query changes.
 */
import { Button } from '../foundation/kit/buttons.tsx';
import { SettingsRow } from '../foundation/kit/settings-row.tsx';
import type { SettingsSection } from '../foundation/page-events.ts';
import { countOf } from '../rules/format.ts';
import { EntryField } from './fields/entry-field.tsx';
import { Caps, GroupCard, Intro, Zone } from './page-parts.tsx';
import { PLATFORM, railSection, type SettingValues, VOICE_SETTINGS } from './schema.ts';
import { searchSettings } from './search.ts';
import styles from './settings.module.css';

interface SearchResultsProps {
  /** Trimmed. */
  query: string;
  values: SettingValues;
  onOpen: (section: SettingsSection) => void;
}

export function SearchResults({ query, values, onOpen }: SearchResultsProps) {
  // Searches the entries of this build and platform only, so a setting that this client doesn't
  // show can't turn up as a hit.
  const hits = searchSettings(VOICE_SETTINGS, query, PLATFORM);
  return (
    <div className={styles.results}>
      <div role="status">
        <Intro>{`${countOf(hits.length, 'match', 'matches')} for “${query}”`}</Intro>
      </div>
      {hits.length === 0 ? (
        <Intro>No settings match. Try another term.</Intro>
      ) : (
        <GroupCard>
          {hits.map(entry => {
            // Serves both as the caption above the hit and as the text of the button that opens
            // the section.
            const sectionLabel = railSection(entry.section)?.label;
            return (
              <Zone key={entry.id}>
                <Caps>{sectionLabel}</Caps>
                {entry.control === 'custom' ? (
                  <SettingsRow name={entry.label} help={entry.help}>
                    <Button tone="default" onClick={() => onOpen(entry.section)}>
                      Open {sectionLabel}
                    </Button>
                  </SettingsRow>
                ) : (
                  <EntryField entry={entry} values={values} />
                )}
              </Zone>
            );
          })}
        </GroupCard>
      )}
    </div>
  );
}
