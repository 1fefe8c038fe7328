/*
 * Hands `changeEach` changes to whole sessions that the page shows no lasting value for, so
 * success is read from the absence of a failure message. `openAnew` sets `asked` to what the box
 * holds, a press through `done` adds one, and `shown` takes one off again if a failure has
 * appeared. If the box holds 2 copies, a press makes it 3, and a failure brings it back to 2.
 * These counters are shared by the whole module, so entries must run one after another, and each
 * must go through `openAnew` before its press.
 */
import { PROPOSE_PLAN } from '../../box/agents/unscripted.ts';
import { nextIndex } from '../../box/core.ts';
import { workday } from '../../box/fixtures.ts';
import {
  box,
  button,
  type Control,
  changeEach,
  chat,
  next,
  openChat,
  page,
  press,
  windowOf,
} from '../../support/change-each.ts';
import { promptField } from '../../support/paired.ts';

const FAILURE = /\bno (connection|answer)\b/i;

/** What the screen tells of by its failure alone: it claims as many as were asked for, but for one that it calls failed. */
let asked = 0;
/** Before it is pressed, a failure that shows is an earlier one's. */
let isPressed = false;
/** A toast may have gone by the next look. */
let hasFailed = false;
const done = (channel: string, ask: () => Promise<unknown>, held: () => number): Control => ({
  channel,
  press: async () => {
    asked += 1;
    // Forgets an earlier failure before asking, since one that is seen from here on counts against
    // this press.
    [isPressed, hasFailed] = [true, false];
    await ask();
  },
  shown: async () => {
    // Once seen, a failure is kept: the page isn't asked again until the next press or opening
    // clears it.
    hasFailed ||= isPressed && (await page.getByText(FAILURE).filter({ visible: true }).count()) > 0;
    return asked - Number(hasFailed);
  },
  held,
});

async function openAnew(name: string, held: () => number) {
  await openChat(name);
  // Read after the caller has prepared the state, so that what was there already belongs to the
  // starting count.
  asked = held();
  [isPressed, hasFailed] = [false, false];
}

async function command(name: string) {
  await promptField(page).fill(name);
  await page.keyboard.press('Enter');
}

let name = '';
/** Another window each time. */
async function openWindow(held: () => number) {
  name = `${next()} window`;
  const { window: neighbour } = windowOf('Price table');
  const project = box.state.projects.find(({ windows }) => windows.includes(neighbour))!;
  // The session comes first because the window needs its id. The window copies its neighbour but
  // takes a free index and the new name, and only then is the page told.
  const { id } = box.core.createSession(neighbour.paneCurrentPath, { title: name });
  project.windows.push({ ...neighbour, index: nextIndex(project.windows), name, opencodeSessionId: id });
  box.core.projectsChanged();
  await openAnew(name, held);
}

const countOf = (wanted: RegExp) =>
  box.state.projects.flatMap(({ windows }) => windows).filter(({ name }) => wanted.test(name)).length;
const copies = () => countOf(/^fork-/);
/**
 * Counts renamed windows from earlier openings too. `openAnew` starts from that count, so only the
 * next one matters.
 */
const renamed = () => countOf(/ window-new$/);
/**
 * 0 while the window is there and 1 once it is gone. This works because no two windows share a
 * name from `next`.
 */
const deleted = () => 1 - countOf(new RegExp(`^${name}$`));
const jobs = () =>
  [...box.state.jobs.values()].filter(job => job.parentSessionID === chat('Price table').id).length;
/**
 * A total of exactly 3000 is the sign that the chat was shortened. The entry below sets 50_000
 * first, so that it starts at 0.
 */
const shortened = () => (chat('Newsletter for March').context?.totalInput === 3000 ? 1 : 0);

changeEach(workday, [
  [
    "a plan's delegated work",
    async () => {
      // The box has taken it up in another job since, so that the sidebar no longer knows it.
      const older = box.agents.startJob(chat('Price table'), { job: 'An older one', plan: [], result: '' });
      older.supersededBy = next();
      await openAnew('Price table', jobs);
      // A plan that is still on offer is used again; only without one is the agent made to propose
      // another.
      if (await button('Delegate').isVisible()) return;
      // The answer must be laid down before the command is sent, as it is the command that calls
      // for it.
      box.script(PROPOSE_PLAN);
      await command('Plan the move');
      await button('Delegate').waitFor();
    },
    done('delegate:start', () => press('Delegate'), jobs),
  ],
  [
    'a copy of a conversation',
    () => openAnew('Landing page copy', copies),
    done('opencode:fork-session', () => command('/fork'), copies),
  ],
  [
    'a shortened conversation',
    async () => {
      const long = chat('Newsletter for March');
      long.context = { ...long.context!, totalInput: 50_000 };
      await openAnew('Newsletter for March', shortened);
    },
    done('opencode:compact-session', () => command('/compact'), shortened),
  ],
  [
    "a window's name",
    () => openWindow(renamed),
    done(
      'tmux:rename-window',
      async () => {
        await page.getByRole('treeitem', { name }).getByText(name).dblclick();
        await page.keyboard.type(`${name}-new`);
        await page.keyboard.press('Enter');
      },
      renamed,
    ),
  ],
  [
    'a session that is deleted',
    () => openWindow(deleted),
    done(
      'sessions:close',
      async () => {
        await press('Session actions');
        await page.getByRole('menuitem', { name: 'Delete session' }).click();
        await page.getByRole('dialog').getByRole('button', { name: 'Delete session' }).click();
      },
      deleted,
    ),
  ],
]);
