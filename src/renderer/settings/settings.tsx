/*
 * Draws the settings dialog: a rail of sections beside one scrolling panel, which shows either the
 * active section or the hits of a search. The active section and the query decide between them
 * what is drawn, and the setting values are read here once and handed to the rail, the hits and
 * the fields. A section is made of fields from the schema, of cards written for it, or of both.
 * While a server removal is under way, every path to `onClose` is shut.
 */
import { Activity, useEffect, useLayoutEffect, useState } from 'react';
import { openBackgroundWorkSettings } from '../cto/budget/budget-link.tsx';
import { classes } from '../foundation/kit/classes.ts';
import { type SettingsSection, usePageEvent } from '../foundation/page-events.ts';
import { useSettingValues } from './apply-setting.ts';
import { EntryField } from './fields/entry-field.tsx';
import { readHostSettings } from './host-settings.ts';
import { GroupCard, Zone } from './page-parts.tsx';
import { focusTab, Rail } from './rail.tsx';
import { RestartBanner } from './restart-banner.tsx';
import { groupFields, PLATFORM, railSection, settingsForSection, VOICE_SETTINGS } from './schema.ts';
import { SearchBar } from './search-bar.tsx';
import { SearchResults } from './search-results.tsx';
import { type UpdateProps, useFreshUpdateRows } from './sections/about.tsx';
import { BoxSection } from './sections/box.tsx';
import { CtoSection } from './sections/cto.tsx';
import { ExtensionsSection } from './sections/extensions.tsx';
import { GeneralSection } from './sections/general.tsx';
import { HostedCards } from './sections/hosted.tsx';
import { RemovalNotice, useRemoval } from './sections/remove-server.tsx';
import styles from './settings.module.css';
import { useDialog } from './use-dialog.ts';
import { useVersions } from './use-versions.ts';

export interface SettingsProps extends UpdateProps {
  onClose: () => void;
  /**
   * Followed while the dialog is open too, not only when it first appears.
   */
  initialSection: SettingsSection;
}

/** The section that the opener asks for, at first and later on, or that the user has chosen since. */
function useActiveSection(initial: SettingsSection) {
  // An id without an entry in the rail opens General, since there is no earlier section to stay
  // on.
  const [active, setActive] = useState(railSection(initial) ?? railSection('general')!);
  // Here an unknown or absent id leaves the section as it is, so an event without a section
  // doesn't move the user.
  const select = (id: unknown) => setActive(held => railSection(id) ?? held);
  // biome-ignore lint/correctness/useExhaustiveDependencies: `select` only sets the state.
  useEffect(() => select(initial), [initial]);
  // If the user has moved on and the same section is asked for again, `initial` doesn't change and
  // the effect stays quiet; the event still gets through.
  usePageEvent('brelo-open-settings', detail => select(detail?.section));
  return [active, select] as const;
}

/** The settings, above the whole window. */
export function Settings({ onClose, initialSection, ...updates }: SettingsProps) {
  const [active, select] = useActiveSection(initialSection);
  const [query, setQuery] = useState('');
  const values = useSettingValues();
  const versions = useVersions();
  const removal = useRemoval();
  useFreshUpdateRows(updates.busy);
  // `void` keeps the promise from being returned, as React would take it for the effect's cleanup.
  useEffect(() => void readHostSettings(), []);

  // A removal may end with something that the user must read.
  const close = () => removal.underWay || onClose();
  // Without a handler Escape closes nothing, but the dialog still stops the key from reaching the
  // chat beneath.
  const dialog = useDialog(removal.underWay ? undefined : onClose);

  function openHit(section: SettingsSection): void {
    setQuery('');
    select(section);
    // The rail is drawn during a search too, so the tab can take the focus before the new state is
    // rendered.
    focusTab(section);
    if (section === 'background') openBackgroundWorkSettings();
  }

  const wanted = query.trim();
  // A search shows no section but leaves `active` alone, so clearing it leads back to the same
  // page. For “ port ” `wanted` is “port” and `shown` is null; a query of spaces counts as none.
  const shown = wanted ? null : active.id;
  const fields = shown ? groupFields(settingsForSection(VOICE_SETTINGS, shown, PLATFORM)) : [];
  // Still null when the layout effect first runs, which is harmless as a new element starts at its
  // top. Later runs come before the paint, so a page isn't seen at the former one's offset.
  const [scroller, setScroller] = useState<HTMLElement | null>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each page starts at its top.
  useLayoutEffect(() => void scroller?.scrollTo?.(0, 0), [shown]);

  return (
    <div
      ref={dialog}
      className={styles.settings}
      role="dialog"
      aria-modal="true"
      aria-labelledby="settings-title"
    >
      <Rail active={active.id} values={values} onSelect={select} />
      <div className={styles.main} data-notices-on-left="">
        <div className={styles.drag} />
        <SearchBar query={query} onQuery={setQuery} onClose={close} />
        <div
          ref={setScroller}
          className={styles.scroller}
          onScroll={({ currentTarget }) => {
            // Written straight to the element, so scrolling doesn't render the settings again.
            currentTarget.dataset.scrolled = String(currentTarget.scrollTop > 0);
          }}
        >
          <div className={classes(styles.page, shown && active.wide && styles.wide)}>
            <RestartBanner />
            <div
              className={styles.panel}
              role="tabpanel"
              id={`panel-${active.id}`}
              aria-labelledby={`tab-${active.id}`}
            >
              {wanted && <SearchResults query={wanted} values={values} onOpen={openHit} />}
              {fields.map(({ title, entries }) => (
                <GroupCard key={entries[0]?.id} title={title}>
                  {entries.map(entry => (
                    <Zone key={entry.id}>
                      <EntryField entry={entry} values={values} />
                    </Zone>
                  ))}
                </GroupCard>
              ))}
              {/* These two keep what is typed and what runs while another page shows, and ask the box nothing. */}
              <Activity mode={shown === 'general' ? 'visible' : 'hidden'}>
                <GeneralSection {...updates} versions={versions} />
              </Activity>
              <Activity mode={shown === 'extensions' ? 'visible' : 'hidden'}>
                <ExtensionsSection />
              </Activity>
              {shown === 'box' && (
                <BoxSection serverVersion={versions.serverVersion} removal={removal} onClose={close} />
              )}
              {shown === 'cto' && <CtoSection />}
              {shown && <HostedCards key={shown} section={shown} onNavigated={close} />}
            </div>
          </div>
        </div>
      </div>
      <RemovalNotice removal={removal} />
    </div>
  );
}
