/** What must stay in sight, and in one piece, in the smallest window. */
import type { Locator } from 'playwright-core';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import { SIGN_IN_LINK } from '../box/answers/sign-ins.ts';
import { workday } from '../box/fixtures.ts';
import { promptField, startPaired } from '../support/paired.ts';

/**
 * One window serves all tests of this suite, so each starts with the session, the pane and the
 * open parts that the one before left. Their order matters.
 */
let client: Awaited<ReturnType<typeof startPaired>>;

beforeAll(async () => {
  client = await startPaired(workday);
  await client.page.setViewportSize({ width: 800, height: 500 });
});

// When the start failed there is no client, and the optional call keeps that first error from
// being followed by a second one.
afterAll(() => client?.stop());

/**
 * A click on a locator that matches two elements throws, so a hidden element of the same name has
 * to be left out.
 */
const button = (name: string | RegExp) => client.page.getByRole('button', { name }).filter({ visible: true });
const open = (name: string) => client.page.getByRole('treeitem', { name }).first().click();

/** How much of it shows, without any scrolling. */
const shareInSight = (thing: Locator) =>
  thing.evaluate(
    element =>
      new Promise<number>(resolve => {
        // A new observer reports once even when nothing of the element shows, so the promise
        // settles in that case too, with 0. The ratio counts what scrolling ancestors cut off as
        // well as the edge of the window.
        new IntersectionObserver(([seen], observer) => {
          observer.disconnect();
          resolve(seen!.intersectionRatio);
        }).observe(element);
      }),
  );
/**
 * The bound is a little under 1 because fractions of a pixel can keep a whole element from
 * reaching it. A button 40 pixels high that loses one pixel has 0.975 and fails. Polling measures
 * anew while the layout settles.
 */
const expectInSight = (thing: Locator) => expect.poll(() => shareInSight(thing)).toBeGreaterThan(0.99);

test("a request's buttons show, and no card pushes the composer out", async () => {
  await open('Deploy billing service');
  await expectInSight(button('Reject'));

  await button(/^secrets$/).click();
  await client.page.getByText('SMTP_PASSWORD').waitFor();
  // The card grows by another row here, which would push the buttons below it out if it took its
  // room from them.
  await button('+ Add secret').click();
  await expectInSight(button(/^Handoff/));
});

test('the key into the sidebar leaves it as it stands where the selected row shows', async () => {
  await promptField(client.page).press('F6');
  // Both conditions have to hold for one element: the row is the selected one, and the focus has
  // come to it. Measured earlier, the button would still be where it was before the focus could
  // scroll the list.
  await client.page.getByRole('treeitem', { selected: true }).and(client.page.locator(':focus')).waitFor();
  await expectInSight(button('Open the CTO overview'));
});

test('Tab into a form that is higher than the transcript shows its first question', async () => {
  const { box, page } = client;
  const options = [{ label: 'Yes' }, { label: 'No' }];
  // Three questions with two options each make the form too high for this window.
  box.script([
    { ask: ['Major?', 'Notes?', 'Friday?'].map(header => ({ header, question: header, options })) },
  ]);
  await open('Newsletter');
  await promptField(page).fill('Prepare the release');
  await page.keyboard.press('Enter');
  await expectInSight(button(/^Submit/));
  await page.keyboard.press('Tab');
  // This button tells that the transcript is no longer at its end, so Tab has scrolled it up to
  // the field that now has the focus.
  await expect.poll(() => button('Jump to latest').count()).toBe(1);
  await expectInSight(page.locator('input:focus'));
});

test('many files leave the field in sight, and the one that failed too', async () => {
  const { box, page } = client;
  await open('Rotate database keys');
  await page.getByText('Both keys are new').waitFor();
  box.fail('POST /api/upload', 'No room left', 1);
  // The wait begins before the click, since an event that came earlier would be missed.
  const choosing = page.waitForEvent('filechooser');
  await button('Attach files').click();
  const file = { mimeType: 'text/plain', buffer: Buffer.from('x') };
  await (await choosing).setFiles(
    Array.from({ length: 30 }, (_, i) => ({ ...file, name: `invoice-2024-${i}.txt` })),
  );
  // The locator has to match a single element to be measured, so one failure among the thirty
  // files is what passes.
  await expectInSight(page.getByTitle('No room left'));
  await expectInSight(promptField(page));
});

test('beside the artifacts the composer is whole, and a wide table breaks no figure', async () => {
  const { box, page } = client;
  await open('Price table');
  await page.getByText('All prices match').waitFor();
  await button('Show artifacts').click();
  box.script([
    { say: '| File | Why | Rows |\n|-|-|-|\n| services/billing/routes.ts | It moves | 41000 |\n' },
  ]);
  await promptField(page).fill('Count them');
  await promptField(page).press('Enter');

  // A range over the text has one rectangle for each line that it takes up. A figure broken into
  // 41 and 000 would give 2.
  const linesOf = (cell: Element) => {
    const text = new Range();
    text.selectNodeContents(cell);
    return text.getClientRects().length;
  };
  await expect.poll(() => page.getByRole('cell', { name: '41000' }).evaluate(linesOf)).toBe(1);
  await expectInSight(button(/suggest$/));
});

test('the CTO can be reached whole beside the artifacts', async () => {
  await button('Open the CTO overview').click();
  await expectInSight(button('Dashboard'));
  await button('Dashboard').click();
  await expectInSight(button('Open CTO settings & health'));
});

test('what an agent sends leaves a new session and the CTO their fields', async () => {
  const { box, page } = client;
  box.push({ kind: 'agentFile', payload: { remotePath: '/home/dev/a.csv', name: 'a.csv', size: 1 } });
  await page.getByText('AI sent you a file').waitFor();
  await page.keyboard.press('Control+t');
  // The click lands 80 pixels from the right edge, at half the height. Playwright waits until the
  // field itself would get a click at that point, so a notice that lies over it makes the test
  // time out.
  const clickEndOf = async (field: Locator) => {
    const { width, height } = (await field.boundingBox())!;
    await field.click({ position: { x: width - 80, y: height / 2 } });
  };
  await clickEndOf(page.getByPlaceholder('Describe a task'));
  await page.keyboard.press('Control+b');
  await clickEndOf(page.getByPlaceholder('Describe a task'));
  await page.keyboard.press('Control+b');
  await button('Open the CTO overview').click();
  await button('Conversation').click();
  await clickEndOf(page.getByRole('textbox', { name: 'Message the CTO' }));
  await button('Dismiss').click();
});

test('a notice in the settings lies on no control of their rows', async () => {
  const { box, page } = client;
  // The function that ends the failure runs even if an expectation throws, so later tests don't
  // inherit it.
  onTestFinished(box.fail('config:update', 'No room left'));
  await button('Settings…').click();
  await page.getByRole('tab', { name: 'Sessions' }).click();
  const controls = page.getByRole('tabpanel').getByRole('checkbox');
  await controls.first().click();
  const notice = page.getByRole('status').filter({ hasText: "Couldn't set auto-rename sessions" });
  // Only the horizontal places are compared. A notice from 20 that is 300 wide ends at 320, and
  // the leftmost checkbox has to start beyond that, whatever its row.
  const { x, width } = (await notice.boundingBox())!;
  const starts = await controls.evaluateAll(all => all.map(each => each.getBoundingClientRect().left));
  expect(Math.min(...starts)).toBeGreaterThan(x + width);
  await page.keyboard.press('Escape');
});

test("a sign-in's field stays in sight when the link arrives above it", async () => {
  const { page } = client;
  await button('Settings…').click();
  await page.getByRole('tab', { name: 'Accounts' }).click();
  await button('Claude accounts & seats').click();
  await button('Add seat to').click();
  // The link has to be there first. Measured before, the field would not yet have been pushed down
  // by it.
  await page.locator(`a[href="${SIGN_IN_LINK}"]`).waitFor();
  await expectInSight(page.getByLabel('Code from the page'));
  await page.keyboard.press('Escape');
});
