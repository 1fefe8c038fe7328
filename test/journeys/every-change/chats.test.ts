/*
 * Hands `changeEach` the changes that are made from within a chat, from its jobs, pin and model to
 * what is to resume once a limit resets. An entry first puts what it needs into the box's state
 * and then opens the chat or the card that shows it. Presses that use something up, such as an
 * approval or a webhook, get a fresh one at each opening, with an id from `next`. `shown` and
 * `held` reduce page and state to the same count, boolean or name. `job` is shared between the
 * opening that starts it and the reading that follows it.
 */
import { windowPinId } from '../../../src/renderer/rules/place.ts';
import type { DelegateJob } from '../../../src/shared/box-services.ts';
import type { ProviderModel } from '../../../src/shared/chat.ts';
import { tightPlans } from '../../box/seats.ts';
import {
  box,
  button,
  changeEach,
  chat,
  next,
  openChat,
  page,
  press,
  region,
  windowOf,
} from '../../support/change-each.ts';

changeEach(tightPlans, [
  [
    "a background job's approval",
    async () => {
      // The list is replaced and not added to, so exactly one approval waits, whatever an earlier
      // opening left behind.
      box.state.approvals = [
        {
          id: next(),
          sessionId: chat('Price table').id,
          name: 'Clean up',
          prompt: 'Clean up',
          tools: [],
        },
      ];
      // The detour makes the next call a real change of chat even if "Price table" was open
      // already.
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
      // The name is new each time, so the tree item looked up next is this job's and not that of
      // one started earlier.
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
    'a pin',
    () => openChat('Price table'),
    {
      channel: 'config:update',
      // Either label will do, so the press pins an unpinned window and unpins a pinned one.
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
      // A setting that was never made counts as off, just as `false` does.
      held: () => box.state.config.chatAutoAllow === true,
    },
  ],
  [
    "a chat's model",
    () => openChat('Price table'),
    {
      channel: 'model-prefs:set',
      press: async () => {
        // Compares the names as the button shows them, not the ids, so the change is certain to be
        // visible on the button.
        const other = box.state.models.find(model => shownName(model) !== heldModel())!;
        await modelButton().click();
        await page.getByRole('option', { name: other.name }).first().click();
      },
      shown: () => modelButton().innerText(),
      held: () => heldModel(),
    },
  ],
  [
    "a chat's schedules",
    async () => {
      const sessionID = chat('Price table').id;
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
      // The card lists this chat's schedules alone, so those of other chats are left out. Openings
      // add to them, so there may be several.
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
    'what goes on when a limit resets',
    async () => {
      await openChat('Deploy billing service');
      // The limit is used up only after the chat has been opened, and the dialog is asked for
      // last.
      box.limits.use(100);
      await openStopped();
    },
    {
      channel: 'usage-stopped:apply',
      press: async () => {
        await page.getByRole('checkbox', { name: /^Resume / }).click();
        // The button says either how many would resume, as in "Resume 1 at reset", or "Update".
        await press(/^(Resume \d at reset|Update)$/);
      },
      shown: async () => {
        // The dialog may be gone after the press, and the word "armed" is read from it, so it is
        // opened again if need be.
        if (!(await page.getByRole('dialog').isVisible())) await openStopped();
        return page.getByText('armed', { exact: true }).count();
      },
      held: () => box.state.usageStopped.filter(({ armed }) => armed).length,
    },
  ],
]);

/**
 * The page leaves out the maker: "Claude Opus" is shown as "Opus". A name without that prefix
 * stays whole.
 */
const shownName = ({ name }: ProviderModel) => name.replace('Claude ', '');
/**
 * The button has no fixed label, so it is found by any model's short name at its start. The
 * pattern is built at each call from the models that the box has then.
 */
const modelButton = () => button(new RegExp(`^(${box.state.models.map(shownName).join('|')})`)).first();
/**
 * A model chosen for the chat itself comes before the default. If there is neither, or the id
 * belongs to no model, this throws.
 */
function heldModel() {
  const held = box.state.modelPrefs.sessions[chat('Price table').id] ?? box.state.defaultModel;
  return shownName(box.state.models.find(({ id }) => id === held?.modelID)!);
}

/**
 * Set when its screen opens, so `held` may be called only after that.
 */
let job: DelegateJob;

/**
 * A pin is made of the project and the window's index, not of its name, so the name is resolved at
 * each call.
 */
function pinOf(name: string): string {
  const { project, window } = windowOf(name);
  return windowPinId({ project, window: window.index });
}

async function openCard(name: string, title: string) {
  await openChat('Price table');
  // One that is open already would follow the box only in a while.
  if (await region(title).isVisible()) await region(title).getByRole('button', { name: 'Close' }).click();
  await press(name);
  // Waits for an entry of the list, so the caller must have put at least one into the state
  // beforehand.
  await region(title).getByRole('listitem').first().waitFor();
}

async function openStopped() {
  await press('Keep going at reset');
  // The checkbox comes only with something to resume, so its arrival shows that the dialog is
  // filled and can be read.
  await page.getByRole('checkbox', { name: /^Resume / }).waitFor();
}
