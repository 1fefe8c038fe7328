/** No typed word is lost and none is sent twice, whatever the line does. `word-walk.test.ts` wanders about to find out. */
import { writeFileSync } from 'node:fs';
import { afterEach, expect, onTestFinished, test } from 'vitest';
import { startBox } from '../box/box.ts';
import { workday } from '../box/fixtures.ts';
import { bash, todo } from '../box/script.ts';
import { expectAccessible } from '../support/axe.ts';
import { type Desk, desksOf } from '../support/desks.ts';
import { configFile } from '../support/desktop.ts';
import { promptField, type startPaired } from '../support/paired.ts';
import { openChat, startChats } from '../support/three-chats.ts';

/**
 * Each test sets this through start(), and restart() replaces it with a copy that has a new page.
 * The helpers below read it when they are called, so after a restart they act on the new window,
 * while a `page` taken out earlier still means the closed one.
 */
let client: Awaited<ReturnType<typeof startPaired>>;
// The `?.` covers a start that failed before there was a client to stop.
afterEach(() => client?.stop());

const field = () => promptField(client.page);
/**
 * Hidden elements may hold the same text, so they are filtered out before the first match is
 * taken.
 */
const shown = (text: string) => client.page.getByText(text).filter({ visible: true }).first();

async function start() {
  client = await startChats();
  return client;
}

const open = (name: string) => openChat(client.page, name);

test('under a waiting request, what the user sends is seen and allows nothing; after a jump Escape stops', async () => {
  const { box, page } = await start();
  await page.setViewportSize({ width: 800, height: 560 });
  // The script has to be in place before the prompt is sent, as it is the agent's answer to it: a
  // command that waits for permission.
  box.script([bash('npm run drop-old', '', { needs: { permission: 'bash' } })]);
  await open('Billing');
  await field().fill('Tidy up');
  await field().press('Enter');
  await shown('Allow once').waitFor();
  await field().fill("No, don't run that");
  await field().press('Enter');
  // Runs in the page and probes the middle of the element: at x 100, y 50, 200 wide and 20 high,
  // that is the point (200, 60). Whatever lies on top there must be the element or something
  // inside it. Outside the viewport elementFromPoint gives null, and contains(null) is false.
  const isInSight = (element: Element) => {
    const { x, y, width, height } = element.getBoundingClientRect();
    return element.contains(document.elementFromPoint(x + width / 2, y + height / 2));
  };
  await expect.poll(() => shown("No, don't run that").evaluate(isInSight)).toBe(true);
  // These keys go to whatever has the focus. If that were a button of the request, Enter or Space
  // would press it, and the last line of the test would find a reply.
  for (const key of ['Enter', 'Enter', 'Space']) await page.keyboard.press(key);
  const edges = (element: Element) => {
    const { left, right } = element.getBoundingClientRect();
    return [left, right];
  };
  // Compares only left and right, so the card may have any height. The field is measured by the
  // element two levels above it. Nothing is polled here except that evaluate waits for the card to
  // exist.
  const hasEdgesOfField = async (name: string) =>
    expect(await page.getByRole('article', { name }).first().evaluate(edges)).toEqual(
      await field().locator('../..').evaluate(edges),
    );
  await hasEdgesOfField('Run a shell command?');
  await expectAccessible(page);

  await open('Newsletter');
  box.script([{ ask: [{ header: 'Day', question: 'When?', options: [{ label: 'Friday' }] }] }]);
  await field().fill('Send it out');
  await field().press('Enter');
  await hasEdgesOfField('Day');
  await page.keyboard.press('Control+k');
  await page.getByRole('dialog').getByRole('textbox').or(page.getByRole('combobox')).fill('Billing');
  await page.keyboard.press('Enter');
  await shown('Allow once').waitFor();
  // Escape goes to the focused element, so the jump must have put the focus into Billing's field
  // before the key is pressed.
  await expect.poll(() => field().evaluate(input => input === document.activeElement)).toBe(true);
  await page.keyboard.press('Escape');
  await box.waitForCall('opencode:abort');
  // Looked at last, after the abort has arrived, so it covers the keys pressed under the request
  // as well as the jump and the Escape.
  expect(box.calls.filter(({ channel }) => channel === 'opencode:permission-reply')).toEqual([]);
});

test('a key that follows a switch within the same frame never reaches the chat that was left', async () => {
  const { box, page } = await start();
  for (const name of ['Billing', 'Newsletter']) {
    await open(name);
    // The hold keeps each turn running, so an Escape has something to stop in either chat.
    box.script([{ say: `${name} is under way.` }, { hold: name }]);
    await field().fill('Go');
    await field().press('Enter');
    await shown(`${name} is under way.`).waitFor();
  }
  // Runs in the page. Awaiting a resolved promise lets microtasks run but no new frame be drawn.
  // The active element is read anew for each press, so the second key goes wherever the focus is
  // after the first.
  const pressAtOnce = async (presses: KeyboardEventInit[]) => {
    for (const press of presses) {
      const event = new KeyboardEvent('keydown', { ...press, bubbles: true, cancelable: true });
      document.activeElement?.dispatchEvent(event);
      await Promise.resolve();
    }
  };
  const escapeAfterSwitchTo = async (key: string) => {
    await field().focus();
    await page.evaluate(pressAtOnce, [{ key, ctrlKey: true }, { key: 'Escape' }]);
  };
  // The third has never been opened, and has no field yet.
  await escapeAfterSwitchTo('3');
  // The switch to the third chat has led away from Newsletter, which must again be the chat that
  // is left by the next switch.
  await open('Newsletter');
  await escapeAfterSwitchTo('1');
  const { args } = await box.waitForCall('opencode:abort');
  // Control+1 leads to the first window, so the abort must carry that session. Newsletter's id
  // here would mean that Escape had still reached the chat that was left.
  expect(args).toEqual([box.state.projects[0]!.windows[0]!.opencodeSessionId]);
});

/** Without a word to the page. */
async function restart() {
  // The old window is closed before the new one opens. Everything else in the client is carried
  // over, so the new page finds the same home and box.
  await client.close();
  client = { ...client, page: await client.open() };
}

const newSession = () => client.page.getByRole('textbox', { name: 'Prompt' });
const openNewSession = () => client.page.getByRole('treeitem', { name: /^new session/ }).click();

/** What is clicked beside each field, one after the other; after a ">" in the list that has opened. */
const CLICKS: [place: string, clicks: string][] = [
  [
    'a chat',
    `the plans, Permissions on, Plan mode, Plan mode, Pick model > Server default, Pick effort > High, secrets,
    Handoff:, Dismiss todo list, Context usage, Session actions > Chat`,
  ],
  ['a chat whose box is full', 'Bypassing, Dismiss'],
  ['an answer', 'May, Plan mode'],
  ['the CTO', 'Bypassing, Work inspector, Pick effort > High'],
  ['a comment', 'Approve'],
  ['a new routine', 'Weekly, Model: > Default, Make changes'],
  ['a new session', 'worktree, Plan mode, Pick model > Server default, worktree, /projects/infra > Cancel'],
];

test('after a click beside a field the keys go on in it, and Enter sends', { timeout: 400_000 }, async () => {
  const { box, page } = await start();
  const ask = async () => {
    const options = [{ label: 'Friday' }, { label: 'May' }];
    box.script([{ ask: [{ header: 'Prices', question: 'Until when?', options }] }]);
    await open('Newsletter');
    await field().fill('Raise the prices');
    await field().press('Enter');
  };
  const pull = box.state.forge.pulls[0]!;
  const anchor = { path: pull.files[0]!.path, line: 42, side: 'RIGHT' };
  pull.draft = { headSha: pull.headSha, comments: [{ id: 'later', body: 'Not before Monday.', anchor }] };
  // The places in CLICKS that aren't set here have to come from desksOf, or the lookup in the loop
  // finds nothing to open. "A chat whose box is full" opens no chat: it only makes config:update
  // fail and goes on in Billing, so it must follow "a chat" in the list.
  const desks: Record<string, Pick<Desk, 'open' | 'field'>> = {
    ...desksOf(client),
    'a chat': { open: () => open('Billing'), field },
    'a chat whose box is full': { open: async () => box.fail('config:update', 'No room left'), field },
    'an answer': {
      open: ask,
      field: () => page.getByLabel('Your own answer').filter({ visible: true }).last(),
    },
    'a new session': { open: () => page.keyboard.press('Control+t'), field: newSession },
  };
  // A name may be a title, a button or an exact text. The last visible match in document order is
  // the one clicked.
  const click = (name: string) =>
    page
      .getByTitle(name)
      .or(page.getByRole('button', { name }))
      .or(page.getByText(name, { exact: true }))
      .filter({ visible: true })
      .last()
      .click();
  const work = [{ todos: [todo('Look', 'in_progress')] }, bash('git status', 'clean')];
  // The hold keeps Billing at work during the clicks, so an Escape that went astray would show up
  // as an abort.
  box.script([...work, { say: 'Looking at [the plans](https://example.org)' }, { hold: 'look' }]);
  await open('Billing');
  await field().fill('Look');
  await field().press('Enter');
  await shown('the plans').waitFor();

  // It can't be pressed, and takes no focus either.
  await page.getByRole('button', { name: 'Fast mode' }).filter({ visible: true }).click({ force: true });
  await expect.poll(() => field().evaluate(input => input === document.activeElement)).toBe(true);

  // Who hasn't written anything reads on by the arrows, and Escape belongs to what has been opened.
  await click('git status');
  await page.keyboard.press('ArrowUp');
  // "Look" was sent from this field, so it would stand here if ArrowUp had fetched the last
  // prompt.
  expect(await field().inputValue()).toBe('');
  await click('secrets');
  await page.keyboard.press('Escape');
  await click('secrets');

  for (const [place, clicks] of CLICKS) {
    const desk = desks[place]!;
    await desk.open();
    // ArrowLeft puts the caret between "-" and "z". The first Backspace takes the "-" and 0 is
    // typed, which gives "a0z"; after the next click the 0 goes and 1 comes, "a1z". Both focus and
    // caret must therefore outlast each click.
    await desk.field().fill('a-z');
    await page.keyboard.press('ArrowLeft');
    // The pattern also splits at a comma before a line break, as in the first list. That list has
    // eleven entries, so its last one types "10". A twelfth would fail, because one Backspace
    // takes only the 0 and leaves "a111z" instead of "a11z".
    for (const [at, steps] of clicks.split(/,\s+/).entries()) {
      for (const step of steps.split(' > ')) await click(step);
      await page.keyboard.press('Backspace');
      await page.keyboard.type(`${at}`);
      await expect.poll(() => desk.field().inputValue(), { message: `${place}: ${steps}` }).toBe(`a${at}z`);
    }
  }
  await page.keyboard.press('Enter');
  // The last place, a new session, has five entries numbered from 0, so its field ends as "a4z".
  // Enter is pressed without going back into the field.
  await box.waitForCall('opencode:prompt', ({ text }) => text === 'a4z');
  expect(box.state.config.chatAutoAllow).toBe(true);
  // Must stand before the wanted abort below. Up to here Escape was pressed only to close what
  // "secrets" had opened.
  expect(box.calls.filter(({ channel }) => channel === 'opencode:abort')).toEqual([]);

  // Whoever goes back into the field means its agent.
  await open('Billing');
  await click('Plan mode');
  await field().click();
  await page.keyboard.press('Escape');
  await box.waitForCall('opencode:abort');
});

test('a closed window loses nothing that was written, and keeps nothing that was sent', async () => {
  const { box, page } = await start();
  await open('Newsletter');
  await field().fill('Sent already');
  await field().press('Enter');
  // The prompt must have reached the box before the window goes on, or it would still count as
  // unsent.
  await box.waitForCall('opencode:prompt');
  await open('Key rotation');
  await field().fill('For the keys');
  await page.keyboard.press('Control+t');
  await newSession().fill('A new session');
  await page.getByRole('button', { name: /^Plan/ }).click();
  await open('Billing');
  await page.keyboard.type('In mid-w');

  await page.close();
  await restart();
  // No chat is opened first: the new window has to come back to Billing by itself.
  await expect.poll(() => field().inputValue()).toBe('In mid-w');
  await open('Newsletter');
  expect(await field().inputValue()).toBe('');
  await open('Key rotation');
  expect(await field().inputValue()).toBe('For the keys');
  await openNewSession();
  expect(await newSession().inputValue()).toBe('A new session');
  expect(await client.page.getByRole('button', { name: /^Plan/ }).getAttribute('aria-pressed')).toBe('true');

  // An install has paired the host with another box, and the window was closed before it heard of that.
  const next = await startBox({ fixture: workday });
  // afterEach stops only the client, so the second box needs its own end.
  onTestFinished(() => next.stop());
  writeFileSync(configFile(client.home), JSON.stringify(next.pair()));
  await restart();
  // This session comes from the other box, so its name shows that the new pairing is in use before
  // the storage is read.
  await client.page.getByRole('treeitem', { name: 'Investigate 500s' }).first().waitFor();
  const kept = await client.page.evaluate(() => JSON.stringify(localStorage));
  expect(kept).not.toMatch(/In mid-w|For the keys|A new session/);
});

test('after a machine was shut down nothing that was sent stands unsent, and the last words are there', async () => {
  const { box, page } = await start();
  await open('Billing');
  await field().fill('Sent already');
  // The browser writes what it is given at first sooner than the rest.
  await page.waitForTimeout(6000);
  // The draft is already stored by now, so sending has to take it out of the storage on disk too.
  await field().press('Enter');
  await box.waitForCall('opencode:prompt');
  await open('Newsletter');
  await page.keyboard.type('The last words');
  // This shows only that the page has stored the words. Whether they have reached the disk is what
  // the crash finds out.
  await expect.poll(() => page.evaluate(() => JSON.stringify(localStorage))).toContain('The last words');
  // Unless it is told to hurry, the browser takes five seconds.
  await page.waitForTimeout(3000);
  const browser = await page.context().browser()!.newBrowserCDPSession();
  // It has no time for an answer.
  void browser.send('Browser.crash').catch(() => {});
  // The wait begins in the same tick as the crash command, so the event can't pass unnoticed.
  await page.waitForEvent('close');

  await restart();
  await open('Newsletter');
  expect(await field().inputValue()).toBe('The last words');
  await open('Billing');
  expect(await field().inputValue()).toBe('');
});

test('a window closes only at its user’s word while a prompt is on its way, and a crash loses no word of it', async () => {
  const { box, page } = await start();
  const begin = async (text: string) => {
    await page.keyboard.press('Control+t');
    await newSession().fill(text);
    await newSession().press('Enter');
  };
  // The wait for the dialog has to begin before the close that brings it up. Dismissing it keeps
  // the window open, so the test can go on in it.
  const stay = async () => {
    const question = page.waitForEvent('dialog');
    await page.close({ runBeforeUnload: true });
    await (await question).dismiss();
  };
  // Both holds are set before the prompt is begun, and stand in the order in which the calls come:
  // the prompt arrives only once the new window has been let through. The user is asked at each
  // stage.
  const ways = [box.hold('tmux:new-window'), box.hold('opencode:prompt')];
  await begin('Work through the night');
  for (const way of ways) {
    await way.arrived();
    await stay();
    way.end();
  }
  await box.waitForCall('opencode:prompt');

  // With the inbox failing as well, the page can't find out there whether the prompt arrived. Each
  // fail returns the function that lifts it.
  const mends = (['opencode:prompt', 'opencode:inbox'] as const).map(call => box.fail(call, 'network'));
  await field().fill('And tomorrow');
  await field().press('Enter');
  await shown('No answer from your box').waitFor();
  await stay();
  for (const mend of mends) mend();
  await expect.poll(() => field().inputValue()).toBe('And tomorrow');

  // This hold is never ended, so the window is closed with the request still open and the words
  // must come back from the storage.
  const lost = box.hold('tmux:new-window');
  await begin('And the next day');
  await lost.arrived();
  await page.waitForFunction(() => JSON.stringify(localStorage).includes('And the next day'));
  await restart();
  await openNewSession();
  expect(await newSession().inputValue()).toBe('And the next day');
});

/** As the browser would tell the page that its window is closed. */
const closingAsks = () =>
  client.page.evaluate(() => !dispatchEvent(new Event('beforeunload', { cancelable: true })));

test('closing asks for words that would be lost, and for no field that was only opened or emptied again', async () => {
  const { page } = await start();
  for (const [name, { open: reach, field }] of Object.entries(desksOf(client))) {
    await open('Billing');
    await reach();
    await field().focus();
    // No window closes here. closingAsks sends a cancelable beforeunload event, and dispatchEvent
    // returns false when a listener prevents it, which is turned round into true for "asks". The
    // three answers are for the field just opened, with an "x" in it, and emptied again.
    const asks = [await closingAsks()];
    for (const key of ['x', 'Backspace']) {
      await page.keyboard.press(key);
      asks.push(await closingAsks());
    }
    // The CTO's field is there again.
    expect([name, ...asks]).toEqual([name, false, name !== 'the CTO', false]);
    // Closes every open dialog before the next desk, one Escape at a time. Those already on their
    // way out aren't counted, or they would draw a further Escape.
    while ((await page.locator('[aria-modal]:not([data-closing])').count()) > 0)
      await page.keyboard.press('Escape');
  }
  await open('Billing');
  for (const name of ['secrets', '+ Add secret'])
    await page.getByRole('button', { name, exact: true }).filter({ visible: true }).last().click();
  expect(await closingAsks()).toBe(false);
  await page.getByLabel('Value').fill('x');
  expect(await closingAsks()).toBe(true);
  // The question is put to the page as a whole, so this field must be empty before the next form
  // is tried.
  await page.getByLabel('Value').fill('');
  await page.keyboard.press('Control+,');
  await page.getByRole('tab', { name: 'Models' }).click();
  const edit = page.getByRole('button', { name: /^Edit / }).first();
  await edit.click();
  for (const text of ['x', '']) {
    await page.getByRole('textbox', { name: 'Description' }).fill(text);
    expect(await closingAsks()).toBe(text !== '');
  }
});

test('a window whose storage is full closes only at its user’s word while something stands unsent', async () => {
  const { page } = await start();
  await open('Billing');
  await page.evaluate(() => {
    // Tries 8,388,608 characters, then half as many, down to 1, and passes over each size that no
    // longer fits. Leaving the keys aside, room for 13 would take 8, 4 and 1 and refuse 16 and 2,
    // so nothing is left for a draft.
    for (let length = 2 ** 23; length >= 1; length /= 2) {
      try {
        localStorage.setItem(`full ${length}`, 'x'.repeat(length));
      } catch {}
    }
  });
  await page.keyboard.type('Half a thought');
  const question = page.waitForEvent('dialog');
  await page.close({ runBeforeUnload: true });
  await (await question).dismiss();
  await page.evaluate(() => {
    // Object.keys gives a fixed list, so removing entries meanwhile skips none. Only the filling
    // goes.
    for (const key of Object.keys(localStorage)) if (key.startsWith('full')) localStorage.removeItem(key);
  });
  // Further typing gives the page cause to store the draft again, now that there is room.
  await page.keyboard.type(' more');
  expect(await closingAsks()).toBe(false);
});

test('a text whose chat was closed goes to no other agent that was begun under its number', async () => {
  const { box, page } = await start();
  await open('Newsletter');
  await field().fill('Tell them about the price');
  await open('Billing');
  const project = box.state.projects[0]!;
  const { id } = box.core.createSession(project.defaultCwd);
  // Index 1 is Newsletter's place. The copy keeps everything of the old window except its name and
  // session, so only the session id tells the two agents apart.
  project.windows = project.windows.with(1, { ...project.windows[1]!, name: 'Later', opencodeSessionId: id });
  // The page learns of the exchange only through this call, so it comes after the windows are set.
  box.core.projectsChanged();
  await open('Later');
  expect(await field().inputValue()).toBe('');
  await shown('“Newsletter” is closed').waitFor();
  // The text of the closed chat isn't thrown away: "Show" leads to it in the field for a new
  // session.
  await page.getByRole('button', { name: 'Show', exact: true }).click();
  expect(await newSession().inputValue()).toBe('Tell them about the price');
});
