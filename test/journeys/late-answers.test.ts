/** What the box is late with, or never answers, neither moves the window nor leaves a wrong word on it. */
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { workday } from '../box/fixtures.ts';
import { promptField, startPaired } from '../support/paired.ts';

/**
 * One client serves all the tests here, so each finds the sessions and drafts that those before it
 * have left.
 */
let client: Awaited<ReturnType<typeof startPaired>>;

beforeAll(async () => {
  client = await startPaired(workday);
});

afterAll(() => client?.stop());

const row = (name: string | RegExp) => client.page.getByRole('treeitem', { name }).first();

test('sessions that are ready late get their prompts, and leave whoever writes elsewhere alone', async () => {
  const { box, page } = client;
  // Calls on this channel wait in the box until end(), which makes the new sessions late for as
  // long as the test needs.
  const held = box.hold('tmux:new-window');
  for (const prompt of ['Total the sums', 'Fix the login']) {
    await row('Refactor auth middleware').click();
    await page.keyboard.press('Control+t');
    await page.getByRole('textbox', { name: 'Prompt' }).fill(prompt);
    await page.keyboard.press('Enter');
  }
  // Both must be under way before the window turns to another session, or the second might not be
  // late at all.
  await held.arrived(2);
  await row('Landing page copy').click();
  await promptField(page).click();
  await page.keyboard.type('Half a ');
  held.end();
  // The answers come in while this is typed: eight letters, 100 ms apart, take most of a second. A
  // focus or a selection that moved in that time would tear the word.
  await page.keyboard.type('sentence', { delay: 100 });

  const sent = () =>
    box.calls.flatMap(({ channel, args: [prompt] }) =>
      channel === 'opencode:prompt' ? [(prompt as { text: string }).text] : [],
    );
  // Sorted, since either session may be ready first.
  await expect.poll(() => sent().sort()).toEqual(['Fix the login', 'Total the sums']);
  for (const name of ['total', 'fix']) await row(name).waitFor();
  // Typed once both prompts are out, so it would also show a focus that was taken at the very end.
  await page.keyboard.type(' stays');
  expect(await promptField(page).inputValue()).toBe('Half a sentence stays');
  expect(await row('Landing page copy').getAttribute('aria-selected')).toBe('true');
});

test('a first prompt that fails unseen is told, with the way to its words', async () => {
  const { box, page } = client;
  const ready = box.hold('tmux:new-window');
  // The 1 makes a single call fail, so the words can be sent again later.
  box.fail('opencode:prompt', 'Your plan is used up.', 1);
  await row('Refactor auth middleware').click();
  await page.keyboard.press('Control+t');
  await page.getByRole('textbox', { name: 'Prompt' }).fill('Write the runbook');
  await page.keyboard.press('Enter');
  // The window leaves only after the call has arrived. Then the failure happens where nobody is
  // looking.
  await ready.arrived();
  await row('Landing page copy').click();
  ready.end();
  const notice = page.getByRole('status').filter({ hasText: /“write.*”: .*Your plan is used up/ });
  await notice.getByRole('button', { name: 'Show' }).click();
  // "Show" leads to the session that failed, and its field holds the words again.
  await expect.poll(() => promptField(page).inputValue()).toBe('Write the runbook');
  await notice.waitFor({ state: 'detached' });
});

test('whoever leaves a draft or the inbox to write to an agent goes on writing there, and the draft keeps its words', async () => {
  const { box, page } = client;
  const prompt = page.getByRole('textbox', { name: 'Prompt' });
  // Leaves the place that started the held call, then writes to the agent before and after the
  // answer comes. The field is emptied first because earlier tests have written in it.
  const writeOn = async (held: ReturnType<typeof box.hold>) => {
    await held.arrived();
    await page.keyboard.press('Escape');
    await promptField(page).fill('');
    await promptField(page).click();
    await page.keyboard.type('Half a ');
    held.end();
    await page.keyboard.type('sentence stays', { delay: 100 });
    expect(await promptField(page).inputValue()).toBe('Half a sentence stays');
    expect(await row('Landing page copy').getAttribute('aria-selected')).toBe('true');
  };
  await row('Landing page copy').click();
  await page.keyboard.press('Control+t');
  await prompt.fill('Sum it up');
  // Set before Enter, or the call could pass before there is anything to hold it.
  const window = box.hold('tmux:new-window');
  await page.keyboard.press('Enter');
  await writeOn(window);
  await row('sum').waitFor();

  await page.keyboard.press('Control+k');
  await page.getByRole('button', { name: /^Inbox/ }).click();
  await page.getByPlaceholder('Filter inbox…').fill('96');
  // The same from the inbox, where the late answer is that of a new worktree.
  const worktree = box.hold('git:add-worktree');
  await page.keyboard.press('Enter');
  await writeOn(worktree);
  await row('default').waitFor();

  await page.keyboard.press('Control+t');
  await prompt.fill('Ten minutes of work');
  // Nothing was sent this time, so Escape merely leaves the draft.
  await page.keyboard.press('Escape');
  await prompt.waitFor({ state: 'detached' });
  // The row of a draft is told from the others by its button for discarding.
  await page
    .getByRole('treeitem')
    .filter({ has: page.getByRole('button', { name: 'Discard this new session' }) })
    .click();
  expect(await prompt.inputValue()).toBe('Ten minutes of work');
});

test('a message that comes back late leaves whoever answers a question alone', async () => {
  const { box, page } = client;
  const shown = (text: string) => page.getByText(text).filter({ visible: true }).first();
  const asked = { header: 'Day', question: 'When?', options: [] };
  // Without options the question can be answered only in words, so it has a field that competes
  // with the prompt for the focus.
  box.script([{ say: 'Looking…' }, { hold: 'look' }, { ask: [asked] }]);
  await row('Landing page copy').click();
  await promptField(page).fill('Send it out');
  await page.keyboard.press('Enter');
  await shown('Looking…').waitFor();
  await promptField(page).fill('Then tell support');
  await page.keyboard.press('Alt+Enter');
  // The message has to have reached the box before it can be taken back from there.
  await shown('sending…').waitFor({ state: 'hidden' });
  box.release('look');
  const answer = page.getByLabel('Your own answer: When?').filter({ visible: true });
  await answer.waitFor();

  const held = box.hold('opencode:inbox-cancel');
  await promptField(page).click();
  // In the empty field this key asks for the waiting message back. The answer to that is held
  // until the writer is in the other field.
  await page.keyboard.press('ArrowUp');
  await held.arrived();
  await answer.click();
  await page.keyboard.type('Fri');
  held.end();
  await expect.poll(() => promptField(page).inputValue()).toBe('Then tell support');
  // The message is back in the prompt by now. "Fri" and "day" meet in the answer only if its
  // return has left the focus alone.
  await page.keyboard.type('day');
  expect(await answer.inputValue()).toBe('Friday');
});

test('whoever writes on after "edit last" takes back no second message, and stays at their place', async () => {
  const { box, page } = client;
  const field = promptField(page);
  const editLast = page.getByRole('button', { name: 'edit last' }).filter({ visible: true });
  // Keeps the agent busy, so that "One" and "Two" stay in the queue behind the first message.
  box.script([{ hold: 'prices' }]);
  await row('Price table').click();
  for (const text of ['Check the prices', 'One', 'Two']) {
    await field.fill(text);
    await page.keyboard.press('Alt+Enter');
    // Each text must have left the field before the next is filled in.
    await expect.poll(() => field.inputValue()).toBe('');
  }
  await page.getByText('One', { exact: true }).waitFor();
  await expect.poll(() => page.getByText('sending…').count()).toBe(0);

  let held = box.hold('opencode:inbox-cancel');
  await editLast.click();
  await held.arrived();
  // The space matters: on a button that still had the focus it would press "edit last" again and
  // take back "One" too. The next line finds a single call waiting.
  await page.keyboard.type(' z');
  expect(held.waiting).toHaveLength(1);
  held.end();
  await expect.poll(() => field.inputValue()).toBe('Two\n\n z');

  // Moves the caret between the space and the "z". The "x" then makes " xz", and "One" with its
  // blank line is put in front while the caret stays behind the "x". So "y" gives " xyz"; a caret
  // moved to the end would give " xzy".
  await page.keyboard.press('ArrowLeft');
  held = box.hold('opencode:inbox-cancel');
  await editLast.click();
  await held.arrived();
  await page.keyboard.type('x');
  held.end();
  await expect.poll(() => field.inputValue()).toBe('One\n\nTwo\n\n xz');
  await page.keyboard.type('y');
  expect(await field.inputValue()).toBe('One\n\nTwo\n\n xyz');
});

test('a setting whose change the box never answers shows again what the box holds, and can be changed', async () => {
  const { box, page } = client;
  const bypass = page
    .getByRole('button', { name: /permission/i })
    .filter({ visible: true })
    .first();
  const before = await bypass.textContent();
  // A promise that never settles: the box neither accepts nor refuses, so the window has to give
  // up by itself.
  const answering = box.intercept('config:update', () => new Promise(() => {}));
  await bypass.click();
  await page.getByText("Couldn't change the permission setting").waitFor();
  // Both sides are compared: the button reads as before, and the box has changed nothing.
  expect([await bypass.textContent(), box.state.config.chatAutoAllow]).toEqual([before, false]);
  // Takes the silence away again, so the next click gets a real answer.
  answering();
  await bypass.click();
  await expect.poll(() => box.state.config.chatAutoAllow).toBe(true);
});

test('a quote goes to a copy that the box’s list still lacks', async () => {
  const { box, page } = client;
  // The box makes the copy but tells nobody that its list has changed.
  const listing = vi.spyOn(box.core, 'projectsChanged').mockReturnValue();
  await row('Newsletter for March').click();
  // Three clicks select the whole paragraph, which is what brings up the button for quoting.
  await page.getByText('The draft lies in').click({ clickCount: 3 });
  await page.getByRole('button', { name: 'Quote in new session' }).click();
  await row(/^fork-/)
    .and(page.locator('[aria-selected=true]'))
    .waitFor();
  await expect.poll(() => promptField(page).inputValue()).toMatch(/^> /);
  listing.mockRestore();
  box.core.projectsChanged();
});
