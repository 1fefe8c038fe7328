/** A review beside its chat and from the inbox: its words stay until they are sent, and reach what is on show. */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { isEqual } from '../../src/renderer/rules/keep-same.ts';
import { workday } from '../box/fixtures.ts';
import { diffFile, openPull, type Pull } from '../box/forge-state.ts';
import { HOME } from '../box/state.ts';
import { promptField, startPaired } from '../support/paired.ts';

const INFRA = `${HOME}/projects/infra`;

let client: Awaited<ReturnType<typeof startPaired>>;
/** Both of the same repository, each with a branch of its own. */
let billing: Pull;
let other: Pull;

// One client and one box serve all tests of the file, and verdicts, drafts and open views carry
// over from one test to the next, so their order matters.
beforeAll(async () => {
  client = await startPaired(agents => {
    workday(agents);
    const { forge } = agents.core.state;
    const checkout = forge.checkouts.get(INFRA)!;
    const [first] = checkout.files;
    billing = forge.pulls.find(({ number }) => number === 482)!;
    // It gets just the first file of the checkout, and a draft with words of its own. "Not before
    // Monday." therefore tells the tests that this review is on show, as
    // "services/billing/cutoff.ts" does for the other one.
    other = openPull(forge, { ...checkout, title: 'Rotate all keys', files: [first!] }, 'feat/keys', 500);
    const anchor = { path: first!.path, line: 42, side: 'RIGHT' };
    other.draft = { headSha: other.headSha, comments: [{ id: 'later', body: 'Not before Monday.', anchor }] };
  });
});

// If the start failed, `client` was never assigned, and an error from here would only add to the
// real one.
afterAll(() => client?.stop());

/**
 * Changes the box and returns at once, before the page has followed. A test that needs the page on
 * the new branch has to wait for something which that branch alone shows.
 */
const checkOut = (branch: string) => {
  client.box.state.worktrees.find(({ path }) => path === INFRA)!.branch = branch;
};
/** The agent adds a line above all others of the first file. */
function push(added: string) {
  // Rows are turned back into diff lines: row 0 is left out, and a kind other than added or
  // removed gets a space, as context. After `push('// First')` the lines begin with "+// First",
  // and all that followed stands one line lower. The text also serves as the new head, so two
  // pushes need different texts.
  const [first, ...others] = billing.files;
  const signs: Record<string, string> = { added: '+', removed: '-' };
  const lines = first!.rows.slice(1).map(({ kind, text }) => (signs[kind] ?? ' ') + text);
  billing.files = [diffFile(first!.path, 41, [`+${added}`, ...lines]), ...others];
  billing.headSha = added;
}
/**
 * Hidden views may hold a button of the same name, hence the filter. `exact` counts for strings
 * alone; a RegExp decides for itself how much it matches.
 */
const button = (name: string | RegExp) =>
  client.page.getByRole('button', { name, exact: true }).filter({ visible: true }).first();
const text = (shown: string | RegExp) => client.page.getByText(shown).filter({ visible: true }).first();
/**
 * Counts from 0 among the lines that are visible at the moment of use, so the same place can mean
 * another line once a different diff is shown.
 */
const line = (place: number) =>
  client.page.getByRole('group', { name: 'Comment on this line' }).filter({ visible: true }).nth(place);
const visit = (name: string) => client.page.getByRole('treeitem', { name }).first().click();
/**
 * The values of the visible comment and reply fields, in the order of the page and not in that in
 * which they were written.
 */
const written = () =>
  client.page
    .getByRole('textbox', { name: /^(Comment on this line|Reply)…$/ })
    .filter({ visible: true })
    .evaluateAll(fields => fields.map(field => (field as HTMLTextAreaElement).value));

// The middle of "Merge" is measured while #482 is open. Then the branch changes under it, and the
// same point is looked at again as soon as #500 is there.
test('"Merge" takes no click that was meant for the pull request before', async () => {
  const { page } = client;
  await visit('Rotate database keys');
  await button(/^Pull request #482/).click();
  const { x, y, width, height } = (await button('Merge').boundingBox())!;
  // What a click would hit in the moment in which the other one comes.
  const hit = page.evaluate(
    ([left, top]) =>
      new Promise(end => {
        // The observer's callback runs right after the script that changed the page, before a
        // click can come in between. Changes are passed over until a heading starts with "#500 ";
        // then the point is read once. Without a button there, the promise ends with undefined.
        new MutationObserver((_, watch) => {
          if (![...document.querySelectorAll('h2')].some(({ textContent }) => /^#500 /.test(textContent)))
            return;
          watch.disconnect();
          end(document.elementFromPoint(left!, top!)?.closest('button')?.textContent);
        }).observe(document.body, { subtree: true, childList: true, characterData: true });
      }),
    [x + width / 2, y + height / 2],
  );
  // The evaluation above isn't awaited yet: it has to be watching while the branch changes.
  checkOut('feat/keys');
  expect(await hit).toBeUndefined();
  await page.keyboard.press('Escape');
  // Back to the branch that the next tests start from, with a wait until the page shows it.
  checkOut('feat/billing');
  await button(/^Pull request #482/).waitFor();
});

/**
 * The pattern names no number, because the branch that is checked out decides which pull request
 * the button opens.
 */
async function openReview() {
  await visit('Rotate database keys');
  await button(/^Pull request #/).click();
  await button('Review changes').click();
}

test('whoever asks for the review by a key goes on in it', async () => {
  await visit('Rotate database keys');
  await button(/^Pull request #/).press('Enter');
  await button('Review changes').press('Enter');
  // The focused element itself must contain the file's name, so focus that stayed on a button or
  // fell back elsewhere in the page isn't enough.
  await client.page.locator(':focus').filter({ hasText: 'services/billing/routes.ts' }).waitFor();
});

test('a verdict reaches the pull request that is on show, whatever the agent has checked out since', async () => {
  const { page } = client;
  await openReview();
  // Enter on a line opens its field with the focus in it. What is typed next goes to whatever has
  // the focus, so a field that didn't take it would lose the words.
  await line(0).press('Enter');
  await page.keyboard.type('Good.');
  await page.keyboard.press('Enter');
  await text('You · draft').waitFor();
  // No wait follows, on purpose for the check: the verdict may be given before or after the page
  // learns of the new branch, and must go to the same pull request in both cases.
  checkOut('feat/keys');
  await button('Approve').click();
  await button('Submit').click();
  // Each pull request becomes its verdicts followed by the number of its draft comments. The first
  // gives ['approved', undefined], as its draft is gone with the submission; the other gives [1],
  // with no verdict and its one comment untouched.
  await expect
    .poll(() => [billing, other].map(({ verdicts, draft }) => [...verdicts, draft?.comments.length]))
    .toEqual([['approved', undefined], [1]]);
  // Whoever goes on elsewhere finds the review of the branch that is there now.
  await promptField(page).click();
  await text('Not before Monday.').waitFor();
  checkOut('feat/billing');
  await text('services/billing/cutoff.ts').waitFor();

  // Published from another device: the box has nothing left to submit.
  await line(0).press('Enter');
  await page.keyboard.type('Once more.');
  await page.keyboard.press('Enter');
  await text('You · draft').waitFor();
  billing.draft = null;
  await button('Submit').click();
  await text('not yet published').waitFor({ state: 'detached' });
});

test('what the agent pushes, or another device adds, is neither approved nor merged unseen', async () => {
  const { page } = client;
  // A copy, because the list itself may grow and would then equal itself at any time. Earlier
  // tests have left verdicts in it, so what is expected is counted from here.
  const before = [...billing.verdicts];
  const [file] = billing.files;
  // Row 3 is the line at place 2, as row 0 takes no comment.
  const commented = file!.rows[3]!.text;
  await openReview();
  await line(2).press('Enter');
  await page.keyboard.type('Why now?');
  // The push comes in the middle of the comment. The field has to survive the change to the new
  // diff and keep the focus, since the next Enter is pressed without a click. The saved anchor
  // must then lead to the same text, although that text has moved down a line.
  push('// First');
  await button('Show the new diff').waitFor();
  await page.keyboard.press('Enter');
  await text('You · draft').waitFor();
  const { anchor } = billing.draft!.comments[0]!;
  expect(billing.files[0]!.rows.find(row => isEqual(row.anchor, anchor))!.text).toBe(commented);

  await button('Approve').click();
  const changed = text(/^The pull request or your review has changed/);
  // Three submissions follow. The first is held back because of the push, the second because of
  // the comment from the phone, and the verdicts are still as before. The third finds nothing new
  // and adds exactly one approval.
  await button('Submit').click();
  await changed.waitFor();
  await button('Show the new diff').click();
  await text('// First').waitFor();
  billing.draft!.comments.push({ id: 'phone', body: 'From the phone.', anchor });
  await button('Submit').click();
  await changed.waitFor();
  await text('From the phone.').waitFor();
  expect(billing.verdicts).toEqual(before);
  await button('Submit').click();
  await expect.poll(() => billing.verdicts).toEqual([...before, 'approved']);

  await button(/^Pull request #482/).click();
  await button('Merge').waitFor();
  push('// Second');
  // Waiting for this message makes sure that the page knows of the push before the click. Even
  // then "Merge" must not take the new commits along.
  await text(/^New commits have come/).waitFor();
  await button('Merge').click();
  await text('The branch has moved since you looked.').waitFor();
  expect(billing.state).toBe('open');
  await page.keyboard.press('Escape');
});

test('what is written in a review stays through other lines, other sessions and Escape', async () => {
  const { page } = client;
  // Goes on in the review that the test before left open. Two comments and a reply are begun and
  // none is sent, which makes the three texts looked for below.
  await line(1).press('Enter');
  await page.keyboard.type('Why a redirect?');
  await line(3).press('Enter');
  await page.keyboard.type('An hour is');
  await button('Reply').click();
  await page.keyboard.type('It does');
  await visit('Landing page copy');
  await openReview();
  // Sorted, because the fields stand in the order of their lines.
  await expect
    .poll(async () => (await written()).sort())
    .toEqual(['An hour is', 'It does', 'Why a redirect?']);

  await promptField(page).click();
  await page.keyboard.type('Half a ');
  // The branch goes away and comes back while someone types in the prompt. Nothing is clicked in
  // between, so a review that took the focus would swallow a word: "Half a " and twice "word "
  // must give "Half a word word ".
  for (const [branch, shown] of [
    ['feat/keys', 'Not before Monday.'],
    ['feat/billing', 'services/billing/cutoff.ts'],
  ] as const) {
    checkOut(branch);
    await text(shown).waitFor();
    await page.keyboard.type('word ');
  }
  expect(await promptField(page).inputValue()).toBe('Half a word word ');
  expect(await written()).toHaveLength(3);

  await page.keyboard.press('Control+k');
  await page.getByRole('button', { name: /^Inbox/ }).click();
  await button('Open review').click();
  const inbox = page.getByRole('dialog', { name: /^Review of/ });
  // The same review, opened from the inbox this time. Two presses of Escape lead back to where
  // "Open review" can be clicked, and the begun comment has to be there again afterwards.
  await inbox.getByRole('group', { name: 'Comment on this line' }).first().press('Enter');
  await page.keyboard.type('And the tests?');
  await page.keyboard.press('Escape');
  await page.keyboard.press('Escape');
  await button('Open review').click();
  await expect.poll(written).toContain('And the tests?');
  await button('Back to inbox').click();
  await page.keyboard.press('Escape');
});

test('what GitHub was asked for is done once, and shows, though the answers were lost', async () => {
  const { box, page } = client;
  // The box does what it was asked and then null is handed over in place of its answer. To the
  // page that looks like a lost connection, while the change is already made.
  const loseAnswer = (channel: string) =>
    box.intercept(channel, async (_, answer) => {
      await answer();
      return null;
    });
  for (const channel of ['forge:thread-reply', 'forge:draft-submit', 'delegate:start', 'forge:disconnect'])
    loseAnswer(channel);
  const inDoubt = text(/may have done it all the same/);

  // With the diff failing too, the page can't look up whether its reply arrived, so it has to say
  // that it doesn't know. A second Enter in that state must not send the reply again. Once the
  // diff can be read, the field goes away.
  const diffBack = box.fail('forge:diff', 'network');
  const reply = page.getByRole('textbox', { name: 'Reply…' }).filter({ visible: true });
  await reply.press('Enter');
  await inDoubt.waitFor();
  await reply.press('Enter');
  diffBack();
  await reply.waitFor({ state: 'detached' });

  await page.getByRole('textbox', { name: 'Comment on this line…' }).first().press('Enter');
  // From the submission on: what it is about is read before.
  let draftBack = () => {};
  box.intercept('forge:draft-submit', (_, answer) => {
    draftBack = box.fail('forge:diff', 'network');
    return answer();
  });
  await button('Submit').click();
  await inDoubt.waitFor();
  // The doubt is on show by now, so the submission has run and put the real function in place of
  // the empty one. The next reading of the diff can settle what happened.
  draftBack();
  await text('not yet published').waitFor({ state: 'detached' });

  await page.keyboard.press('Control+k');
  await page.getByRole('button', { name: /^Inbox/ }).click();
  await button('Delegate in background').click();
  // The list closes although the answer to the delegation was lost.
  await page.getByPlaceholder('Filter inbox…').waitFor({ state: 'detached' });

  await page.keyboard.press('Control+,');
  await page.getByRole('tab', { name: 'Extensions' }).click();
  await button('Disconnect').click();
  await text('Not connected.').waitFor();

  // `calls` covers the whole file: the two submissions in front come from earlier tests. After
  // them stand one reply, one submission and one delegation, despite the repeated Enter and the
  // lost answers. The pattern leaves out the disconnecting, which is checked by what the page
  // shows.
  const asked = box.calls.map(({ channel }) => channel).filter(channel => /reply|submit|start/.test(channel));
  expect(asked).toEqual([
    'forge:draft-submit',
    'forge:draft-submit',
    'forge:thread-reply',
    'forge:draft-submit',
    'delegate:start',
  ]);
});
