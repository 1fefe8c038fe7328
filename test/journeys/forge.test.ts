/** From a repository to a merged pull request, and what a session leaves beside it. */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { workday } from '../box/fixtures.ts';
import { check } from '../box/forge-state.ts';
import { HOME } from '../box/state.ts';
import { expectAccessible } from '../support/axe.ts';
import { promptField, startPaired } from '../support/paired.ts';

/**
 * Plays GitHub's part in a working day: shipping and merging a branch, reviewing, reading
 * artifacts, cloning, and starting in worktrees. The tests drive one page and reach into the box
 * behind it, to hold or lose an answer, change a branch or a check, and count the calls that came.
 * Both last through the file, so a test finds the pulls, branches and projects the earlier ones
 * left.
 */
let client: Awaited<ReturnType<typeof startPaired>>;

beforeAll(async () => {
  client = await startPaired(agents => {
    workday(agents);
    // Puts the repository on a branch of its own before the client starts; the second test ships
    // that branch.
    agents.core.state.worktrees.find(({ path }) => path.endsWith('/lumerant'))!.branch = 'feat/export';
  });
});

afterAll(() => client?.stop());

/**
 * Hidden matches are dropped before the first is taken, so a wait can't hang on a copy that is out
 * of sight.
 */
const text = (shown: string | RegExp) => client.page.getByText(shown).filter({ visible: true }).first();
/**
 * For a string the whole name must match; for a pattern Playwright ignores exact, and the pattern
 * decides.
 */
const button = (name: string | RegExp) => client.page.getByRole('button', { name, exact: true }).first();
const visit = (name: string) => client.page.getByRole('treeitem', { name }).first().click();

test('while GitHub keeps everybody waiting, nine chats open one after the other', async () => {
  const { box, page } = client;
  // Pull request calls stay without an answer until waiting.end. Each chat must show its prompt
  // field all the same.
  const waiting = box.hold('forge:pull-request');
  const chats = [
    ['Deploy billing', 'Rotate database', 'Add CSV export'],
    ['Refactor auth', 'Investigate 500s', 'Tidy the image'],
    ['Landing page', 'Newsletter', 'Price table'],
  ].flat();
  for (const name of chats) {
    await visit(name);
    await promptField(page).waitFor();
  }
  waiting.end();
});

test('a branch is shipped once, its failing check goes to the agent, and it is merged', async () => {
  const { box, page } = client;
  await visit('Investigate 500s');
  await button('Current branch: feat/export').click();
  await text('feat/export → main · 1 file').waitFor();
  // Two clicks in a row, but one pull request: the count of forge:ship calls at the end has to be
  // 1.
  await button('Create pull request').dblclick();
  await text('Opened #483').waitFor();
  await expectAccessible(page);
  // A draft stands in the prompt before the failures are sent there. They must come after it, past
  // an empty line, and not replace it.
  await promptField(page).fill('Keep the old name.');
  await button('Checks: 1 of 3 checks failed').click();
  await button('↻ Send failures to the agent').click();
  expect(await promptField(page).inputValue()).toMatch(/^Keep the old name\.\n\n.*integration/s);

  const pull = box.state.forge.pulls.at(-1)!;
  // Changes the newest pull, #483, in the box itself: three checks with one failed become a single
  // passed one. It is done before the prompt goes out, and the page has to pick it up without a
  // reload.
  pull.checks = [check('integration', 'success')];
  await page.keyboard.press('Enter');
  await box.waitForCall('opencode:prompt', ({ text }) => text.startsWith('Keep the old name.'));
  await button('Checks: 1 check passed').waitFor();
  await button(/^Pull request #483/).click();
  const panel = page.getByRole('dialog').filter({ visible: true });
  // Kept to compare after the merge: the panel's content changes, but its left edge may not move.
  const { x } = (await panel.boundingBox())!;
  await button('Merge').click();
  await text('Merged #483').waitFor();
  await text('Nothing here that main lacks.').waitFor();
  expect((await panel.boundingBox())!.x).toBe(x);
  expect([pull.state, box.calls.filter(({ channel }) => channel === 'forge:ship').length]).toEqual([
    'merged',
    1,
  ]);
  await page.keyboard.press('Escape');
});

test('a review from the inbox keeps its words through a broken line, and is submitted', async () => {
  const { box, page } = client;
  await page.keyboard.press('Control+k');
  await page.getByRole('button', { name: /^Inbox/ }).click();
  await button('Open review').click();
  // Counted from zero, so this is the sixth line that takes a comment.
  await page.getByRole('group', { name: 'Comment on this line' }).nth(5).press('Enter');
  await page.keyboard.type('Make this private.');
  // Stays in force until lineDown is called. In between the comment is refused, and the button to
  // add it must come back with the words still in the field.
  const lineDown = box.fail('forge:draft-comment', 'network');
  await page.keyboard.press('Enter');
  await text('No answer from your box').waitFor();
  await button('Add to review').waitFor();
  lineDown();
  // Nothing is typed again; Enter sends the words that were kept.
  await page.keyboard.press('Enter');
  await text('You · draft').waitFor();

  await page.getByRole('article').filter({ hasText: 'priya' }).getByRole('button', { name: 'Reply' }).click();
  await page.keyboard.type('It does.');
  await expectAccessible(page);
  await page.keyboard.press('Enter');
  await text('dev It does.').waitFor();
  await button('Request changes').click();
  await button('Submit').click();
  // The pattern wants the words right behind the name dev, with no draft label between them, so
  // the comment has been submitted.
  await page
    .getByRole('article')
    .filter({ hasText: /^devMake this private\./ })
    .waitFor();
  expect(box.state.forge.pulls[0]!.verdicts).toEqual(['changes_requested']);
  await page.keyboard.press('Escape');
  await page.getByPlaceholder('Filter inbox…').fill('page');
  await button(/^#96 The pricing page/).click();
  await page.keyboard.press('Enter');
  await expect.poll(() => promptField(page).inputValue()).toContain('The pricing page');
});

test('an artifact is found, previewed, attached and saved, and the list follows the agent', async () => {
  const { box, page } = client;
  await visit('Rotate database keys');
  await button(/^Pull request #482/).click();
  await button('Review changes').click();
  await text('services/billing/cutoff.ts').waitFor();
  const infra = box.state.worktrees.find(({ path }) => path.endsWith('/infra'))!;
  // Moves the worktree to another branch beneath the open review, as an agent might. The panel
  // must drop #482, and setting the branch back restores the state for what follows.
  infra.branch = 'feat/other';
  await text('This branch has no pull request.').waitFor();
  infra.branch = 'feat/billing';
  await page.getByRole('tab', { name: 'Links' }).click();
  await text('No links yet').waitFor();
  // Scripted before the prompt is sent. The address in the answer is what turns "No links yet"
  // into a count of one.
  box.script([{ say: 'See https://example.com/keys now.\n' }]);
  await promptField(page).fill('Where?');
  await page.keyboard.press('Enter');
  await page.getByRole('tab', { name: 'Links 1' }).waitFor();

  await visit('Deploy billing service');
  await page.getByRole('tab', { name: 'Files 5' }).click();
  await button('Search artifacts').click();
  // Capitals find migration-notes.md, and the count on the tab falls from five files to the one
  // that fits.
  await page.keyboard.type('NOTES');
  await page.getByRole('tab', { name: 'Files 1' }).waitFor();
  await expectAccessible(page);
  await button(/^migration-notes\.md/).click();
  await text('1 line · markdown').waitFor();
  await page.keyboard.press('Escape');
  await promptField(page).fill('Read this');
  await button('Attach to message').click();
  await box.waitForCall('POST /api/upload');
  // Sent to the page, not to a field. It takes the last letter off "Read this" only if attaching
  // put the focus back into the prompt, with the caret at the end.
  await page.keyboard.press('Backspace');
  expect(await promptField(page).inputValue()).toBe('Read thi');
  await button('Download').click();
  await text(/^Saved migration-notes\.md/).waitFor();
  await button('Hide artifacts').click();
});

test('GitHub is connected, and three repositories are cloned though one breaks off, while their user looks elsewhere', async () => {
  const { box, page } = client;
  box.state.forge.signedIn = false;
  // The answers that tell of the sign-in and of the first clone are lost.
  const losing = box.intercept('forge:device-poll', (_, answer) => {
    // Takes itself off first, so a single answer is lost. The box still works out the real one,
    // and the client gets null in its place; the sign-in has then happened without the page being
    // told, and a later poll must find out.
    losing();
    return answer().then(() => null);
  });
  // The count of 1 lets the first status call fail and the next ones through.
  box.fail('forge:clone-status', 'network', 1);
  await page.keyboard.press('Control+n');
  await button('Clone from GitHub…').click();
  await text('7K4D-QX9M').waitFor();
  // A locator looks anew at each use, so both returns to the unsent session find it wherever it
  // stands in the tree by then.
  const draft = page
    .getByRole('treeitem')
    .filter({ has: page.getByRole('button', { name: 'Discard this new session' }) })
    .first();
  // Leaves the sign-in while it is pending. The list of repositories is asked for while another
  // chat is open, so the polling must go on without its view.
  await visit('Price table');
  await box.waitForCall('forge:repos');
  await draft.click();
  for (const name of ['ledger', 'storefront', 'mailer']) await page.getByTitle(`acme/${name}`).click();
  await expectAccessible(page);
  await button('Clone 3 selected').click();
  await box.waitForCall('forge:clone-start');
  await visit('Price table');
  // Waits for the second clone to start while the user is away: the queue has to move on by
  // itself.
  await box.waitForCall('forge:clone-start', ({ name }) => name === 'storefront');
  await draft.click();
  await text('storefront — GitHub hung up.').waitFor();
  await button('Try again').click();
  await page.getByTitle('ledger / default').waitFor();
  // Chosen as ledger, storefront, mailer, but storefront broke off and came in at the second try.
  // It therefore stands last among the new projects.
  expect(box.state.projects.slice(-3).map(({ defaultCwd }) => defaultCwd)).toEqual(
    ['ledger', 'mailer', 'storefront'].map(name => `${HOME}/projects/${name}`),
  );
});

test('a repository with three worktrees gets a session in each, once', async () => {
  const { box, page } = client;
  const repository = `${HOME}/projects/marketing`;
  const others = ['fix', 'docs'].map(branch => ({ path: `${repository}-${branch}`, branch, repository }));
  // Drops other worktrees the fixture may have for this repository and keeps its main one. With
  // marketing-fix and marketing-docs that makes exactly three.
  box.state.worktrees = [
    ...box.state.worktrees.filter(each => each.repository !== repository || each.path === repository),
    ...others,
  ];
  // The count before, so that slice(before) below leaves the new projects alone.
  const before = box.state.projects.length;
  await visit('Price table');
  await page.keyboard.press('Control+t');
  await page.getByRole('textbox', { name: 'Prompt' }).fill('Look around');
  await page.getByRole('main').getByRole('button', { name: 'marketing', exact: true }).click();
  await page
    .getByRole('dialog')
    .getByRole('button', { name: /^Select/ })
    .click();
  // Clicked twice, and still there must be one new project with three windows, not two projects or
  // six windows.
  await button('One per worktree').dblclick();
  // Waits for a prompt that carries the typed words before the projects are compared.
  await box.waitForCall('opencode:prompt', input => JSON.stringify(input).includes('Look around'));
  expect(box.state.projects.slice(before).map(({ windows }) => windows.map(({ name }) => name))).toEqual([
    ['marketing', 'marketing-fix', 'marketing-docs'],
  ]);
});
