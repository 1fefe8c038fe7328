/** The overseeing agent's dashboard: clearing its desk, with a steady hand and without. */
import type { Locator } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';
import type { Fixture } from '../box/box.ts';
import { tellCto } from '../box/cto-desk.ts';
import { ctoToClear } from '../box/cto-fixtures.ts';
import { expectAccessible } from '../support/axe.ts';
import { promptField, startPaired } from '../support/paired.ts';

async function openDashboard(fixture: Fixture = ctoToClear) {
  const { box, page, stop } = await startPaired(fixture);
  onTestFinished(stop);
  const button = (name: string | RegExp) =>
    page.getByRole('button', { name, exact: true }).filter({ visible: true }).first();
  const text = (words: string) => page.getByText(words).filter({ visible: true }).first();
  const press = async (name: string | RegExp) => {
    // What comes under a pointer that has just pressed takes no click yet.
    await page.mouse.move(0, 0);
    await button(name).click();
  };
  await press('Open the CTO overview');
  await press('Dashboard');
  return {
    box,
    page,
    desk: box.state.ctoDesk,
    button,
    text,
    press,
    see: (words: string) => text(words).waitFor(),
    gone: (words: string) => text(words).waitFor({ state: 'detached' }),
    sent: (channel: string) => box.calls.filter(call => call.channel === channel).map(({ args }) => args[0]),
  };
}

test('everything that waits is answered, until nothing needs the user', async () => {
  const { box, page, desk, button, press, see, gone, sent } = await openDashboard();
  await press(/^Answer now: Deploy billing/);
  await press('Allow once');
  await see('Staging is migrated.');
  // The key goes into the form, and neither to the agent along with a half sentence nor into a new session's draft.
  const prompt = promptField(page);
  await prompt.click();
  await page.keyboard.type('Then look ');
  await page.keyboard.press('Control+t');
  await press('Open the CTO overview');
  await page.mouse.move(0, 0);
  await button(/^Answer now: The error tracker/).dblclick();
  const value = page.getByPlaceholder(/^value/);
  await value.and(page.locator(':focus')).waitFor();
  await page.keyboard.type('abc');
  expect([await prompt.inputValue(), await value.inputValue()]).toEqual(['Then look ', 'abc']);
  await press('Save');
  await expect.poll(() => box.state.secrets.map(({ meta }) => meta.key)).toEqual(['TRACKER_TOKEN']);
  await press('Open the CTO overview');
  await press(/^Got it/);
  await gone('Blocker');

  await press('Edit plan');
  await press('Move Update the billing guide earlier');
  await see('order pinned');
  await expectAccessible(page);
  box.fail('POST /api/cto/verdict', 'the plan was cancelled', 1);
  await press('Run the plan');
  await see("Couldn't apply “Run the plan”: the plan was cancelled");
  // What comes under a pointer that rests where it has pressed can be pressed once it can have been read.
  const { x, y } = (await button('Start a job').boundingBox())!;
  const spot = [x + 10, y + 10] as const;
  const underPointer = () =>
    page.evaluate(at => document.elementFromPoint(...at)?.closest('button')?.textContent, spot);
  await page.mouse.move(...spot);
  for (const label of ['Start a job', 'Record the decision']) {
    await expect.poll(underPointer).toBe(label);
    await page.mouse.down();
    await page.mouse.up();
    await button(label).waitFor({ state: 'detached' });
  }
  for (const label of ['Run the plan', 'Queue for tonight', 'Turn it on']) {
    await press(label);
    if (label === 'Turn it on') {
      await see('"autoRenameSessions": true');
      await press('Apply');
    }
    await button(label).waitFor({ state: 'detached' });
  }
  expect(sent('delegate:start')).toMatchObject([{ prompt: 'Quarantine the checkout test' }]);
  expect(sent('POST /api/cto/facts')).toMatchObject([{ statement: 'Invoices round once, at the total.' }]);
  expect(box.state.config.autoRenameSessions).toBe(true);
  expect(desk.tonight.map(({ id }) => id)).toEqual(['task-0', 'task-2', 'task-1', expect.any(String)]);
  await button('Move Drop the old invoice endpoint earlier').waitFor();
  await page.getByRole('button', { name: 'Cancel tonight' }).last().click();
  await gone('Overnight');

  await page.getByRole('button', { name: 'view evidence →' }).last().click();
  await see('Copied evidence ref: commit:4be81a0');
  await expect
    .poll(() => sent('POST /api/cto/digest/opened'))
    .toEqual([{ item: 'commit:4be81a0', expand: false, digestId: String(desk.digest?.generated) }]);
  await press('review →');
  await press('Accept');
  await gone('Split the orders module');
  await press('Close');
  await press('Regenerate the digest');
  await see('Nothing needs you');
});

test('nothing is done twice, or to the row that moved up', async () => {
  const { box, page, desk, button, text, press, gone, sent } = await openDashboard();
  /** Its second half comes when the box has answered the first. */
  async function doubleClick(target: Locator, leaving: string) {
    await target.hover();
    const pressedAt = Date.now();
    await page.mouse.down();
    await page.mouse.up();
    await gone(leaving);
    // On a busy machine it would come so late that it is meant.
    if (Date.now() - pressedAt > 200) return;
    await page.mouse.down({ clickCount: 2 });
    await page.mouse.up({ clickCount: 2 });
  }

  const starting = box.hold('delegate:start');
  await press('Start a job');
  await starting.arrived();
  await press('Back to the conversation');
  await press('Dashboard');
  await button('Start a job').press('Enter');
  await button(/^Dismiss suggestion: Quarantine/).press('Enter');
  starting.end();
  await gone('Quarantine the flaky');
  await doubleClick(button(/^Dismiss suggestion: Record/), 'Record that invoices');

  await press(/tasks queued for tonight/);
  await doubleClick(button('Remove'), 'Find out why');

  // The list comes when the user has gone on to a chat, and waits for the way back.
  const reading = box.hold('GET /api/cto/suggest/held');
  await press('review →');
  await reading.arrived();
  await page.getByRole('treeitem', { name: /Deploy billing service/ }).click();
  const answered = page.waitForResponse(/suggest\/held/);
  reading.end();
  await answered;
  await press('Open the CTO overview');
  await text('Pin the base image').click();
  await page.keyboard.press('Escape');
  await button('Accept').focus();
  await page.keyboard.down('Enter');
  await gone('Split the orders module');
  await page.keyboard.down('Enter');
  await page.keyboard.up('Enter');
  // The keyboard is still in the dialog.
  await page.keyboard.press('Tab');
  await page.locator('[role=dialog] :focus').waitFor();
  await press('Close');

  await press('Regenerate the digest');
  await text('I held back 2').waitFor();
  expect(sent('delegate:start')).toHaveLength(1);
  expect(sent('POST /api/cto/verdict')).toMatchObject([{ verdict: 'accept' }, { verdict: 'dismiss' }]);
  expect(desk.tonight).toHaveLength(2);
});

test('lost answers repeat nothing, quick moves add up, and each look shows how things stand', async () => {
  const { box, page, desk, button, press, see, gone, sent } = await openDashboard();
  const lose = (channel: Parameters<typeof box.intercept>[0]) =>
    box.intercept(channel, (_, answer) => answer().then(() => null));
  const jobs = () => sent('delegate:start').length;

  // The job has begun, though neither its start nor the verdict is ever answered.
  const found = lose('delegate:start');
  const unheard = box.fail('POST /api/cto/verdict', 'network');
  await press('Start a job');
  await see('Applied: Start a job');
  found();
  unheard();
  await press('Start a job');
  await gone('Quarantine the flaky');
  expect(jobs()).toBe(1);

  await press(/tasks queued for tonight/);
  const moves = box.hold('POST /api/cto/tonight');
  await press('Move Update the billing guide earlier');
  await moves.arrived();
  await press('Move Update the billing guide earlier');
  await press('Move Remove the unused export flags earlier');
  moves.end();
  await expect.poll(() => desk.tonight.map(({ id }) => id)).toEqual(['task-2', 'task-1', 'task-0']);
  // Another device puts one task in another's place, and the number of them stays.
  desk.tonight[0] = { ...desk.tonight[0], id: 'other-task', name: 'Pin the runner image' };
  tellCto(box.core);
  await see('Pin the runner image');

  const cancelling = box.hold('POST /api/cto/verdict');
  await press('Cancel tonight');
  await cancelling.arrived();
  await button('Run now instead').press('Enter');
  cancelling.end();
  await gone('Overnight');
  expect(desk.window.state).toBe('scheduled');

  // One card takes another's place, and the number of them stays.
  desk.cards[0] = {
    ...desk.cards[0],
    id: 'other',
    title: 'The release waits for a signature',
    pendingSince: 0,
  };
  tellCto(box.core);
  await see('The release waits for a signature');
  await press('Back to the conversation');
  desk.finished.unshift({
    kind: 'job',
    name: 'Rebuild the search index',
    status: 'failed',
    detail: 'No space.',
  });
  // It opens with the last look's cards, and the first suggestion has gone since: the next one takes its place.
  const [first] = desk.cards.filter(({ variant }) => variant === 'decision');
  const payload = { ...(sent('delegate:start')[0] as object), prompt: 'Sort the imports' };
  const options = [{ label: 'Start a job', action: { type: 'start-job', payload } }];
  desk.cards = desk.cards.filter(card => card !== first);
  desk.cards.push({ ...first, id: 'imports', title: 'Look at the imports', options });
  const reading = box.hold('GET /api/cto/cards');
  await press('Dashboard');
  /** What a click on the button would hit in the moment in which these words go. */
  async function hitWithout(words: string, label: string, change: () => void) {
    await button(label).hover();
    const { x, y } = (await button(label).boundingBox())!;
    const hit = page.evaluate(
      ([left, top, words]) =>
        new Promise(end => {
          new MutationObserver((_, watch) => {
            if (document.body.textContent.includes(words)) return;
            watch.disconnect();
            end(document.elementFromPoint(left, top)?.closest('button')?.textContent);
          }).observe(document.body, { subtree: true, childList: true, characterData: true });
        }),
      [x + 10, y + 10, words] as const,
    );
    // By its answer the page is watching.
    await page.title();
    change();
    return hit;
  }
  expect(await hitWithout('Record the decision', 'Record the decision', reading.end)).toBeUndefined();
  await see('Rebuild the search index');
  // The agent thinks of something else for the same card.
  const reworded = await hitWithout('Look at the imports', 'Start a job', () => {
    desk.cards = desk.cards.map(card =>
      card.id === 'imports' ? { ...card, title: 'Sort the imports' } : card,
    );
    tellCto(box.core);
  });
  expect(reworded).toBeUndefined();

  // The requests never reach the box, where the same chat has an older job, and the plan a task of the same name.
  const before = jobs();
  desk.tonight.push({ id: 'older', name: 'Drop the old invoice endpoint' });
  for (const [label, channel] of [
    ['Start a job', 'delegate:start'],
    ['Queue for tonight', 'POST /api/cto/tonight'],
  ] as const) {
    const losing = box.intercept(channel, async () => null);
    await press(label);
    await see(`Couldn't apply “${label}”: No answer from your box`);
    losing();
  }
  // Another device has taken it up, and nobody has told this one.
  desk.cards = desk.cards.filter(({ id }) => id !== 'imports');
  await press('Start a job');
  await see("Couldn't apply “Start a job”: the suggestion is no longer there");
  await gone('Sort the imports');
  expect(jobs()).toBe(before + 1);

  // Another device judges it at the same moment, and the agent suggests it once more.
  const racing = box.intercept('POST /api/cto/verdict', (_, answer) => {
    desk.cards = desk.cards.filter(({ id }) => id !== 'again');
    return answer();
  });
  for (const started of [2, 3]) {
    desk.cards.push({ ...first, id: 'again', title: 'Split the tests', options });
    tellCto(box.core);
    await press('Start a job');
    await gone('Split the tests');
    expect(jobs()).toBe(before + started);
  }
  racing();
});

test('a box without the CTO gets one sentence, and is not asked again and again', async () => {
  const { box, page, button, see } = await openDashboard(agents => {
    ctoToClear(agents);
    agents.core.old = true;
  });
  await button('Back to the conversation').waitFor();
  await see('Update your box to use this');
  expect(await page.getByText(/Couldn.t/).count()).toBe(0);
  expect(await page.getByRole('button', { name: /digest|CTO settings/ }).count()).toBe(0);
  // Five calls, and as many again should the line have been slow to come up.
  const asked = box.calls.map(({ channel }) => channel).filter(channel => /cto\b/.test(channel));
  expect(asked.length).toBeLessThanOrEqual(10);
  expect(asked).not.toContain('cto:conversation-state');
});
