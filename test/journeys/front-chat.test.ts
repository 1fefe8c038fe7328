/** The chat in front stays under its writer's hands, whatever its box and other devices do. */
import { afterEach, expect, test } from 'vitest';
import { addProject } from '../box/fixtures.ts';
import { promptField, startPaired } from '../support/paired.ts';

/**
 * Each test pairs a client of its own. The optional call below covers a start that threw before
 * anything was assigned.
 */
let client: Awaited<ReturnType<typeof startPaired>>;
afterEach(() => client?.stop());

test('who writes goes on in the same chat while its window is renumbered, missing for a moment, or closed', async () => {
  client = await startPaired(agents =>
    addProject(agents, 'infra', 'main', ['Billing', 'Newsletter', 'Keys']),
  );
  const { box, page } = client;
  const project = box.state.projects[0]!;
  const row = (name: string | RegExp) => page.getByRole('treeitem', { name }).first();
  // Replaces the whole window list and announces it. The checks that follow expect the chat to
  // stay as it was, and a change that alters nothing there offers no event to wait for, so a fixed
  // 300 ms passes before the next keystrokes.
  const change = async (windows: typeof project.windows) => {
    project.windows = windows;
    box.core.projectsChanged();
    await page.waitForTimeout(300);
  };
  const [billing, newsletter, keys] = project.windows;
  // Types into whatever holds the focus and never names the field, so a focus lost during a list
  // change shows up as missing text.
  const type = (text: string) => page.keyboard.type(text, { delay: 20 });
  const written = () => promptField(page).inputValue();

  await row('Billing').click();
  await promptField(page).click();
  await type('Half a ');

  // Another device has closed the first window of a list without gaps.
  await change([
    { ...newsletter!, index: 0 },
    { ...billing!, index: 1 },
  ]);
  // Newsletter now has index 0 and Billing index 1. A chat that was followed by its position
  // instead of its identity would have turned into Newsletter under the writer's hands.
  await type('sentence ');
  expect(await written()).toBe('Half a sentence ');
  expect(await row('Billing').getAttribute('aria-selected')).toBe('true');

  // Billing is missing from this list, then the list is empty, then Billing is back at index 1.
  // Words are typed in each state, and none may be lost or move the selection.
  await change([{ ...newsletter!, index: 0 }]);
  await type('stays ');
  await change([]);
  await type('where ');
  await change([
    { ...newsletter!, index: 0 },
    { ...billing!, index: 1 },
  ]);
  await type('it is');
  expect(await written()).toBe('Half a sentence stays where it is');
  expect(await row('Billing').getAttribute('aria-selected')).toBe('true');

  // Billing is gone again, but Keys now holds index 1, the last index Billing had. The text must
  // neither pass to Keys nor be sent there by Enter.
  await change([
    { ...newsletter!, index: 0 },
    { ...keys!, index: 1 },
  ]);
  await type(', and');
  await page.keyboard.press('Enter');
  await page.getByText('What you write stays here.').waitFor();
  await type(' more');
  expect(await written()).toBe('Half a sentence stays where it is, and more');
  // The unsent text belongs to its chat, not to the field, so Newsletter has to show an empty one.
  // The text of the closed window is then found again by a title that contains its beginning.
  await row('Newsletter').click();
  await expect.poll(written).toBe('');
  await page.getByTitle('Half a sentence').click();
  expect(await page.getByRole('textbox', { name: 'Prompt' }).inputValue()).toBe(
    'Half a sentence stays where it is, and more',
  );
  // Counts over the whole test, so it also covers the Enter pressed after Billing had been closed.
  expect(box.calls.filter(({ channel }) => channel === 'opencode:prompt')).toEqual([]);
});

test('what is typed reaches no other agent when a terminal ends, or a session that was asked for is ready late', async () => {
  client = await startPaired(agents => {
    const [billing] = addProject(agents, 'infra', 'main', ['Billing', 'Newsletter']);
    const { state } = agents.core;
    const [project] = state.projects;
    // A copy of the first window without a session id, which the page shows as a terminal. The
    // session created next gets a row but has no window yet.
    project!.windows.push({ ...project!.windows[0]!, index: 2, name: 'logs', opencodeSessionId: null });
    agents.core.createSession(billing!.directory, {
      title: 'Tidy up',
      listedIn: { project: 'infra', outside: true },
    });
  });
  const { box, page } = client;
  const project = box.state.projects[0]!;
  const row = (name: string) => page.getByRole('treeitem', { name }).first();
  const terminal = page.getByRole('textbox', { name: 'Terminal input' });
  const all = project.windows;
  const change = (windows: typeof all) => {
    project.windows = windows;
    box.core.projectsChanged();
  };

  await row('Billing').click();
  await promptField(page).waitFor();
  await row('logs').click();
  await terminal.waitFor();
  // Drops "logs" and keeps the two chats. `all` still refers to the full list, so the terminal can
  // be brought back later.
  change(all.slice(0, 2));
  await terminal.waitFor({ state: 'detached' });
  // Typed only once the terminal has left the page. Had the focus fallen back into Billing's
  // field, Enter would have sent this line to an agent as a prompt, which the last check of the
  // test would catch.
  await page.keyboard.type('rm -rf build');
  await page.keyboard.press('Enter');
  await page.getByText('This terminal was closed on your box.').waitFor();
  change(all);
  await terminal.waitFor();

  await row('Billing').click();
  // Keeps the answer to the request back, so that the user can return to Billing and start writing
  // before the session is ready.
  const held = box.hold('sessions:materialize');
  await row('Tidy up').click();
  await held.arrived();
  await promptField(page).click();
  await page.keyboard.type('Half a ');
  held.end();
  // The fourth window proves that the session has been made. The remaining 33 characters take
  // about 1.3 seconds at 40 ms each, so a late jump to "Tidy up" would fall among them.
  await expect.poll(() => project.windows.length).toBe(4);
  await page.keyboard.type('sentence that goes on for a while', { delay: 40 });
  expect(await promptField(page).inputValue()).toBe('Half a sentence that goes on for a while');
  expect(await row('Billing').getAttribute('aria-selected')).toBe('true');
  expect(box.calls.filter(({ channel }) => channel === 'opencode:prompt')).toEqual([]);
});

test('news of the box wait until nobody writes', async () => {
  client = await startPaired(agents => addProject(agents, 'infra', 'main', ['Billing']));
  const { box, page } = client;
  const news = page.getByRole('dialog');
  // The first meeting only notes what there is.
  box.upkeep.changelog.entries = [{ version: '1.0.0' }];
  // The version has to be noted in `localStorage` before the next reload. Otherwise 1.1.0 would be
  // met as the first version and not as news.
  await page.reload();
  const noted = () => page.evaluate(() => JSON.stringify(localStorage).includes('1.0.0'));
  await expect.poll(noted).toBe(true);
  box.upkeep.changelog.entries = [{ version: '1.1.0', markdown: '- A quicker start' }];
  // Held before the reload, so the changelog arrives only after "Half a " stands in the field.
  const held = box.hold('server:changelog');
  await page.reload();
  await promptField(page).click();
  await page.keyboard.type('Half a ');
  held.end();
  await page.keyboard.type('sentence that goes on for a while', { delay: 50 });
  // A dialog that must not come can't be waited for, so a second passes before the count. The
  // pause also shows that resting isn't enough: the field still holds text.
  await page.waitForTimeout(1000);
  expect([await promptField(page).inputValue(), await news.count()]).toEqual([
    'Half a sentence that goes on for a while',
    0,
  ]);
  // Emptying the field is what lets the dialog appear.
  await promptField(page).clear();
  await news.waitFor();
});
