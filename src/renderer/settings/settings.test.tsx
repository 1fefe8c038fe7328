/*
 * Drives the settings dialog by its labels and buttons against a test box, and compares what the
 * user sees with what the box and the store hold. `openSettings` draws the dialog after an
 * optional setup, `changeElsewhere` plays another device, and `fail`, `hold` and `answer` bend
 * single channels so that refusals, late replies and odd answers come at a chosen moment. Many
 * checks wait, since a change can show in the dialog before the box has answered it.
 */
import { act, screen, waitFor, within } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { TestBox } from '../../../test/box/box.ts';
import { changeElsewhere, openSettings } from '../../../test/support/open-settings.tsx';
import { writingAt } from '../composer/writing.ts';
import { boxApi } from '../foundation/api.ts';
import { closeModals } from '../foundation/kit/focus-trap.ts';
import { raisePageEvent } from '../foundation/page-events.ts';
import { useStore } from '../foundation/store/store.ts';

/**
 * Throws at once if the button is absent, whereas `click` waits for it. A string must match the
 * whole name, so “Delete” doesn't find “Delete to free space”.
 */
const button = (name: string) => screen.getByRole('button', { name });
const click = async (name: string) => userEvent.click(await screen.findByRole('button', { name }));
const tab = (name: string) => userEvent.click(screen.getByRole('tab', { name: new RegExp(`^${name}`) }));
const input = (label: string) => screen.getByLabelText<HTMLInputElement>(label);
/**
 * Fails if no button of the group is pressed, or more than one, so it also checks that a single
 * choice stands.
 */
const pressed = (group: string) =>
  within(screen.getByRole('group', { name: group })).getByRole('button', { pressed: true }).textContent;
const patches = (box: TestBox) =>
  box.calls.flatMap(({ channel, args }) => (channel === 'config:update' ? args : []));

/**
 * Leaving the field by Tab is what commits it, so the letters typed don't each make a save.
 */
async function fill(label: string, text: string) {
  await userEvent.clear(input(label));
  await userEvent.type(input(label), text);
  await userEvent.tab();
}

test('each setting is found by its name and arrives at the box, and the reset takes back these alone', async () => {
  // The switches begin off and the cache at 5 minutes, so that each choice below is a real change;
  // a click on a switch already on would turn it off.
  const { box } = await openSettings('cto', box =>
    changeElsewhere(box, {
      worktreePerSession: false,
      alwaysShowUsage: false,
      autoRenameSessions: false,
      worktreeCleanOnClose: false,
      optimizerEnabled: false,
      cacheTtl: '5m',
    }),
  );
  // `cto` has no place in the rail here, so the dialog falls back to General.
  expect(screen.getByRole('tab', { selected: true }).textContent).toBe('General');
  // With a chip the value is chosen by a button, so 168 hours is picked as “7 days” (7 × 24).
  // Without one, `true` is a click on a switch and the rest is typed.
  const rows: [label: string, key: string, value: unknown, chip?: string][] = [
    ['Theme', 'theme', 'dark', 'Dark'],
    ['Prompt cache TTL', 'cacheTtl', '1h', '1 hour'],
    ['Always show plan usage', 'alwaysShowUsage', true],
    ['Brelo optimized token usage', 'optimizerEnabled', true],
    ['Auto-rename sessions', 'autoRenameSessions', true],
    ['Create git worktree for new sessions', 'worktreePerSession', true],
    ['Remove worktree when a session is closed', 'worktreeCleanOnClose', true],
    ['Auto-save files the AI sends', 'allowAgentPush', true],
    ['Downloads directory', 'downloadsDir', '/in'],
    ['Upload cleanup interval', 'uploadCleanupHours', 168, '7 days'],
    ['Voice note audio retention', 'voiceNoteTtlHours', 0, 'Never (keep)'],
    ['Groq API key', 'groqApiKey', 'k'],
    ['Transcription model', 'voiceTranscriptionModel', 'w'],
  ];
  for (const [label, key, value, chip] of rows) {
    // The shortcut has to select the former query too, or the pasted label would be added to it
    // and match nothing.
    await userEvent.keyboard('{Control>}f{/Control}');
    await userEvent.paste(label);
    if (chip) await click(chip);
    else if (value === true) await userEvent.click(input(label));
    else await fill(label, String(value));
    await waitFor(() => expect(box.state.config[key], label).toBe(value));
  }
  expect(document.documentElement.dataset.theme).toBe('dark');
  expect(screen.getAllByTitle('Modified')).toHaveLength(5);

  await userEvent.keyboard('{Control>}f{/Control}port');
  screen.getByText('1 match for “port”');
  await click('Open Box');
  await fill('opencode port', '65536');
  await fill('opencode port', '15000');
  await screen.findByText('Saved');
  // The first thirteen patches belong to the rows. What is left is 15000 alone, so 65536, one
  // above the highest port, was never sent.
  expect(patches(box).slice(rows.length)).toEqual([{ opencodePort: 15_000 }]);

  // The flag is turned from its default and `forgeRulesEnabled` switched on, to show at the end
  // that the reset passes both over.
  const skips = box.state.settings.launchers[0]!.flags[0]!;
  skips.value = !skips.default;
  changeElsewhere(box, { forgeRulesEnabled: true });
  await tab('General');
  await click('Reset all settings…');
  screen.getByText(/Groq API key and OpenAI API key will be deleted/);
  await click('Reset');
  await waitFor(() =>
    expect(box.state.config).toMatchObject({ groqApiKey: '', hapticsEnabled: true, cto: { enabled: false } }),
  );
  // All 21 keys travel in one patch, so the whole reset gets a single answer.
  expect(Object.keys(patches(box).at(-1)!)).toHaveLength(21);
  expect(screen.queryByTitle('Modified')).toBeNull();
  await tab('Box');
  expect(input('opencode port').value).toBe('14096');
  expect([box.state.config.forgeRulesEnabled, skips.value]).toEqual([true, !skips.default]);
}, 60_000);

test('two refused changes end at what the box holds, not at the first of them', async () => {
  const { box } = await openSettings('general', box => changeElsewhere(box, { theme: 'dark' }));
  await waitFor(() => expect(pressed('Theme')).toBe('Dark'));
  box.fail('config:update', 'disk full');
  // Both choices are made while the first call is held. The page shows Light at once, yet one call
  // waits, since the second is sent only after the first is answered.
  const held = box.hold('config:update');
  await click('System');
  await click('Light');
  expect(document.documentElement.dataset.theme).toBe('light');
  await held.arrived();
  expect(held.waiting).toHaveLength(1);
  held.end();
  await waitFor(() => expect(screen.getAllByText('disk full')).toHaveLength(2));
  // Going back to what Light had replaced would leave System, which the box refused too.
  expect([pressed('Theme'), document.documentElement.dataset.theme]).toEqual(['Dark', 'dark']);
});

test("a late answer doesn't undo what another device has set since", async () => {
  const { box } = await openSettings('general');
  // Only the replies are held: the box has already taken Light when the other device sets Dark,
  // and the answer about Light comes last.
  const held = box.hold('config:update', 'replies');
  await click('Light');
  await held.arrived();
  changeElsewhere(box, { theme: 'dark' });
  await waitFor(() => expect(useStore.getState().boxConfig.theme).toBe('dark'));
  held.end();
  await waitFor(() => expect(pressed('Theme')).toBe('Dark'));
});

test('a key typed while the one before is being saved is saved too, and only then called saved', async () => {
  const { box } = await openSettings('voice');
  const held = box.hold('config:update');
  await fill('Groq API key', 'a');
  // Typed while `a` is still held, so it goes out as a second call, without its spaces.
  await fill('Groq API key', ' b ');
  await held.arrived();
  held.release();
  await held.arrived();
  // `a` has been let through by now, but `b` is still on its way, so “Saved” would be untrue.
  expect([input('Groq API key').value, screen.queryByText('Saved')]).toEqual(['b', null]);
  held.end();
  await screen.findByText('Saved');
  expect(box.state.config.groqApiKey).toBe('b');

  // The refusal quotes the key. The page must mask it there, and the field returns to `b`, the
  // last key saved.
  box.fail('config:update', 'no key: gsk_third');
  await fill('Groq API key', 'gsk_third');
  await screen.findByText("Couldn't set groq api key.");
  // It may be read over somebody's shoulder.
  await screen.findByText('no key: ••••');
  expect([input('Groq API key').value, screen.queryByText('Saved')]).toEqual(['b', null]);
});

test('a field follows the box until something is typed, and half of it is never saved', async () => {
  const { box, onClose } = await openSettings('voice');
  const field = () => input('Transcription model');
  // Focus alone doesn't make a draft, so the other device's value still comes in.
  await userEvent.click(field());
  changeElsewhere(box, { voiceTranscriptionModel: 'theirs' });
  await screen.findByDisplayValue('theirs');
  await userEvent.keyboard('{End}-2');
  // While a draft stands, the request to close is refused, and the Escape after it drops the draft
  // alone.
  expect(closeModals()).toBe(false);
  await userEvent.keyboard('{Escape}');
  expect([field().value, onClose.mock.calls]).toEqual(['theirs', []]);

  await userEvent.keyboard('-3');
  // Moving to another section takes the field away with `-3` in it. That half is dropped, so the
  // next text is added to `theirs` and a single patch goes out.
  act(() => raisePageEvent('brelo-open-settings', { section: 'files' }));
  await tab('Voice');
  await userEvent.type(field(), '-4{Enter}');
  await waitFor(() => expect(patches(box)).toEqual([{ voiceTranscriptionModel: 'theirs-4' }]));
  await userEvent.keyboard('{Escape}');
  expect(onClose).toHaveBeenCalledOnce();
});

test('a refused reset leaves everything as it was, and Escape closes its question before the settings', async () => {
  const { box, onClose } = await openSettings('general', box =>
    changeElsewhere(box, { groqApiKey: 'k', opencodePort: 5 }),
  );
  await click('Reset all settings…');
  await userEvent.keyboard('{Escape}');
  expect(onClose).not.toHaveBeenCalled();
  await waitFor(() => expect(screen.getAllByRole('dialog')).toHaveLength(1));
  box.fail('config:update', 'no');
  await click('Reset all settings…');
  await click('Reset');
  await screen.findByText("Couldn't reset settings.");
  // Neither value is its default, so a reset applied before the box agreed and not taken back
  // would show here.
  expect(useStore.getState()).toMatchObject({ groqApiKey: 'k', opencodePort: 5 });
  await userEvent.keyboard('{Escape}');
  expect(onClose).toHaveBeenCalledOnce();
});

test.each([
  [true, 'opencode'],
  [false, null],
])('opened while busy is %s, the mark of an update is %s', async (busy, mark) => {
  // Both marks stand before the dialog opens. The error is cleared either way, the target's mark
  // only when nothing is busy.
  const marks = { updatingTargetId: 'opencode', targetUpdateErrors: { server: 'broke' } };
  await openSettings('general', () => useStore.setState(marks), { busy });
  expect([useStore.getState().updatingTargetId, useStore.getState().targetUpdateErrors]).toEqual([mark, {}]);
});

test('a restart to update first asks whoever has something unsent', async () => {
  writingAt('s').setState({ input: 'Half a sentence' });
  await openSettings('general', () => useStore.setState({ updatePrompt: { version: '1.6.0' } }));
  const install = vi.spyOn(boxApi(), 'autoUpdateInstall').mockResolvedValue();
  onTestFinished(() => install.mockRestore());
  await click('Restart to update');
  screen.getByText(/Finish what you are writing first/);
  await click('Cancel');
  expect(install).not.toHaveBeenCalled();
  // With the text gone, the same button installs at once, without the question.
  writingAt('s').setState({ input: '' });
  await click('Restart to update');
  expect(install).toHaveBeenCalledOnce();
  useStore.setState({ updatePrompt: null });
});

test('the general page offers updates, restores windows and frees space', async () => {
  const { box, onUpdateServer } = await openSettings('general', box => {
    box.upkeep.offered = '1.1.0';
    box.upkeep.complete();
    box.state.projects[0]!.windows.pop();
    // The count of 1 makes only the first attempt fail, so the retry succeeds and two requests are
    // counted at the end.
    box.fail('POST /api/upgrade/reclaim', 'in use', 1);
  });
  await click('Check for updates');
  await screen.findByText(/^Checked /);
  await click('Update');
  expect(onUpdateServer).toHaveBeenCalledOnce();

  await screen.findByText('1 window(s) can be restored.');
  await click('Restore windows');
  await screen.findByText('Every saved window is already open.');

  await click('Delete to free space');
  await click('Delete');
  expect((await screen.findByRole('alert')).textContent).toBe("Couldn't free the space: in use");
  await click('Delete to free space');
  await click('Delete');
  await screen.findByText('Freed 3 GB of disk space');
  await waitFor(() => expect(screen.queryByText('Delete to free space')).toBeNull());
  expect(box.requests.filter(({ name }) => name === 'POST /api/upgrade/reclaim')).toHaveLength(2);
});

test('extensions are saved, a failure says so, and drafts outlast a look at another page', async () => {
  const { box } = await openSettings('extensions');
  await userEvent.type(input('Skill registry URL'), ' https://a {Enter}');
  // Fails once, so the banner's request for a restart has to outlast this attempt and go after the
  // second.
  box.fail('opencode:restart', 'stuck', 1);
  await click('Restart opencode');
  await screen.findByText('Restart failed: stuck');
  await click('Restart opencode');
  await waitFor(() => expect(screen.queryByText(/restart is needed/)).toBeNull());
  expect(box.state.config.skillRegistryUrls).toEqual(['https://a']);

  // The alias holds a space and the path is empty, and one Enter brings up two alerts.
  await userEvent.type(input('Reference alias'), 'a b{Enter}');
  expect(screen.getAllByRole('alert')).toHaveLength(2);
  await fill('Reference alias', 'api');
  // The alias must still be there on the return, as only the path is typed before Enter.
  await tab('Files');
  await tab('Extensions');
  await userEvent.type(input('Reference path or repository'), 'acme/api{Enter}');
  await screen.findByText('@api → acme/api');
  expect(box.state.settings.references.at(-1)).toEqual({ name: 'api', repository: 'acme/api' });

  await userEvent.click(input('Skip permissions'));
  await waitFor(() => expect(box.state.settings.launchers[0]!.flags[0]!.value).toBe(false));
  // The refused click must end with the switch back at `false`, which the box still holds.
  box.fail('launchers:set-flag', 'no');
  await userEvent.click(input('Skip permissions'));
  await screen.findByText("Couldn't save launcher flag: no");
  await waitFor(() => expect(input('Skip permissions').checked).toBe(false));

  // This refusal comes as an ordinary answer with `ok: false`, not as a failed call. The function
  // returned puts the channel's own answer back.
  const honest = box.answer('forge:disconnect', () => ({ ok: false, error: 'locked' }));
  await click('Disconnect');
  await screen.findByText('locked');
  expect(screen.queryByText(/^Disconnected/)).toBeNull();
  honest();
  await click('Disconnect');
  await screen.findByText('Not connected.');
}, 60_000);

test('an old box is asked to update where it lacks something', async () => {
  await openSettings('extensions', box => box.behaveOld());
  await waitFor(() => expect(screen.getAllByRole('note')).toHaveLength(3));
  await tab('Knowledge');
  await screen.findByRole('note');
  await tab('General');
  await userEvent.click(button("What's new"));
  await screen.findByText('This server has no release notes yet.');
});

// The inner brackets are the argument list, so the last case answers with an array and not with
// three values.
test.each([[null], ['x'], [{ projects: [null], items: [7] }], [[null, 7, { flags: 3, inputs: 3 }]]])(
  'no page breaks on the answer %j',
  async answer => {
    const asked = [
      'tmux:restore-preview',
      'plugins:registry',
      'forge:rules-list',
      'forge:status',
      'launchers:list',
      'opencode:references',
      'knowledge:settings-get',
      'knowledge:changes',
    ] as const;
    const { box } = await openSettings('general', box =>
      asked.map(channel => box.answer(channel, () => answer as never)),
    );
    // Waits for a call that the page makes and then for its loading marks to go; a check before
    // that would pass with nothing drawn from the answer.
    for (const [page, last] of [
      ['Extensions', 'launchers:list'],
      ['Knowledge', 'knowledge:settings-get'],
    ] as const) {
      await tab(page);
      await box.waitForCall(last);
      await waitFor(() =>
        expect(screen.queryByText(/^Reading /) ?? screen.queryByRole('img', { name: /^Loading/ })).toBeNull(),
      );
      // “Reload” is the button of an error fallback, so its absence means that drawing the answer
      // didn't throw.
      expect(screen.queryByText('Reload')).toBeNull();
    }
  },
);
