/*
 * Hands `changeEach` the changes on the settings pages for extensions, knowledge and secrets.
 * Entries press a button, toggle a box or write a value from `next`, which is new each time, and
 * compare what the page lists with what the box has stored. Lists of the page are matched by
 * rebuilding its text from the state. The three entries for secrets differ only in channel and
 * press, so `secret` builds their controls and gives them the same two readings.
 */
import { workday } from '../../box/fixtures.ts';
import {
  box,
  button,
  type Control,
  changeEach,
  labelsOf,
  next,
  openSettings,
  page,
  press,
  write,
} from '../../support/change-each.ts';

changeEach(workday, [
  [
    'GitHub',
    async () => {
      // The press disconnects, so each opening connects again first; otherwise the button would be
      // missing the second time.
      box.state.settings.forgeDisconnected = false;
      await openSettings('Extensions');
    },
    {
      channel: 'forge:disconnect',
      press: () => press('Disconnect'),
      shown: () => button('Disconnect').count(),
      held: () => (box.state.settings.forgeDisconnected ? 0 : 1),
    },
  ],
  [
    'the skill registries',
    () => openSettings('Extensions'),
    {
      channel: 'config:update',
      // The scheme is more than decoration: `shown` picks the registries out of the page's other
      // code items by it.
      press: () => write('Skill registry URL', `https://${next()}`),
      shown: () => page.locator('li code').getByText('https://').allTextContents(),
      held: () => box.state.config.skillRegistryUrls ?? [],
    },
  ],
  [
    'references and launch options',
    () => openSettings('Extensions'),
    {
      channel: 'opencode:set-references',
      press: async () => {
        // Nothing is pressed after `write`, so the alias must be in its field before the path is
        // written.
        await page.getByLabel('Reference alias').fill(next());
        await write('Reference path or repository', '../docs');
      },
      shown: () => page.locator('li code').getByText('@').allTextContents(),
      held: () =>
        box.state.settings.references.map(({ name, path, repository }) => `@${name} → ${path ?? repository}`),
    },
    ...['Skip permissions', 'Continue the last conversation'].map(
      (label): Control => ({
        channel: 'launchers:set-flag',
        press: () => page.getByLabel(label).click(),
        shown: () => page.getByLabel(label).isChecked(),
        // The flag is found by the same label that the page shows, and only in the first launcher.
        held: () => box.state.settings.launchers[0]!.flags.find(flag => flag.label === label)!.value,
      }),
    ),
  ],
  [
    'shared knowledge',
    () => openSettings('Knowledge'),
    {
      channel: 'knowledge:settings-set',
      press: () => page.getByLabel('Shared knowledge', { exact: true }).click(),
      shown: () => page.getByLabel('Shared knowledge', { exact: true }).isChecked(),
      held: () => box.state.settings.knowledge.enabled,
    },
  ],
  [
    'the rules that knowledge writes into repositories',
    () => openSettings('Knowledge'),
    {
      channel: 'knowledge:settings-set',
      press: async () => {
        // Takes the choice that isn't in force, so that applying it always changes something.
        const choice = box.state.settings.knowledge.repoRules === 'direct' ? 'Box only' : 'Direct';
        const group = page.getByRole('radiogroup', { name: 'Repo rules' }).first();
        await group.getByRole('radio', { name: choice }).check();
        await group.getByRole('button', { name: 'Apply' }).click();
        // Only "Direct" is asked about once more. Waiting for a confirmation of "Box only" would
        // hang.
        if (choice === 'Direct') await press('Confirm');
      },
      // Another choice can be applied: this one is what the screen takes for the box's.
      shown: () =>
        page
          .getByRole('radio', { name: /^Use default/ })
          .first()
          .getAttribute('aria-label'),
      held: () =>
        `Use default (${box.state.settings.knowledge.repoRules === 'direct' ? 'Direct' : 'Box only'})`,
    },
  ],
  [
    'what knowledge has learned',
    () => openSettings('Knowledge'),
    {
      channel: 'knowledge:undo',
      press: () => press(/^Undo: /),
      shown: () => page.getByText('Undone', { exact: true }).count(),
      // Counts among the first three changes alone, to match those that the page lists.
      held: () => box.state.settings.knowledge.changes.slice(0, 3).filter(({ undoneAt }) => undoneAt).length,
    },
  ],
  ['a new secret', () => openSettings('Secrets'), secret('secrets:set', addSecret)],
  [
    'a secret with another name',
    () => openSettings('Secrets'),
    secret('secrets:update', async () => {
      // The k lets it find a secret that already got its name from `next`, beside the first ones
      // in capitals.
      await press(/^Edit [A-Zk]/);
      await write('Secret name', next());
    }),
  ],
  [
    'a secret less',
    () => openSettings('Secrets'),
    secret('secrets:delete', async () => {
      await press(/^Delete [A-Zk]/);
      // The first press only asks; this one confirms.
      await press('Delete');
    }),
  ],
]);

async function addSecret() {
  await press('+ Add secret');
  await page.getByLabel('Name', { exact: true }).fill(next());
  await write('Value', 'a value');
}

/**
 * Both readings are sorted lists of names, so neither the order of the rows nor that of the state
 * matters.
 */
function secret(channel: string, press: () => Promise<unknown>): Control {
  return {
    channel,
    press,
    shown: async () => {
      // An editor that stays open for another try stands in its row's place. Escape could reach the settings instead.
      const cancel = page.getByRole('tabpanel').getByRole('button', { name: 'Cancel', exact: true });
      // For a missing button `isEnabled` waits out its 100 ms and then throws, which is taken as
      // no open editor.
      if (await cancel.isEnabled({ timeout: 100 }).catch(() => false))
        await cancel.click({ timeout: 1000 }).catch(() => {});
      const rows = page.getByRole('tabpanel').getByRole('button', { name: /^Edit / });
      // Cuts off the first five characters: "Edit API_KEY" becomes "API_KEY".
      return (await labelsOf(rows)).map(label => label?.slice('Edit '.length)).sort();
    },
    held: () => box.state.secrets.map(({ meta }) => meta.key).sort(),
  };
}
