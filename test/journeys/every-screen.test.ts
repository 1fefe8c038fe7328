/**
 * Every screen, first from a sound box, where it must be accessible, then from one that gets single values wrong,
 * where it may lose a piece but never the window. A new screen adds its line to `SCREENS`.
 *
 * NONSENSE_ROUNDS=40 shakes it longer; a failure names its round and what the box got wrong.
 */
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { TestBox } from '../box/box.ts';
import { workday } from '../box/fixtures.ts';
import { talkNonsense } from '../box/nonsense.ts';
import { withRoutines } from '../box/routines-fixture.ts';
import { expectAccessible } from '../support/axe.ts';
import { promptField, startPaired } from '../support/paired.ts';
import { openTerminal } from '../support/terminal.ts';

/**
 * Unset, it is 2. With 0 a screen is only visited from the sound box. Each round also adds 15
 * seconds to a test's time limit: 2 rounds make 90 + 30, so 120 seconds.
 */
const ROUNDS = Number(process.env.NONSENSE_ROUNDS ?? 2);
/** What a spoilt answer has taken away never comes, so a visit waits no longer for it than this. */
const SHORT_PATIENCE_MS = 1500;
/**
 * For what has to come even from a spoilt box: the page's loading, and its main part or a failure
 * message afterwards.
 */
const PATIENCE_MS = 40_000;

/**
 * One box and one page serve all screens in turn, so what a screen leaves in the box is there for
 * the next. They are set in `beforeAll`; the steps below read them only when they run.
 */
let client: Awaited<ReturnType<typeof startPaired>>;
let page: Page;
let box: TestBox;

/**
 * A string matches any part of a text, without regard to case. Taking the first visible match
 * keeps hidden copies and repeated texts from stopping the wait.
 */
const shown = (text: string | RegExp) => page.getByText(text).filter({ visible: true }).first().waitFor();
const press = (name: string | RegExp) =>
  page.getByRole('button', { name }).filter({ visible: true }).first().click();
/**
 * Takes the first match because a chat's name may appear in more than one tree item.
 */
const open = (name: string) => page.getByRole('treeitem', { name }).first().click();

/** Each begins in a window that has just loaded, and ends when its screen stands. */
const SCREENS: [name: string, ...steps: (() => Promise<unknown>)[]][] = [
  ['a chat that asks for leave', () => open('Deploy billing service'), () => shown('Allow once')],
  ['a chat with all it can hold', () => open('Investigate 500s'), () => shown('Each request takes')],
  ['a turn as it runs', () => open('Investigate 500s'), runTurn],
  [
    'the model menu',
    () => open('Investigate 500s'),
    () => page.locator('[aria-haspopup=listbox]:visible').first().click(),
    () => shown('Server default'),
  ],
  [
    'the commands',
    () => open('Investigate 500s'),
    () => promptField(page).fill('/'),
    () => page.getByRole('listbox').waitFor(),
  ],
  [
    'the effort menu',
    () => open('Investigate 500s'),
    () => page.locator('[aria-haspopup=listbox]:visible').last().click(),
    () => shown('Let the model decide'),
  ],
  ["the CTO's conversation", () => press('Open the CTO overview'), () => shown('Move billing to its own')],
  [
    "the CTO's dashboard",
    () => press('Open the CTO overview'),
    () => press('Dashboard'),
    () => shown('I held back'),
  ],
  ["the CTO's settings", openCtoSettings, () => shown('Tool integrations')],
  ['the blackboard', openCtoSettings, () => press(/^Blackboard/), () => shown('Wrong?')],
  ['the profile', openCtoSettings, () => press(/^Profile & rhythm/), () => shown('Usually away')],
  ['the ledger', openCtoSettings, () => press(/^Activity ledger/), () => shown('Load more')],
  ["the CTO's tools", openCtoSettings, () => press(/^Tool integrations/), () => shown('TRACKER_TOKEN')],
  ['the general settings', () => openSettings('General'), () => shown('Reset all')],
  ['the extensions', () => openSettings('Extensions'), () => shown('Open plugins folder')],
  ['the knowledge settings', () => openSettings('Knowledge'), () => shown(/^Undo$/)],
  ['all secrets', () => openSettings('Secrets'), () => shown('chat closed')],
  ["a chat's secrets", () => open('Rotate database keys'), () => press(/^secrets$/), () => shown('SMTP_')],
  ['the code for a phone', () => openSettings('Box'), () => page.getByAltText(/^Pairing QR/).waitFor()],
  [
    "the setup's providers",
    () => openSettings('Box'),
    () => press('Run setup again'),
    () => shown('not connected'),
  ],
  [
    'a sign-in',
    () => openSettings('Accounts'),
    () => press('Claude accounts & seats'),
    () => press('Add seat to'),
    () => shown('authorize?'),
  ],
  ['the seat table', () => openSettings('Models'), showDial, () => shown('Manage seats')],
  ['the models and their spend', () => openSettings('Models'), () => shown('tok/s'), () => shown('Activity')],
  ['a handoff', handOff, () => press('Edit first'), () => shown('Edit in:')],
  [
    'a previous session',
    handOff,
    () => press('Clear & start'),
    () => shown('I have read the handoff'),
    () => press('Session actions'),
    () => shown('Previous sessions'),
    () => page.getByRole('menuitem').nth(-2).click(),
    () => shown('Viewing a previous session'),
  ],
  [
    'a pull request and its review',
    () => open('Rotate database keys'),
    () => press(/^Pull request #482/),
    () => press('Review changes'),
    () => shown('Does the mailer follow'),
  ],
  ['the artifacts', () => open('Deploy billing service'), openArtifacts, () => shown('migration-notes.md')],
  ['the inbox', () => press('Search sessions'), () => press(/^Inbox/), () => shown('Open review')],
  [
    'repositories to clone',
    () => press('New workspace'),
    () => press('Clone from'),
    () => shown('storefront'),
  ],
  ['a file beside the chat', findFile, () => page.keyboard.press('Enter'), () => shown('Invoices live in')],
  ['a terminal', () => open('Rotate database keys'), () => openTerminal(page)],
  ['the session palette', () => press('Search sessions'), () => shown('navigate')],
  ['a new session', () => press('New session'), () => shown('worktree')],
  ['a new workspace', () => press('New workspace'), () => shown(/Found \d+ repositor/)],
  // Last, because the routines bring chats of their own.
  ['the routines', openRoutines, () => shown('Activation on Safari fell')],
  ["a routine's page", openRoutines, () => press(/^Weekly bug triage/), () => shown('About this routine')],
  ['a run that asks', openRoutines, () => press(/^Answer$/), () => shown('Routine instructions')],
  ['a new routine', openRoutines, () => press('New routine'), () => shown('Test run now')],
  [
    "a chat's schedules and webhooks",
    openRoutines,
    () => open('Deploy new billing service'),
    () => press(/^schedules$/),
    () => shown('Tell finance'),
    () => press(/^webhooks$/),
    () => shown('Backfill progress'),
  ],
];

/**
 * Brings the routines into the box once, with the first screen that needs them, and starts anew so
 * that the page learns of them. Later visits find the list filled and skip this; adding the
 * fixture again would double it.
 */
async function openRoutines() {
  if (box.state.routines.routines.length === 0) {
    withRoutines(box.agents);
    await startAnew();
  }
  await press('Open Routines');
}

async function openSettings(name: string) {
  // The shortcut works from any screen, so no button has to be found first.
  await page.keyboard.press('Control+,');
  await page.getByRole('tab', { name }).click();
}

async function openCtoSettings() {
  await press('Open the CTO overview');
  await press('Dashboard');
  await press('Open CTO settings & health');
}

async function showDial() {
  // `check` leaves a checked box as it is. A click would turn the setting off on every second
  // visit, as the box keeps it between visits.
  await page.getByRole('checkbox', { name: 'Always show plan usage' }).check();
  // Leaves the settings, since the dial is looked for beside a chat.
  await page.keyboard.press('Escape');
  await open('Deploy billing service');
  await press('plan usage');
}

async function handOff() {
  await open('Price table');
  await promptField(page).fill('/handoff go on');
  await promptField(page).press('Enter');
  // The text belongs to the handoff itself, so the steps that follow can count on its buttons.
  await shown('Look at git status first');
}

async function findFile() {
  await open('Rotate database keys');
  await press('Show file explorer');
  // Pressed within the field, so the shortcut is tried with the focus in a text input. The field
  // itself stays empty; the name goes into the palette that opens.
  await page.getByLabel('Filter files').press('Control+P');
  await page.getByPlaceholder('Go to file…').fill('billing.md');
  // Stops with the file found but not opened. The screen's next step presses Enter, which would
  // come too early without this wait.
  await page.getByRole('option', { name: 'billing.md' }).first().waitFor();
}

async function openArtifacts() {
  await press('Show artifacts');
  await page.getByRole('tab', { name: /^Files/ }).click();
}

/**
 * Counts over all visits, because earlier turns stay in the chat. With a fixed text, the wait at
 * the end of `runTurn` would be met at once by an old answer. The visit to the sound box waits for
 * "Turn 1 is over.", the first round for "Turn 2 is over."
 */
let turns = 0;

async function runTurn() {
  turns += 1;
  const todos = [{ content: 'Count the rows', status: 'in_progress' }];
  // Laid down before the prompt is sent, so that the agent has this answer when the turn begins.
  // It goes through a thought, a list of tasks, a call with its output and a closing text, so the
  // page draws each kind.
  box.script([
    { think: 'Hm.' },
    { todos },
    { call: 'bash', output: '41' },
    { say: `Turn ${turns} is over.` },
  ]);
  await promptField(page).fill('Count them');
  await promptField(page).press('Enter');
  await shown(`Turn ${turns} is over.`);
}

beforeAll(async () => {
  client = await startPaired(workday);
  ({ page, box } = client);
});

// If the start failed there is no client, and the question mark keeps a second error from covering
// the first.
afterAll(() => client?.stop());

/** A new run of the box, so that it tells everything again and not only what the page hasn't saved. */
async function startAnew() {
  box.restart();
  await page.evaluate(() => {
    // `Object.keys` gives a finished list, so removing entries on the way skips none.
    for (const key of Object.keys(localStorage)) {
      // Forgets open artifacts, the state of the explorer and the mode of each session. Otherwise
      // a visit would begin with panels as the last one left them, and steps such as "Show file
      // explorer" count on finding them closed.
      if (/^brelo:(artifacts:open|explorer:|session:.*:mode$)/.test(key)) localStorage.removeItem(key);
    }
  });
  // Comes after the clearing, as the page takes up what it saved when it loads.
  await page.reload();
  await page.getByRole('main').waitFor();
}

// Each row is spread over the arguments: the first is the name, which also fills the title, and
// the rest are the steps.
test.each(SCREENS)('%s', { timeout: 90_000 + ROUNDS * 15_000 }, async (name, ...steps) => {
  const visit = async () => {
    // Every visit starts afresh, so a round doesn't depend on where the one before it stopped.
    await startAnew();
    for (const step of steps) await step();
  };
  // No error is caught here: with a sound box every step must succeed. It also leaves the page on
  // the finished screen, which is what the check for accessibility looks at.
  await visit();
  await expectAccessible(page);

  for (let round = 1; round <= ROUNDS; round++) {
    // Begins before the visit, so that the loading of the page is hit as well as the steps. Screen
    // and round go in together, so every round of every screen has a text of its own, such as "the
    // inbox 2".
    const nonsense = talkNonsense(box, `${name} ${round}`);
    page.setDefaultTimeout(SHORT_PATIENCE_MS);
    // Navigation has a limit of its own that comes before the general one. Without it the reload
    // in `startAnew` would get only the short 1500 ms.
    page.setDefaultNavigationTimeout(PATIENCE_MS);
    // A step may fail because its piece was spoilt, and that is allowed. The visit ends at that
    // step, and the page is judged as it stands then.
    await visit().catch(() => {});
    // Back to the long wait before the verdict, and for the next screen too, whose first visit
    // must not be hurried.
    page.setDefaultTimeout(PATIENCE_MS);
    nonsense.stop();
    // Matches the message alone or with a dash after it, so a longer sentence that merely begins
    // this way isn't taken for a lost window.
    const lost = page.getByText(/^Something went wrong( —|$)/);
    // One of the two has to be there. A window that stays blank shows neither, and the test fails
    // when this wait runs out.
    await page.locator('main').or(lost).first().waitFor();
    // Compares the texts and not their number, so a failure shows what the window said. The
    // message adds the round and what the box got wrong in it.
    expect(await lost.allTextContents(), [`Round ${round}:`, ...nonsense.told].join('\n')).toEqual([]);
  }
});
