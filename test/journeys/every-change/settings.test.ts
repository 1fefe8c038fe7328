/*
 * Builds most of its table from the app's own settings schema, so a setting that is added there is
 * tried here without further work. `settingsByPage` makes one screen for each section, and
 * `setting` turns a field into a control according to its kind: choice, toggle or text. Two
 * entries written by hand follow, the reset of everything and the update of a tool. All fields go
 * through `config:update` and are compared with the box's config.
 */
import { settingsForSection, VOICE_SETTINGS } from '../../../src/renderer/settings/schema.ts';
import type { SettingEntry } from '../../../src/renderer/settings/setting-entries.ts';
import { SETTING_SECTIONS } from '../../../src/renderer/settings/setting-sections.ts';
import { workday } from '../../box/fixtures.ts';
import {
  box,
  type Control,
  changeEach,
  next,
  openSettings,
  page,
  press,
  type Screen,
  write,
} from '../../support/change-each.ts';

// Called while the table is being built, so it and `setting` must be hoisted functions. `theme` is
// a constant further down and may only be used later.
changeEach(workday, [
  ...settingsByPage(),
  [
    'all settings at once',
    async () => {
      // Another device has made a change that the reset takes back.
      box.state.config = { ...box.state.config, theme: 'dark' };
      box.core.configChanged();
      await openSettings('General');
    },
    {
      channel: 'config:update',
      press: async () => {
        await press('Reset all settings…');
        await press('Reset');
      },
      shown: () => theme().textContent(),
      // Once the key is reset, anything but dark reads as "System", the label of the default.
      held: () => (box.state.config.theme === 'dark' ? 'Dark' : 'System'),
    },
  ],
  [
    'a tool of the box',
    async () => {
      const [tool] = box.upkeep.tools;
      // Offers a version that is new each time: "k12" from `next` gives 2.0.12. The tool is marked
      // as available again because an update takes that away.
      Object.assign(tool!, { latest: `2.0.${next().slice(1)}`, available: true });
      await openSettings('General');
      await press('Check for updates');
    },
    {
      channel: 'server:cli-update',
      press: async () => {
        await page.getByRole('tabpanel').getByRole('button', { name: 'Update', exact: true }).click();
        await press('Update & restart');
      },
      // Offered again, or not.
      shown: () =>
        page.getByRole('tabpanel').getByRole('button', { name: 'Update', exact: true }).isVisible(),
      held: () => box.upkeep.tools[0]!.available,
    },
  ],
]);

const theme = (name?: string) =>
  page.getByRole('group', { name: 'Theme' }).getByRole('button', { pressed: true, name });

/** Every page of the settings with the fields that it draws from the table. */
function settingsByPage(): Screen[] {
  return SETTING_SECTIONS.flatMap(({ id, label }) => {
    // Leaves out fields with a control of their own and those that have no key in the config, as
    // neither can be driven by label and compared by key.
    const fields = settingsForSection(VOICE_SETTINGS, id, 'desktop').filter(
      ({ control, configKey }) => control !== 'custom' && configKey,
    );
    // A section without such fields adds no screen, since `flatMap` drops the empty list.
    if (fields.length === 0) return [];
    return [[`the settings of ${label}`, () => openSettings(label), ...fields.map(setting)]];
  });
}

function setting({ label, control, configKey, options, default: untouched }: SettingEntry): Control {
  // The default stands in only for a value that is missing. `false` and an empty text are values
  // and stay.
  const value = () => box.state.config[configKey!] ?? untouched;
  const channel = 'config:update';
  if (options) {
    // Options hold their values as strings, so the config's value is turned into one first: a
    // number 5 finds the option "5".
    const held = () => options.find(option => option.value === String(value()))!.label;
    const group = () => page.getByRole('group', { name: label });
    return {
      channel,
      press: async () => {
        // Needs at least two options with different labels, or there is nothing to change to and
        // the press throws.
        const other = options.find(option => option.label !== held())!;
        await group().getByRole('button', { name: other.label }).click();
      },
      shown: () => group().getByRole('button', { pressed: true }).textContent(),
      held,
    };
  }
  const field = () => page.getByLabel(label, { exact: true });
  if (control === 'toggle')
    return { channel, press: () => field().click(), shown: () => field().isChecked(), held: value };
  return {
    channel,
    // A path gets an absolute one, such as /tmp/k3; any other field takes the bare text.
    press: () => write(label, control === 'path' ? `/tmp/${next()}` : next()),
    shown: () => field().inputValue(),
    held: value,
  };
}
