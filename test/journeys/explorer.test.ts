/** From a path in a reply to the file beside the chat, and on through the box's folders. */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { addProject } from '../box/fixtures.ts';
import { bash } from '../box/script.ts';
import { SPECIAL, specialFiles } from '../box/special-files.ts';
import { HOME } from '../box/state.ts';
import { expectAccessible } from '../support/axe.ts';
import { promptField, startPaired } from '../support/paired.ts';

/**
 * Drives the file explorer of one paired client through a series of tests that share its page, its
 * box and its files. Edits go through change, as steps of an agent's turn, and the tests then wait
 * for the explorer to show them. Order matters: files grow, appear and vanish along the way, and
 * later tests start from the chat and the panel the earlier ones left open.
 */
let client: Awaited<ReturnType<typeof startPaired>>;

const explorer = () => client.page.getByRole('region', { name: 'File explorer' });
/**
 * The title must match as a whole. Otherwise a folder's path would also match each file below it.
 */
const row = (path: string) => explorer().getByRole('tree').getByTitle(`${SPECIAL}/${path}`, { exact: true });
const shows = (text: string | RegExp) => explorer().getByText(text).first().waitFor();
/**
 * Keys go to whatever has the focus, so the caller has to see to that first.
 */
const press = async (...keys: string[]) => {
  for (const key of keys) await client.page.keyboard.press(key);
};

/** The agent changes files, as its tools do. */
function change(act: (files: typeof client.box.state.files) => unknown) {
  // Takes the first session of the box, whichever chat is open on the page.
  const { agents, state } = client.box;
  const [session] = state.sessions.values();
  // The edit is a step of the turn, and nothing here waits for the turn to end. Callers therefore
  // wait for what the explorer shows, not for change to return.
  agents.ask(session!, 'Go on.', [
    { do: () => act(state.files) },
    bash('make', 'done\n'),
    { say: 'Done.\n' },
  ]);
}

/**
 * Opens a file by quick open. Enter comes after the option is there, and the function returns once
 * the dialog is gone, so that the caller's next keys can't land in it.
 */
async function goToFile(name: string) {
  await press('Control+P');
  await client.page.keyboard.type(name);
  await client.page.getByRole('option', { name }).first().waitFor();
  await press('Enter');
  await client.page.getByRole('dialog').waitFor({ state: 'detached' });
}

beforeAll(async () => {
  client = await startPaired(agents => {
    specialFiles(agents);
    const [deploy] = addProject(agents, 'lumerant', 'main', ['Deploy']);
    // The notes lie in infra while the chat that names them belongs to lumerant, so its link leads
    // out of the chat's own project.
    const notes = `${HOME}/projects/infra/docs/notes.md`;
    agents.core.state.files.set(notes, 'Stop the writers first.\n');
    agents.ask(deploy!, 'Where are the notes?', [{ say: `They are in \`${notes}\`.\n` }]);
  });
  await client.page.setViewportSize({ width: 1400, height: 900 });
  await client.page.getByRole('treeitem', { name: 'Odd files' }).click();
});

afterAll(() => client?.stop());

test('a path in a reply opens at its lines; viewer, tree and badges follow the agent, and the place stays', async () => {
  const { page, box } = client;
  await page.getByRole('link', { name: 'src/rates.ts' }).click();
  await shows('lines 500–502');
  const marked = explorer().locator('.cm-brelo-target');
  await expect.poll(() => marked.count()).toBe(3);
  expect(await marked.first().textContent()).toContain('rate500 ');
  // Whoever has opened it scrolls it by keys. The one for another view pastes nothing into the prompt.
  await explorer().locator('.cm-content:focus').waitFor();
  await press('Control+Shift+V');
  expect(await explorer().locator('.cm-content:focus').count()).toBe(1);

  await press('Control+Alt+E');
  await row('src/rates.ts').waitFor();
  const top = async () =>
    Math.round((await explorer().locator('.cm-line', { hasText: 'rate500 ' }).boundingBox())!.y);
  const before = await top();
  // Two lines go in above the reader and one below, so 10000 lines become 10003. The empty new
  // file and the git mark give the tree a row and a badge to catch up with.
  change(files => {
    const path = `${SPECIAL}/src/rates.ts`;
    files.set(path, `// Above\n// the reader\n${files.get(path)}// and below\n`);
    files.set(`${SPECIAL}/src/new.ts`, '');
    box.state.gitChanges.set(path, 'M');
  });
  await shows('10003 lines');
  await row('src/new.ts').waitFor();
  await row('src/rates.ts').getByTitle('Modified').waitFor();
  await expect.poll(async () => Math.abs((await top()) - before)).toBeLessThanOrEqual(1);

  // A second edit, above the reader alone: 10003 and 2 make 10005. The place is still compared
  // with the one before the first edit, so small shifts can't add up unseen.
  change(files => {
    const path = `${SPECIAL}/src/rates.ts`;
    files.set(path, `// Only\n// above\n${files.get(path)}`);
  });
  await shows('10005 lines');
  await expect.poll(async () => Math.abs((await top()) - before)).toBeLessThanOrEqual(1);
  for (const colorScheme of ['dark', 'light'] as const) {
    await page.emulateMedia({ colorScheme });
    await expectAccessible(page);
  }
});

test('tree, filter, quick open and history by the keyboard alone', async () => {
  const { page } = client;
  await press('Control+E');
  await explorer().waitFor({ state: 'detached' });
  // Whoever looks at a file in the middle of a sentence goes on with that.
  for (const path of ['src/rates.ts:500-502', 'src/']) {
    await promptField(page).pressSequentially('Half a');
    // Names match by part unless exact is set, and "src/" is part of the other link's name too; a
    // click that fits two links fails.
    await page.getByRole('link', { name: path, exact: true }).click();
    await explorer().waitFor();
    // Typed at the page and not at the field: the words complete the sentence only if the prompt
    // kept the focus while the explorer opened.
    await page.keyboard.type(' sentence');
    expect(await promptField(page).inputValue()).toBe('Half a sentence');
    await promptField(page).fill('');
    await press('Control+E');
    await explorer().waitFor({ state: 'detached' });
  }
  await promptField(page).focus();
  await press('Control+E');
  await row('src/rates.ts').waitFor();
  // Capitals find a name in small letters. That name, constructor, is also a property that plain
  // objects inherit, so a lookup in one would find a function where no entry was set.
  await page.keyboard.type('CONSTR');
  await press('ArrowDown', 'Enter');
  await shows('A name like any other.');
  expect(await row('constructor').textContent()).toBe('constructor');

  await press('Shift+Tab', 'Shift+Tab', 'Backspace', 'ArrowDown', 'Home', 'ArrowRight');
  await shows('No permission to open this folder');
  await press('ArrowDown', 'ArrowDown', 'ArrowRight');
  await row('many/0001.txt').waitFor();
  await goToFile('2000.txt');
  await row('many/2000.txt').waitFor();
  await shows('600 more not shown');

  await goToFile('crlf.txt');
  await shows('5 lines');
  // The count in words and the lines drawn have to agree.
  expect(await explorer().locator('.cm-line').count()).toBe(5);
  await explorer().locator('.cm-content').focus();
  // The files opened last were constructor, many/2000.txt and crlf.txt. Two steps back from
  // crlf.txt reach constructor, and one step forward reaches 2000.txt.
  await press('Control+[', 'Control+[');
  await shows('A name like any other.');
  await press('Control+]');
  await shows('many / 2000.txt');

  // Letters lead to names here, and not into the agent's prompt.
  await row('constructor').click();
  await shows('A name like any other.');
  await page.keyboard.type('crl');
  await press('Enter');
  await shows('5 lines');
  expect(await promptField(page).inputValue()).toBe('');
});

test('the place in a file is kept, all of it is copied, and a link leads to another file’s heading', async () => {
  const { page } = client;
  const place = () =>
    explorer()
      .locator('.cm-scroller')
      .evaluate(element => element.scrollTop);
  // The earlier edits made this file longer than 10000 lines. The pattern takes any count from
  // 10000 to 10099, so it need not know how many were added.
  await goToFile('rates.ts');
  await shows(/^100\d\d lines$/);
  await explorer()
    .locator('.cm-scroller')
    .evaluate(element => element.scrollTo(0, 40_000));
  // Waits until the scroll has taken effect; the place to compare is then read from the element,
  // not assumed to be 40000.
  await expect.poll(place).toBeGreaterThan(39_000);
  const before = await place();
  await goToFile('crlf.txt');
  await shows('5 lines');
  await press('Control+[');
  await shows(/^100\d\d lines$/);
  await expect.poll(async () => Math.abs((await place()) - before)).toBeLessThan(2);

  await explorer().locator('.cm-content').focus();
  await press('Control+A', 'Control+C');
  const copied = () => page.evaluate(() => navigator.clipboard.readText());
  // CodeMirror draws just the lines near the view, so more than 10000 copied lines must come from
  // the whole text. The clipboard is filled a little after the keys, hence the poll.
  await expect.poll(async () => (await copied()).split('\n').length).toBeGreaterThan(10_000);

  // The same 200 paragraphs stand on both sides of the heading. Those above keep it out of sight
  // until the link is followed, and those below leave room to scroll it up to the top.
  const lines = Array.from({ length: 200 }, (_, n) => `Paragraph ${n}.\n\n`).join('');
  change(files => {
    files.set(`${SPECIAL}/contents.md`, 'It ends [there](chapters.md#the-end).\n');
    files.set(`${SPECIAL}/chapters.md`, `${lines}## The end\n\nGood night.\n\n${lines}`);
  });
  await row('contents.md').waitFor();
  await explorer().getByRole('tree').focus();
  // With "con" alone, constructor would fit as well; "cont" is where the two names part.
  await page.keyboard.type('conte');
  await press('Enter');
  await explorer().getByRole('link', { name: 'there' }).click();
  const heading = explorer().getByRole('heading', { name: 'The end' });
  await expect.poll(() => heading.evaluate(element => element.getBoundingClientRect().top)).toBeLessThan(200);
  await explorer().getByRole('article').focus();
  await press('Control+A', 'Control+C');
  // The clipboard still holds the file copied before, so this polls until the rendered chapters,
  // first paragraph to last, have taken its place. The s flag lets the dot run across line breaks.
  await expect.poll(copied).toMatch(/^Paragraph 0\..*Paragraph 199\.\s*$/s);
});

test('a visit to another chat keeps the place, and from a file elsewhere the way leads up to its project', async () => {
  const { page } = client;
  await goToFile('rates.ts');
  await shows(/^100\d\d lines$/);
  const scroller = explorer().locator('.cm-scroller');
  await scroller.evaluate(element => element.scrollTo(0, 60_000));
  // Counted in tens of pixels, so that 60000 gives 6000 and a shift of a few pixels still counts
  // as the same place.
  const place = () => scroller.evaluate(element => Math.round(element.scrollTop / 10));
  await expect.poll(place).toBe(6000);
  await page.waitForTimeout(300);

  await page.getByRole('treeitem', { name: 'Deploy' }).click();
  await page.getByRole('link', { name: 'notes.md' }).click();
  await shows('Stop the writers first.');
  await press('Control+Alt+E');
  const tree = explorer().getByRole('tree');
  await tree.getByTitle(`${HOME}/projects/infra/docs/notes.md`).waitFor();
  await page.mouse.move(0, 0);
  // The tree starts at docs, the folder of the file. One step up shows docs as a row within infra,
  // and the button then offers projects.
  await explorer().getByTitle('Up to infra').click();
  // Without exact, the path of docs would also match the title of notes.md inside it.
  await tree.getByTitle(`${HOME}/projects/infra/docs`, { exact: true }).waitFor();
  await explorer().getByTitle('Up to projects').waitFor();

  await page.getByRole('treeitem', { name: 'Odd files' }).click();
  await shows(/^100\d\d lines$/);
  await expect.poll(place).toBe(6000);
  // Whoever comes back to a chat writes there.
  await explorer().locator('.cm-content').focus();
});

test('every kind of file has its view, or says why not', async () => {
  // Each name stands beside words that tell which view it got. The two long files lie on either
  // side of a limit: long-50000.md is still rendered, long-50001.md is shown as source.
  for (const [name, words] of [
    ['empty.txt', 'Empty file'],
    ['latin1.txt', 'latin1.txt can’t be shown as text'],
    ['huge.log', 'Too large to preview'],
    ['root-only.txt', 'The box user has no permission to open it'],
    ['picture.png', '48 × 32'],
    ['paper.pdf', 'Open preview'],
    ['long-50001.md', 'Large file — showing source'],
    ['long-50000.md', 'Rendered'],
    ['guide.md', 'the rates'],
  ] as const) {
    await goToFile(name);
    await shows(words);
  }
  await explorer().getByRole('img', { name: 'A blue field' }).waitFor();
  await explorer().getByRole('article').focus();
  // The brackets are Markdown source and tell that the view has switched. The second press brings
  // back the rendered page, where the link to click is.
  await press('Control+Shift+V');
  await shows('[what is gone]');
  await press('Control+Shift+V');
  await explorer().getByRole('link', { name: 'the rates' }).click();
  await shows('lines 10–12');

  // The file is open while it goes. It stays gone, so a test added after this one can't open it.
  change(files => files.delete(`${SPECIAL}/src/rates.ts`));
  await shows('No longer exists');

  // Set before the file is asked for, and in force until mend is called. Retry therefore meets a
  // box that answers again.
  const mend = client.box.fail('HEAD /api/peek', 'network');
  await goToFile('added.ts');
  await shows('The box didn’t answer. Check the connection.');
  mend();
  await explorer().getByRole('button', { name: 'Retry' }).click();
  await shows('TypeScript');
});

test('Escape restores an expanded explorer, and leaves the turn running', async () => {
  const { page, box } = client;
  // The hold keeps the turn from ending by itself, so the button that stops it stays for as long
  // as the test needs.
  box.script([{ say: 'Working.\n' }, { hold: 'the test' }]);
  await promptField(page).fill('Keep at it.');
  await press('Enter');
  await page.getByRole('button', { name: 'Stop the running turn' }).waitFor();
  await press('Control+Shift+E');
  await explorer().getByRole('button', { name: 'Back to transcript' }).waitFor();
  await press('Escape');
  await explorer().getByRole('separator', { name: 'Resize file explorer' }).waitFor();
  // The separator has come back by now, so Escape has done its work. The calls are those of the
  // whole file, which means no test before this one may stop a turn either.
  expect(box.calls.filter(({ channel }) => channel === 'opencode:abort')).toEqual([]);
});
