/**
 * A working day by keyboard: Escape closes one thing and stops no agent, a held key acts once, Tab stays in a dialog,
 * and the focus comes back. Each walk begins in the field of a chat whose agent is at work.
 */
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, onTestFailed, onTestFinished, test } from 'vitest';
import type { WindowApi } from '../../src/shared/api.ts';
import type { TestBox } from '../box/box.ts';
import { workday } from '../box/fixtures.ts';
import { withRoutines } from '../box/routines-fixture.ts';
import { HOME } from '../box/state.ts';
import { promptField, startPaired } from '../support/paired.ts';

/**
 * A global of the page, used only inside `page.evaluate`.
 */
declare const api: WindowApi;

const FIELD = '> Message the agent';
/**
 * Stops after "menu >", which accepts any focus inside the menu. A layer without a label is
 * described by its role, hence the bare word.
 */
const MENU = 'tab Session actions, hold Enter, menu >';
const DELETE = `${MENU}, End, hold Enter, Delete this session? > Cancel`;
/**
 * Opens the inbox through the palette, then a review on top of it. Each held Escape must take away
 * just one of the two, although the key repeats.
 */
const REVIEW = `Control+k, Command palette >, hold Enter, Inbox > Filter, tab Open review, hold Enter,
  Inbox / Review of, circle, hold Escape, Inbox > Open review, hold Escape`;

/** A step is a key, one of `VERBS` with its words, or what then stands: "Lower dialog / Upper dialog > Focus". */
const WALKS: Record<string, string> = {
  'a popover while the focus is back in the field': `tab 7%, Enter, Context usage >, x, Context usage ${FIELD},
    Escape, > 7%`,
  'the model menu': 'tab Opus, hold Enter, Models > Search models, hold Escape, > Opus',
  'a palette over a menu': `${MENU}, Control+k, Command palette >, hold Escape, > Session actions`,
  'a menu whose chat is left': `${MENU}, Control+Alt+ArrowDown, > Reply`,
  'a click on the text of a dialog': `${DELETE}, click Delete this session?, Escape, > Session actions`,
  'the settings out of a dialog': `${DELETE}, Control+Comma, Settings > Settings, circle, Escape, > Session actions`,
  'a palette over a dialog over the settings': `Control+Comma, Settings > Settings, circle, tab Reset all, hold Enter,
    Settings / Reset all settings? > Cancel, Control+k, Settings / Reset all settings? / Command palette >,
    hold Escape, Settings / Reset all settings? > Cancel, hold Escape, Settings > Reset all, hold Escape, ${FIELD}`,
  'elsewhere, out of a palette': `Control+k, Command palette >, Control+Alt+ArrowDown, > Reply, Control+k, Command palette >,
    hold Enter, Inbox > Filter, Control+Comma, Settings > Settings, Escape, > Reply`,
  'elsewhere, out of the settings': `Control+Comma, Settings > Settings, Control+t, > Prompt, hold Escape, ${FIELD},
    Control+Comma, Settings > Settings, Control+Alt+ArrowDown, > Reply`,
  'a question that takes the place of its button': `Control+Comma, Settings > Settings, tab General, ArrowDown,
    ArrowDown, tab Remove Lab server, hold Enter, Settings > Cancel, hold Escape, Settings > Remove Lab server, Escape`,
  'the artifacts and the explorer': `hold Control+i, tab Search artifacts, Enter, > Search links, Control+i, ${FIELD},
    Control+e, > Filter files, Control+p, Go to file >, hold Escape, > Filter files, Control+i, ${FIELD}, Control+i`,
  'from part to part of the window': `F6, > Add CSV export, ArrowDown, > Landing page copy, F6, > main, F6,
    > Transcript, F6, ${FIELD}, Shift+F6, > Transcript, Shift+F6, > main`,
  'into an explorer without its tree, and not to its splitter': `Control+e, > Filter files, Shift+Tab, Shift+Tab, Shift+Tab,
    Shift+Tab, > Hide file tree, Enter, > Show file tree, Shift+F6, ${FIELD}, F6, > Show file tree, Enter, Control+e, ${FIELD}`,
  'a sidebar that goes with the focus': `tab Settings…, Control+b, ${FIELD}, Control+b`,
  'secrets, which stand far from their button': `tab secrets, Enter, > Secrets, Escape, ${FIELD},
    tab Close, Enter, ${FIELD}`,
  'out of a terminal': `Control+k, Command palette >, l, o, g, s, Enter, > Terminal input, F6, > Terminal input, Control+F6,
    > logs, F6, > Terminal input, Control+Alt+ArrowDown, > Reply`,
  'a draft': `Control+t, > Prompt, hold Escape, ${FIELD}`,
  "a routine's editor": `tab Open Routines, Enter, tab New routine, hold Enter, New routine >, tab Model, hold Enter,
    New routine / Models >, hold Escape, New routine > Model, tab Folder, Enter, New routine / Select folder >,
    circle, hold Escape, New routine > Folder, hold Escape, > New routine`,
  "a routine's page and back": `tab Open Routines, Enter, tab Docs drift check, Enter, > Routines/Docs drift check,
    tab Routines, Enter, > Docs drift check`,
};

let client: Awaited<ReturnType<typeof startPaired>>;
let page: Page;
let box: TestBox;

/**
 * Runs inside the page, so it can use nothing from this module. Layers come in document order, for
 * example "New routine / Models > Search models". Without a layer the leading space is trimmed,
 * which leaves "> Reply".
 */
function describeWindow(): string {
  const labelOf = (element: Element) =>
    element.ariaLabel || document.getElementById(element.getAttribute('aria-labelledby')!)?.textContent;
  const layers = [...document.querySelectorAll('[aria-modal], body > [role]')];
  const focused = document.activeElement as HTMLInputElement;
  const name = labelOf(focused) || focused.placeholder || focused.textContent;
  // A focus on the body or on a hidden element counts as "nothing". Names are cut at 60
  // characters, so an expected focus can't be longer.
  const focus =
    focused !== document.body && focused.checkVisibility() ? name?.trim().slice(0, 60) : 'nothing';
  return `${layers.map(layer => labelOf(layer) ?? layer.role).join(' / ')} > ${focus}`.trim();
}

const state = () => page.evaluate(describeWindow);
/**
 * Presses the key and returns what then has the focus, which makes it usable as a probe for
 * polling.
 */
const tab = () => page.keyboard.press('Tab').then(state);

const VERBS: Record<string, (words: string) => Promise<unknown>> = {
  click: text => page.getByText(text).click(),
  // Every poll is another press of Tab, until the focus begins with the name. At least one press
  // is made, even if the focus is there already.
  tab: name => expect.poll(tab, { interval: 1 }).toContain(`> ${name}`),
  // The last key goes down four times before it is released, and Playwright marks the second to
  // fourth as repeats. `Control+i` thus gives Control once and `i` four times.
  async hold(chord) {
    const keys = chord.split('+');
    for (const key of [...keys, ...Array(3).fill(keys.at(-1))]) await page.keyboard.down(key);
    for (const key of keys) await page.keyboard.up(key);
  },
  /** Backwards, where the dialog's edge is near. */
  async circle() {
    // After each of four steps exactly one element in the last modal must have the focus; zero
    // would mean that it has slipped out.
    for (let step = 0; step < 4; step++) {
      await page.keyboard.press('Shift+Tab');
      expect(await page.locator('[aria-modal]').last().locator(':focus').count()).toBe(1);
    }
  },
};

/**
 * A step with ">" or " / " is a state to wait for. Otherwise its first word is looked up in
 * `VERBS`, and what isn't found there is pressed as a key. So `tab Model` searches, `Enter` is
 * pressed and `> Model` is awaited. Words given to a verb must not contain either sign.
 */
async function walk(steps: string): Promise<void> {
  for (const step of steps.split(/,\s+/)) {
    const [verb = '', ...words] = step.split(' ');
    // Cuts the real state to the length of the step, which makes the comparison one of beginnings.
    const start = async () => (await state()).slice(0, step.length);
    if (/>| \/ /.test(step)) await expect.poll(start, { interval: 20 }).toBe(step);
    else await (VERBS[verb]?.(words.join(' ')) ?? page.keyboard.press(step));
  }
}

async function goTo(session: string): Promise<void> {
  await walk('Control+k, Command palette > Search');
  await page.keyboard.type(session);
  // The lone `>` matches only when no layer is left, so this returns once the palette has closed.
  await walk('Enter, >');
}

/**
 * Brings the shared page back to the same chat, with the focus in an empty field. After a failure
 * the page is reloaded, so that dialogs left open don't spoil the next walk.
 */
async function startAnew(): Promise<void> {
  onTestFailed(() => page.reload().then(() => {}));
  await page.getByRole('treeitem').first().waitFor();
  await goTo('Add CSV export');
  await page.getByText('The export takes the same filters').waitFor();
  await walk(FIELD);
  await promptField(page).clear();
}

beforeAll(async () => {
  client = await startPaired(agents => {
    workday(agents);
    withRoutines(agents);
  });
  ({ page, box } = client);
});

afterAll(() => client?.stop());

test.each(Object.entries(WALKS))('%s', async (_, steps) => {
  await startAnew();
  await walk(steps);
  // Calls add up over all walks, and in none of them may an Escape have reached the agent.
  expect(box.calls.filter(({ channel }) => channel === 'opencode:abort')).toEqual([]);
});

test('what is typed while a chat connects stands in its field', async () => {
  await startAnew();
  // Keeps the chat in its connecting state until `end`. It is also released when the test
  // finishes, so a failure doesn't leave the request hanging for later tests.
  const messages = box.hold('opencode:messages');
  onTestFinished(messages.end);
  await goTo('Price table');
  await walk('> Write while it connects, /, c');
  // A click on the notice must not take the keys away from the field: the `o` that follows has to
  // join `/c`, and the `m` typed after connecting makes it `/com`.
  await page.getByText('Connecting to session…').filter({ visible: true }).click();
  await walk('o, Enter');
  messages.end();
  await walk('> Reply, m');
  // A held Enter writes lines, but doesn't send what it has completed.
  await page.getByRole('option', { name: 'compact' }).waitFor();
  await walk('hold Enter, hold Shift+Enter');
  // The two held chords give eight key presses of Enter. What remains of them is one completion
  // and four line breaks, and nothing has been sent.
  expect(await promptField(page).inputValue()).toBe('/compact \n\n\n\n');
});

test('PageUp and PageDown in the field go through the transcript, which keeps its reader’s place', async () => {
  await startAnew();
  // Makes the window so low that the transcript has to scroll. The usual size is put back for the
  // tests that follow.
  await page.setViewportSize({ width: 700, height: 320 });
  onTestFinished(() => page.setViewportSize({ width: 1400, height: 900 }));
  // Fewer than 40 pixels below the visible part still count as the end.
  const isAtTail = () =>
    page
      .locator('[data-virtuoso-scroller]')
      .filter({ visible: true })
      .last()
      .evaluate(list => list.scrollHeight - list.scrollTop - list.clientHeight < 40);
  await expect.poll(isAtTail).toBe(true);
  await walk('PageUp');
  await expect.poll(isAtTail).toBe(false);
  await page.getByRole('button', { name: 'Jump to latest' }).filter({ visible: true }).waitFor();
  await walk('PageDown, PageDown');
  await expect.poll(isAtTail).toBe(true);
});

test('who writes on while a new session starts loses no letter', async () => {
  await startAnew();
  box.script([{ say: 'Begun.' }]);
  await walk('Control+t, > Prompt, G, o, hold Enter');
  let typed = '';
  // Types in pieces of ten characters until the focus is in the field of the new chat. `typed`
  // holds everything since the message was sent, so one key lost between the two fields makes the
  // comparison fail.
  while (!(await state()).startsWith('> Reply')) {
    await page.keyboard.type('and so on ');
    typed += 'and so on ';
  }
  await page.getByText('Begun.').waitFor();
  expect(await promptField(page).inputValue()).toBe(typed);
});

test('a review over a handoff leaves the handoff as it was', async () => {
  await startAnew();
  await goTo('Price table');
  await walk('> Reply');
  await promptField(page).fill('/handoff go on');
  await walk('Enter');
  await page.getByRole('button', { name: 'Edit first' }).waitFor();
  // Puts the focus on "Edit first" before the inbox and the review cover it, and expects it there
  // again when both are closed.
  await walk(`tab Edit first, ${REVIEW}, > Edit first`);
});

test("a broken PDF doesn't keep the keys", async () => {
  await startAnew();
  box.state.files.set(`${HOME}/broken.pdf`, Buffer.from('%PDF-1.4 and no more'));
  // The window gets a blur event when the focus goes into an embedded frame. The mark it leaves
  // proves that the keys had really left the page; without it the walk could pass before anything
  // was taken away.
  await page.evaluate(() => addEventListener('blur', () => document.body.setAttribute('data-left', '')));
  await page.evaluate(path => api.peekRemoteFile(path), `${HOME}/broken.pdf`);
  await page.locator('body[data-left]').waitFor({ state: 'attached' });
  await walk(`Preview broken.pdf > Preview broken.pdf, hold Escape, ${FIELD}`);
});

test('a double click acts once, and not on what it has opened; but each quick "Previous" counts', async () => {
  await startAnew();
  const button = (name: string) => page.getByRole('button', { name }).filter({ visible: true }).first();
  await button('New workspace').dblclick();
  await page.getByText("What's up next?").waitFor();
  // A second draft would show up here as a second button.
  expect(await page.getByLabel('Discard this new session').count()).toBe(1);
  // The delay holds each press for 100 ms, so that the second one can land after the palette has
  // opened. The palette must still be there afterwards.
  await button('Search sessions').dblclick({ delay: 100 });
  await walk('Command palette > Search, Escape, > Search sessions');

  await goTo('Rotate database keys');
  await walk('> Reply, Control+e');
  // If both clicks counted, the folder would open and close again, and `billing.md` would not be
  // found.
  await page.getByRole('treeitem', { name: 'docs', exact: true }).dblclick();
  await page.getByRole('treeitem', { name: 'billing.md' }).waitFor();

  await button('Open Routines').click();
  await button('Daily analytics digest').click();
  await button('See transcript').click();
  // The presses carry click counts 1 and 2, as in a real double click, yet both must go back one
  // run: first to 9:01, then to 9:07. Waiting for each text ties every step to its own press.
  for (const [at, next] of ['started 9:01', 'started 9:07'].entries()) {
    await button('‹ Previous').hover();
    await page.mouse.down({ clickCount: at + 1 });
    await page.mouse.up({ clickCount: at + 1 });
    await page.getByText(next).filter({ visible: true }).waitFor();
  }
});
