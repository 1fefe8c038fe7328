/**
 * Every control that changes something on the box, on a line that loses its answer, never brings one, or brings it
 * late: in the end the screen says what the box holds, and the control still works. A new control adds its line to
 * `SCREENS`.
 */
import type { Locator, Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { limitOf } from '../../src/renderer/box/limits.ts';
import { windowPinId } from '../../src/renderer/rules/place.ts';
import { settingsForSection, VOICE_SETTINGS } from '../../src/renderer/settings/schema.ts';
import type { SettingEntry } from '../../src/renderer/settings/setting-entries.ts';
import { SETTING_SECTIONS } from '../../src/renderer/settings/setting-sections.ts';
import type { DelegateJob } from '../../src/shared/box-services.ts';
import { recordOf } from '../../src/shared/records.ts';
import { keyOf } from '../box/answers/model-cards.ts';
import type { TestBox } from '../box/box.ts';
import type { Interceptor } from '../box/controls.ts';
import { busyCto, tellCto } from '../box/cto-desk.ts';
import { withRoutines } from '../box/routines-fixture.ts';
import { tightPlans } from '../box/seats.ts';
import { promptField, startPaired } from '../support/paired.ts';

/**
 * The test reads `shown` and `held` over and over and compares them as JSON, so both must give the
 * same shape: a count against a number, a list against a list in the same order. A `held` that
 * returned "1" for a `shown` of 1 would fail for good.
 */
interface Control {
  /** The call that brings the change to the box. */
  channel: string;
  /** Changes something, each time something else. Controls of one line are pressed without waiting for each other. */
  press: () => Promise<unknown>;
  /** What the screen says of it, and what it should say for what the box holds. */
  shown: () => Promise<unknown>;
  /**
   * Must look into the box's state afresh on each call. A value taken once would still tell the
   * old state after the press, and the test waits for this one to change.
   */
  held: () => unknown;
}

/** Calls that share their channel with a change, but only look. */
const onlyLooks = ([request]: unknown[]) => {
  // The request is the first argument of the call. What only looks passes the bad line unharmed
  // and doesn't count as the change having been sent.
  const { action, dryRun } = recordOf(request);
  return dryRun === true || action === 'status';
};

/** Each begins in the window without a dialog. */
const SCREENS: [name: string, open: () => Promise<unknown>, ...controls: Control[]][] = [
  [
    "a background job's approval",
    async () => {
      // Replaces the whole list, so that exactly one approval waits when a line begins, whatever
      // the line before left. The press then takes the count from 1 to 0.
      box.state.approvals = [
        {
          id: next(),
          sessionId: chat('Price table').id,
          name: 'Clean up',
          prompt: 'Clean up',
          tools: [],
        },
      ];
      // Going by another chat first makes the next click open this one anew, even where the line
      // before left it on the screen.
      await openChat('Rotate database keys');
      await openChat('Price table');
      await button('Start job').waitFor();
    },
    {
      channel: 'delegate:approve',
      press: () => press('Start job'),
      shown: () => button('Start job').count(),
      held: () => box.state.approvals.length,
    },
  ],
  [
    'a background job that runs',
    async () => {
      const plan: [string, { hold: string }[]][] = [['Look', [{ hold: 'audit' }]]];
      // Each line needs a job of its own, since a stopped one offers no more Stop. The step on
      // hold keeps it running until then, and the new number in its title tells it from earlier
      // jobs. `held` below reads it through the variable that all lines share.
      job = box.agents.startJob(chat('Rotate database keys'), { job: `Audit ${next()}`, plan, result: '' });
      await page.getByRole('treeitem', { name: job.name }).click();
      await button('Stop').waitFor();
    },
    {
      channel: 'delegate:stop',
      press: () => press('Stop'),
      shown: () => button('Stop').count(),
      held: () => (job.status === 'running' ? 1 : 0),
    },
  ],
  [
    'the seat in use',
    async () => {
      await openSettings('Accounts');
      await press(/^Claude accounts & seats/);
    },
    {
      channel: 'accounts:set-active',
      press: () => press('Use this seat'),
      // Regions may lie within each other, and each that surrounds the words "in use" matches. The
      // last in document order is the innermost, whose label has to be that of the seat.
      shown: () =>
        page
          .getByRole('region')
          .filter({ has: page.getByText('in use') })
          .last()
          .getAttribute('aria-label'),
      held: () => {
        const { accounts, activeSeatId } = box.state.providers.find(({ provider }) => provider === 'claude')!;
        return accounts.flatMap(({ seats }) => seats).find(({ id }) => id === activeSeatId)!.label;
      },
    },
  ],
  [
    "an endpoint's models",
    () => openSettings('Accounts'),
    {
      channel: 'opencode:set-providers',
      // The same checkbox each time, so the count goes down by one and up by one in turn. Either
      // way it differs from before, which is all that the test asks of a press.
      press: () => region('Lab server').getByRole('checkbox').first().click(),
      shown: () => region('Lab server').getByRole('checkbox', { checked: true }).count(),
      held: () => box.state.access.endpoints[0]!.enabledModels.length,
    },
  ],
  [
    'a provider less',
    async () => {
      // Connected again before the settings open, as the line before may have disconnected it and
      // there would be nothing to press.
      mistral().connected = true;
      await openSettings('Accounts');
    },
    {
      channel: 'opencode:provider-auth',
      press: async () => {
        await region('Mistral').getByRole('button', { name: 'Disconnect' }).click();
        // The confirmation has a button of the same name. `last()` finds it whether the first
        // button still stands before it or has given way to it.
        await region('Mistral').getByRole('button', { name: 'Disconnect' }).last().click();
      },
      shown: () => region('Mistral').getByRole('button', { name: 'Connect', exact: true }).count(),
      held: () => (mistral().connected ? 0 : 1),
    },
  ],
  [
    'GitHub',
    async () => {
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
    'the default model',
    () => openSettings('Models'),
    {
      channel: 'models:set-default',
      // Takes the first model that isn't the default yet. With A as the default that is B, and
      // with B it is A again, so each press changes something.
      press: () =>
        page
          .getByRole('radio', { name: /^Make .* the default$/, checked: false })
          .first()
          .click(),
      shown: () =>
        page.getByRole('radio', { name: /^Make .* the default$/, checked: true }).getAttribute('aria-label'),
      // Builds the label that the chosen radio must have, so that the two sides can be compared as
      // plain text.
      held: () => {
        const name = box.state.models.find(({ id }) => id === box.state.defaultModel?.modelID)?.name;
        return `Make ${name} the default`;
      },
    },
  ],
  // The list takes one change at a time.
  ...(['Main', 'Sub'] as const).map((role): (typeof SCREENS)[number] => {
    // The last checkbox on the page has to belong to the last model in the box's list, as `held`
    // asks for `models.at(-1)`. Models drawn in another order would make the two sides speak of
    // different ones.
    const availability = () => page.getByRole('checkbox', { name: `${role} availability` }).last();
    return [
      `a model as ${role}`,
      () => openSettings('Models'),
      {
        channel: role === 'Main' ? 'models:set-main' : 'models:set-sub',
        press: () => availability().click(),
        shown: () => availability().isChecked(),
        // The box keeps the models that are switched off, in `notMain` and `notSub`. A model that
        // is in the set is thus an unchecked box, hence the negation.
        held: () => !box.state.modelCards[`not${role}`].has(keyOf(box.state.models.at(-1)!)),
      },
    ];
  }),
  [
    'a pin',
    () => openChat('Price table'),
    {
      channel: 'config:update',
      // The button changes its name with each press, so the pattern takes both. `shown` looks for
      // just one of the names and so tells the two states apart.
      press: () => press(/^(Pin|Unpin) Price table$/),
      shown: () => button('Unpin Price table').first().isVisible(),
      held: () => (box.state.config.pinnedWindows ?? []).includes(pinOf('Price table')),
    },
  ],
  [
    'whether agents ask for leave',
    () => openChat('Price table'),
    {
      channel: 'config:update',
      press: () => press(/^(Permissions on|Bypassing permissions)/),
      shown: () => button('Bypassing permissions').isVisible(),
      held: () => box.state.config.chatAutoAllow === true,
    },
  ],
  [
    "a chat's schedules",
    async () => {
      const sessionID = chat('Price table').id;
      // Each line cancels one at most, so each adds one: the list can't be empty when the press
      // looks for a Cancel button. The chat's other schedules stay and are counted on both sides.
      box.state.schedules.push({
        id: next(),
        kind: 'notify',
        cron: '0 9 * * *',
        recurring: true,
        prompt: 'Look',
        sessionID,
      });
      await openCard('schedules', 'Scheduled');
    },
    {
      channel: 'schedule:delete',
      press: () => region('Scheduled').getByRole('button', { name: 'Cancel' }).first().click(),
      shown: () => region('Scheduled').getByRole('listitem').count(),
      held: () => box.state.schedules.filter(({ sessionID }) => sessionID === chat('Price table').id).length,
    },
  ],
  [
    "a chat's webhooks",
    async () => {
      const id = next();
      box.state.webhooks.push({ id, label: id, url: `https://box/${id}`, sessionID: chat('Price table').id });
      await openCard('webhooks', 'Webhooks');
    },
    {
      channel: 'webhook:delete',
      press: () => region('Webhooks').getByRole('button', { name: 'Revoke' }).first().click(),
      shown: () => region('Webhooks').getByRole('listitem').count(),
      held: () => box.state.webhooks.filter(({ sessionID }) => sessionID === chat('Price table').id).length,
    },
  ],
  [
    "the overseeing agent's settings",
    async () => {
      await openDashboard();
      await press('Open CTO settings & health');
      await page.getByLabel('Adaptive CTO enabled').waitFor();
    },
    ...(
      [
        ['Adaptive CTO enabled', 'ctoEnabled'],
        ['Push digest to phone', 'ctoDigestPush'],
      ] as const
    ).map(
      ([label, key]): Control => ({
        channel: 'config:update',
        // This and the other settings here go out one right after the other, two of them on the
        // same channel. An answer to the first must not bring back the old value of the second.
        press: () => page.getByLabel(label).click(),
        shown: () => page.getByLabel(label).isChecked(),
        held: () => box.state.config[key] === true,
      }),
    ),
    {
      channel: 'POST /api/cto/pause',
      press: () => press('Pause now'),
      shown: () => button('Pause now').count(),
      held: () => (box.state.cto.dot === 'paused' ? 0 : 1),
    },
  ],
  [
    "tonight's plan",
    async () => {
      await openDashboard();
      const plan = button(/tasks queued for tonight/);
      // Pressed only when folded, since a click on a plan that is already open would fold it and
      // hide the buttons.
      if ((await plan.getAttribute('aria-expanded')) === 'false') await plan.click();
    },
    {
      channel: 'POST /api/cto/tonight',
      press: () => press(/^Move .* later$/),
      // The labels are compared in their order, because the order is what a press changes: [Move A
      // later, Move B later] has the same count as its reverse.
      shown: () => labelsOf(page.getByRole('button', { name: /^Move .* later$/ })),
      held: () => box.state.ctoDesk.tonight.map(({ name }) => `Move ${name} later`),
    },
  ],
  [
    'a routine that works or rests, and what it remembers',
    async () => {
      // Gives the routine a note of the form that `shown` looks for, such as "Note k12", and a new
      // one for each line, so an older text on the screen can't pass for it.
      box.state.routines.memory.set(routine().id, `Note ${next()}`);
      await openRoutine('Daily analytics digest');
    },
    {
      channel: 'routines:update',
      press: () => press(/^(Pause|Resume)$/),
      shown: () => button('Pause').count(),
      held: () => (routine().enabled ? 1 : 0),
    },
    {
      channel: 'routines:memory-set',
      press: async () => {
        await press('Edit memory');
        await page.getByLabel('Memory', { exact: true }).fill(`Note ${next()}`);
        await press('Save');
      },
      // This reading also acts: it closes an editor that is still open, because the note as the
      // box has it is read from the page and not from the field. The short timeout is for a Cancel
      // that goes away meanwhile; the click then throws, and the poll around it tries again.
      shown: async () => {
        // What wasn't saved stays in its field.
        if (await page.getByLabel('Memory', { exact: true }).isVisible())
          await button('Cancel').click({ timeout: 1000 });
        return page.getByText(/^Note k\d+$/).allTextContents();
      },
      held: () => [box.state.routines.memory.get(routine().id)],
    },
  ],
  [
    'a run of a routine',
    async () => {
      const { routines } = box.state;
      // Clears the runs of this routine that still wait, so the press takes the count from 0 to 1.
      // Runs that have another status, or belong to other routines, stay.
      routines.runs = routines.runs.filter(
        ({ routineId, status }) => routineId !== routine().id || status !== 'queued',
      );
      await openRoutine('Daily analytics digest');
    },
    {
      channel: 'routines:run-now',
      press: () => press('Run now'),
      shown: () => page.getByRole('option').filter({ hasText: 'Waiting in line' }).count(),
      held: () =>
        box.state.routines.runs.filter(
          ({ routineId, status }) => routineId === routine().id && status === 'queued',
        ).length,
    },
  ],
  [
    'what goes on when a limit resets',
    async () => {
      await openChat('Deploy billing service');
      // The limit has to be used up before the dialog opens, since it lists what has stopped
      // because of it.
      box.limits.use(100);
      await openStopped();
    },
    {
      channel: 'usage-stopped:apply',
      // The checkbox only prepares the choice; the button sends it. Its name depends on what is
      // chosen, "Resume 1 at reset" or "Update", so the pattern takes both.
      press: async () => {
        await page.getByRole('checkbox', { name: /^Resume / }).click();
        await press(/^(Resume \d at reset|Update)$/);
      },
      // The dialog may have closed after the press, and what is armed can be read only inside it.
      // So it is opened again when it's gone, which also makes this reading change the screen.
      shown: async () => {
        if (!(await page.getByRole('dialog').isVisible())) await openStopped();
        return page.getByText('armed', { exact: true }).count();
      },
      held: () => box.state.usageStopped.filter(({ armed }) => armed).length,
    },
  ],
  ...settingsByPage(),
  [
    'all settings at once',
    async () => {
      // Another device has made a change that the reset takes back.
      box.state.config = { ...box.state.config, theme: 'dark' };
      // The state was set behind the window's back; this tells it. Without the dark theme in place
      // first, the reset would leave `held` at "System" and the test would wait in vain for a
      // change.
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
      held: () => (box.state.config.theme === 'dark' ? 'Dark' : 'System'),
    },
  ],
  [
    'the skill registries',
    () => openSettings('Extensions'),
    {
      channel: 'config:update',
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
        // The alias must be filled in first, as `write()` ends with Enter in the second field, and
        // that sends both.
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
        // Picks the rule that the box doesn't hold, read at the time of the press, so that there
        // is always something to apply. Only "Direct" asks for a confirmation afterwards.
        const choice = box.state.settings.knowledge.repoRules === 'direct' ? 'Box only' : 'Direct';
        const group = page.getByRole('radiogroup', { name: 'Repo rules' }).first();
        await group.getByRole('radio', { name: choice }).check();
        await group.getByRole('button', { name: 'Apply' }).click();
        if (choice === 'Direct') await press('Confirm');
      },
      // Another choice can be applied: this one is what the screen takes for the box's.
      shown: () =>
        page
          .getByRole('radio', { name: /^Use default/ })
          .first()
          .getAttribute('aria-label'),
      // The text follows the box's rule: "direct" gives "Use default (Direct)", anything else "Use
      // default (Box only)".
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
      // Counts among the first three changes only, and so agrees with the screen as long as the
      // page lists no others. Each of the three lines undoes one, so three that can still be
      // undone are needed at the start.
      held: () => box.state.settings.knowledge.changes.slice(0, 3).filter(({ undoneAt }) => undoneAt).length,
    },
  ],
  ['a new secret', () => openSettings('Secrets'), secret('secrets:set', addSecret)],
  [
    'a secret with another name',
    () => openSettings('Secrets'),
    secret('secrets:update', async () => {
      // Takes names that begin with a capital, or with the "k" of those that `next()` has made.
      // After the first rename the row may be called "Edit k31", and the pattern must still find
      // it.
      await press(/^Edit [A-Zk]/);
      await write('Secret name', next());
    }),
  ],
  [
    'a secret less',
    () => openSettings('Secrets'),
    secret('secrets:delete', async () => {
      await press(/^Delete [A-Zk]/);
      await press('Delete');
    }),
  ],
  [
    'a tool of the box',
    async () => {
      const [tool] = box.upkeep.tools;
      // Makes an update available again after the line before has installed one. The number of
      // `next()` without its "k" gives a new version each time: "k12" becomes "2.0.12".
      Object.assign(tool!, { latest: `2.0.${next().slice(1)}`, available: true });
      await openSettings('General');
      // Has the page ask for the versions, so that it learns of the one just set.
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
];

/**
 * `arrives` says whether the box makes the change. A lost answer and a late one both call
 * `answer()`, so it does, and only the reply is dropped or held back. The line that never answers
 * doesn't call it: the box stays as it was, and the screen has to go back to that.
 */
const LINES: [name: string, interceptor: Interceptor, arrives: boolean][] = [
  ['is lost', async (_, answer) => (await answer()) && null, true],
  ['never comes', () => new Promise(() => {}), false],
  [
    'comes late',
    async (_, answer) => {
      // The change is made first and only the news of it waits, so for half a second the box is
      // ahead of what the screen has been told.
      const reply = await answer();
      await new Promise(resolve => setTimeout(resolve, 500));
      return reply;
    },
    true,
  ],
];

/**
 * The delays by which `holdLimits()` knows the timers of calls. A control whose call has yet
 * another limit needs it added here, or `passLimits()` leaves that call waiting.
 */
const LIMITS_MS = [limitOf('config:update')!, limitOf('server:cli-update')!];

/**
 * Set in `beforeAll()`, long after `SCREENS` has been built. So the entries there may touch `page`
 * and `box` only inside their functions.
 */
let client: Awaited<ReturnType<typeof startPaired>>;
let page: Page;
let box: TestBox;

let job: DelegateJob;

const mistral = () => box.state.access.subscriptions.find(({ id }) => id === 'mistral')!;
const routine = () => box.state.routines.routines.find(({ name }) => name === 'Daily analytics digest')!;
const region = (name: string) => page.getByRole('region', { name, exact: true });

function windowOf(name: string) {
  // Keeps the project beside each window, because a pin is made of both: the project's session
  // name and the window's index.
  const windows = box.state.projects.flatMap(({ tmuxSession: project, windows }) =>
    windows.map(window => ({ project, window })),
  );
  return windows.find(({ window }) => window.name === name)!;
}

const chat = (name: string) => box.core.session(windowOf(name).window.opencodeSessionId!);

/**
 * Worked out in the same way as in the app itself, through its own `windowPinId()`, so the id can
 * be looked up in the pins that the box holds.
 */
function pinOf(name: string): string {
  const { project, window } = windowOf(name);
  return windowPinId({ project, window: window.index });
}

async function openChat(name: string) {
  await page.getByRole('treeitem', { name }).first().click();
  await promptField(page).waitFor();
}

async function openRoutine(name: string) {
  await openChat('Price table');
  await press('Open Routines');
  await press(new RegExp(`^${name}`));
  await page.getByRole('option', { name: /^About this routine/ }).click();
}

async function openCard(name: string, title: string) {
  await openChat('Price table');
  // One that is open already would follow the box only in a while.
  if (await region(title).isVisible()) await region(title).getByRole('button', { name: 'Close' }).click();
  await press(name);
  // The caller must have put at least one entry into the box's list before, otherwise this waits
  // until it times out.
  await region(title).getByRole('listitem').first().waitFor();
}

async function openDashboard() {
  // The desk is filled and told of before the window goes there, so that the overview has
  // something to show.
  busyCto(box.core, chat('Price table'));
  tellCto(box.core);
  await openChat('Price table');
  await press('Open the CTO overview');
  // It opens where it was left.
  const toOverview = button(/^(Back to the CTO overview|Dashboard)$/);
  // Only the overview has this button, so seeing it means that no further click is needed.
  // Whichever of the two comes first ends the wait below.
  const inOverview = button('Back to the conversation');
  await toOverview.or(inOverview).first().waitFor();
  if (!(await inOverview.isVisible())) await toOverview.first().click();
}

async function openStopped() {
  await press('Keep going at reset');
  await page.getByRole('checkbox', { name: /^Resume / }).waitFor();
}

let count = 0;
/** Something that nobody has written before. */
function next(): string {
  // Counts on through all tests of the file, so values don't repeat between lines or screens. The
  // "k" matters: the patterns for notes and secrets look for it, and the tool's version cuts off
  // that one letter.
  count += 1;
  return `k${count}`;
}

/** Read at once: one that has gone meanwhile would be waited for. */
const labelsOf = (controls: Locator) =>
  controls.evaluateAll(all => all.map(each => each.getAttribute('aria-label')));

/**
 * A dialog that is closing still stands in the page for a while. Its buttons are left out by the
 * last condition, so a press can't land on one, and a count doesn't include it.
 */
const button = (name: string | RegExp) =>
  page
    .getByRole('button', { name, exact: true })
    .filter({ visible: true })
    .and(page.locator(':not([data-closing] *)'));
async function press(name: string | RegExp) {
  // What comes under a pointer that has just pressed takes no click yet.
  await page.mouse.move(0, 0);
  await button(name).first().click();
}
const theme = (name?: string) =>
  page.getByRole('group', { name: 'Theme' }).getByRole('button', { pressed: true, name });

async function write(label: string, words: string) {
  await page.getByLabel(label, { exact: true }).fill(words);
  await page.keyboard.press('Enter');
}

async function openSettings(name: string) {
  // Moves the pointer off whatever it rests on, for the reason given in `press()`: the tab may
  // come up right beneath it.
  await page.mouse.move(0, 0);
  await page.keyboard.press('Control+,');
  await page.getByRole('tab', { name }).click();
}

/** Every page of the settings with the fields that it draws from the table. */
function settingsByPage(): typeof SCREENS {
  // Runs while `SCREENS` is being built, before the constants further down have a value. It,
  // `setting()` and `secret()` must stay function declarations, which can be called ahead of their
  // place.
  return SETTING_SECTIONS.flatMap(({ id, label }) => {
    // Fields that are drawn in a way of their own, or that have no key in the config, can't be
    // tested by the table. A page left with no fields gets no test.
    const fields = settingsForSection(VOICE_SETTINGS, id, 'desktop').filter(
      ({ control, configKey }) => control !== 'custom' && configKey,
    );
    if (fields.length === 0) return [];
    return [[`the settings of ${label}`, () => openSettings(label), ...fields.map(setting)]];
  });
}

function setting({ label, control, configKey, options, default: untouched }: SettingEntry): Control {
  // A setting that nobody has touched is missing from the config, and the screen then shows its
  // default.
  const value = () => box.state.config[configKey!] ?? untouched;
  const channel = 'config:update';
  if (options) {
    // The options keep their values as text, so the box's value is turned into text first: a
    // number 5 finds the option "5". Both sides then compare labels.
    const held = () => options.find(option => option.value === String(value()))!.label;
    const group = () => page.getByRole('group', { name: label });
    return {
      channel,
      press: async () => {
        // The first option that isn't the current one. Of A, B and C this takes B, then A again,
        // so each press is a real change.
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
    press: () => write(label, control === 'path' ? `/tmp/${next()}` : next()),
    shown: () => field().inputValue(),
    held: value,
  };
}

async function addSecret() {
  await press('+ Add secret');
  await page.getByLabel('Name', { exact: true }).fill(next());
  await write('Value', 'a value');
}

function secret(channel: string, press: () => Promise<unknown>): Control {
  return {
    channel,
    press,
    // The names in the rows are compared with the box's keys, both sorted, so the order of the
    // rows doesn't matter. This makes one check do for a secret that is new, renamed or gone.
    shown: async () => {
      // An editor that stays open for another try stands in its row's place. Escape could reach the settings instead.
      const cancel = page.getByRole('tabpanel').getByRole('button', { name: 'Cancel', exact: true });
      // Most of the time no editor is open, and the short timeout keeps that from holding up each
      // look. Errors are swallowed, since the button may go away between the question and the
      // click.
      if (await cancel.isEnabled({ timeout: 100 }).catch(() => false))
        await cancel.click({ timeout: 1000 }).catch(() => {});
      const rows = page.getByRole('tabpanel').getByRole('button', { name: /^Edit / });
      return (await labelsOf(rows)).map(label => label?.slice('Edit '.length)).sort();
    },
    held: () => box.state.secrets.map(({ meta }) => meta.key).sort(),
  };
}

/**
 * Runs in the page, where `passLimits()` then lets the time of all calls run out. Playwright's clock could do it, but
 * it holds up the animations, and with them every dialog that closes.
 */
function holdLimits(limits: number[]) {
  // The real functions are kept, because the replacements below still have to call them.
  // Playwright sends this function to the page as text, so it can use only its argument and what
  // the page has, nothing from this module.
  const { setTimeout, clearTimeout } = window;
  const running = new Map<unknown, () => void>();
  window.setTimeout = ((act: () => void, ms?: number) => {
    const end = () => {
      // Taken off the list before it acts, so a timer that has run out by itself isn't run once
      // more by `passLimits()`.
      running.delete(timer);
      act();
    };
    const timer = setTimeout(end, ms);
    // Each timer runs as usual; only those with the delay of a call's limit are remembered.
    // Animations and other waits are left alone.
    if (limits.includes(ms!)) running.set(timer, end);
    return timer;
  }) as typeof setTimeout;
  window.clearTimeout = timer => {
    // A call that got its answer clears its timer. It must leave the list too, or `passLimits()`
    // would time out a call that is already done.
    running.delete(timer);
    clearTimeout(timer);
  };
  Object.assign(window, {
    passLimits() {
      for (const [timer, end] of running) {
        // The real timer is stopped before its work is done early, otherwise the same limit would
        // run out a second time later.
        clearTimeout(timer as number);
        end();
      }
    },
  });
}

beforeAll(async () => {
  client = await startPaired(agents => {
    tightPlans(agents);
    withRoutines(agents);
  });
  ({ page, box } = client);
  // An init script takes effect only when a page loads, hence the reload after it. The tree has to
  // be back before the first test looks for a chat.
  await page.addInitScript(holdLimits, LIMITS_MS);
  await page.reload();
  await page.getByRole('treeitem').first().waitFor();
});

// The client is missing when the start itself failed; the question mark keeps that first error
// from being joined by another.
afterAll(() => client?.stop());

test.each(SCREENS)('%s', async (_, open, ...controls) => {
  // A line that failed may have left its dialog.
  await leave();
  // The lines follow each other on the same box and window. Each begins with the controls that the
  // one before has put through a bad answer, which is how the test shows that they still work.
  for (const [line, interceptor, arrives] of LINES) {
    await open();
    await expect.poll(async () => compare(controls), { message: `before an answer ${line}` }).toEqual([]);
    // Kept as text, since `held` may hand out an object of the box that changes later, and then
    // both sides of the comparison would be the same.
    const before = controls.map(({ held }) => JSON.stringify(held()));
    // Controls may share a channel; each is intercepted once.
    const channels = [...new Set(controls.map(({ channel }) => channel))];
    const asked = () =>
      box.calls.filter(({ channel, args }) => channels.includes(channel) && !onlyLooks(args)).length;
    const askedBefore = asked();
    const stops = channels.map(channel =>
      box.intercept(channel, (call, answer) => (onlyLooks(call.args) ? answer() : interceptor(call, answer))),
    );
    for (const control of controls) await control.press();
    // Makes sure that the press has reached the box. Without it, a press that sent nothing would
    // pass the line that never answers, where screen and box agree from the start.
    await expect.poll(asked, { message: `an answer ${line}` }).toBeGreaterThan(askedBefore);
    if (arrives) {
      // Every control has to have changed its part of the box, not just one: with three controls
      // this waits for [true, true, true].
      const changed = () => controls.map(({ held }, i) => JSON.stringify(held()) !== before[i]);
      await expect.poll(changed, { message: `an answer ${line}` }).toEqual(controls.map(() => true));
    }
    // The line is good again before the limits run out, so whatever the screen asks the box from
    // then on gets its answer.
    for (const stop of stops) stop();
    if (!arrives) await page.evaluate('passLimits()');
    await expect
      .poll(() => compare(controls), { message: `after an answer that ${line}`, timeout: 10_000 })
      .toEqual([]);
    await leave();
  }
});

/** What stands otherwise on the screen than at the box, now or in a moment. */
async function compare(controls: Control[]) {
  // Each screen reading comes first and the box is read right after it, as a reading can take a
  // while and the box may change meanwhile.
  const look = () =>
    Promise.all(controls.map(async ({ shown, held }) => ({ shown: await shown(), box: held() })));
  const wrong = (pairs: Awaited<ReturnType<typeof look>>) =>
    pairs.filter(({ shown, box }) => JSON.stringify(shown) !== JSON.stringify(box));
  const first = wrong(await look());
  // A difference is reported at once, and the poll around this asks again. Only an agreement is
  // looked at a second time, 300 ms later, so a screen that is right just in passing doesn't
  // count.
  if (first.length > 0) return first;
  await new Promise(resolve => setTimeout(resolve, 300));
  return wrong(await look());
}

/** Nothing may lie over the window for good. */
async function leave() {
  await expect
    .poll(async () => {
      // One Escape may close only the topmost dialog, and a closing one is still counted for a
      // moment. So the key is pressed on each round until none is left.
      await page.keyboard.press('Escape');
      return page.getByRole('dialog').count();
    })
    .toBe(0);
  // A toast stays for as long as the pointer rests on it, and a press that waits for it would rest there.
  await page
    .getByRole('status')
    .getByRole('button', { name: 'Dismiss', exact: true })
    .evaluateAll((all: HTMLElement[]) => all.map(each => each.click()));
}
