/*
 * Turns one entry of the settings table into the control that edits it, and hands what the user
 * changes over to be saved. EntryField chooses by the entry's control, takes the value from the
 * `values` it is given and passes applySetting down as the callback. The plugins entry goes its
 * own way, with its state in the host settings. Switches and chips apply at once, while texts go
 * through useDraft, which holds back the typing until the field is left or Enter is pressed and
 * supplies the status shown underneath.
 */
import { ChipGroup } from '../../foundation/kit/chips.tsx';
import { Checkbox, Field, Toggle } from '../../foundation/kit/form.tsx';
import { BreloLoader } from '../../foundation/kit/progress.tsx';
import { SettingsRow } from '../../foundation/kit/settings-row.tsx';
import { textIn } from '../../rules/values.ts';
import { applySetting, togglePlugins } from '../apply-setting.ts';
import { useHostSettings } from '../host-settings.ts';
import { Help, Line } from '../page-parts.tsx';
import { fieldId, type SettingValues } from '../schema.ts';
import type { SettingEntry } from '../setting-entries.ts';
import { useDraft } from './use-draft.ts';

/** These let agents act unasked, and stand out as switches. */
const SWITCHES = new Set(['allowAgentPush', 'chatAutoAllow']);

/** One row of the table as its control. */
export function EntryField({ entry, values }: { entry: SettingEntry; values: SettingValues }) {
  const value = entry.configKey === null ? undefined : values[entry.configKey];
  const apply = (next: unknown) => applySetting(entry, next);
  // Comes before the switch, so this entry never reaches applySetting, whatever control the table
  // gives it.
  if (entry.id === 'pluginsEnabled') return <PluginsField entry={entry} />;
  switch (entry.control) {
    case 'toggle':
      return <ToggleField entry={entry} value={Boolean(value)} onApply={apply} />;
    case 'segmented':
      // A value that isn't set becomes an empty text, not the word "undefined".
      return <SegmentedField entry={entry} value={String(value ?? '')} onApply={apply} />;
    // A pasted key easily brings a space or line break along, so it is trimmed before saving. The
    // texts and paths below are saved as typed.
    case 'password':
      return (
        <SettingField entry={entry} value={textIn(value)} onCommit={key => apply(key.trim())} credential />
      );
    case 'text':
    case 'path':
      return <SettingField entry={entry} value={textIn(value)} onCommit={apply} />;
    case 'custom':
      return null;
  }
}

interface FieldProps<Value> {
  entry: SettingEntry;
  value: Value;
  onApply: (next: Value) => void;
}

function ToggleField({ entry, value, onApply }: FieldProps<boolean>) {
  const Control = SWITCHES.has(entry.id) ? Toggle : Checkbox;
  return (
    <SettingsRow name={entry.label} htmlFor={fieldId(entry)} help={entry.help}>
      <Control id={fieldId(entry)} ariaLabel={entry.label} checked={value} onChange={onApply} />
    </SettingsRow>
  );
}

function PluginsField({ entry }: { entry: SettingEntry }) {
  // The store starts out empty, so the box stays unticked until the host's answer or a change by
  // the user is in it.
  const on = useHostSettings(host => host.pluginsEnabled === true);
  return <ToggleField entry={entry} value={on} onApply={togglePlugins} />;
}

const SegmentedField = ({ entry, value, onApply }: FieldProps<string>) => (
  <SettingsRow name={entry.label} help={entry.help}>
    <ChipGroup label={entry.label} options={entry.options ?? []} value={value} onChange={onApply} />
  </SettingsRow>
);

interface SettingFieldProps {
  entry: SettingEntry;
  value: string;
  /**
   * Resolves to whether the text was saved. useDraft reports "saved" only on true.
   */
  onCommit: (text: string) => Promise<boolean>;
  credential?: boolean;
}

/**
 * A credential shows only dots, so it also says when it has been saved. Other texts just show that
 * saving is under way.
 */
function SettingField({ entry, value, onCommit, credential }: SettingFieldProps) {
  const { input, status } = useDraft(value, onCommit);
  return (
    <Field
      {...input}
      id={fieldId(entry)}
      label={entry.label}
      help={entry.help}
      placeholder={entry.placeholder}
      type={credential ? 'password' : 'text'}
      // The browser takes no notice of "off" on a password.
      autoComplete={credential ? 'new-password' : 'off'}
      footer={<SaveStatus status={credential || status === 'saving' ? status : null} />}
    />
  );
}

export function SaveStatus({ status }: { status: 'saving' | 'saved' | null }) {
  if (status === 'saved')
    return (
      <Help role="status" tone="ok">
        Saved
      </Help>
    );
  // With no status this comes to false, which React draws as nothing.
  return (
    status === 'saving' && (
      <Line>
        <BreloLoader />
        <Help role="status">Saving…</Help>
      </Line>
    )
  );
}
