/** Nothing is allowed that its user hasn't read and meant, whatever keys, clicks and low windows do. */
import type { Locator } from 'playwright-core';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { tellAsks } from '../box/agents/session.ts';
import { ctoBinding } from '../box/answers/cto-conversation.ts';
import { addProject, workday } from '../box/fixtures.ts';
import { bash } from '../box/script.ts';
import { promptField, startPaired } from '../support/paired.ts';

/**
 * One client and one box serve this whole file, so what a test leaves behind is still there for
 * the next: open requests, earlier transcripts, a used-up limit.
 */
let client: Awaited<ReturnType<typeof startPaired>>;

beforeAll(async () => {
  client = await startPaired(agents => {
    addProject(agents, 'shop', 'main', ['Checkout', 'Invoices', 'Search', 'Returns', 'Prices', 'Tables']);
    workday(agents);
  });
});

// The question mark matters when startPaired itself failed: client is then still undefined, and
// the setup's own error should be the one that shows.
afterAll(() => client?.stop());

let callsBefore = 0;
beforeEach(async () => {
  // The list of calls grows as long as the box lives, so answers() cuts off what earlier tests
  // left. The window size is set anew because one test shrinks it to 800 by 500.
  callsBefore = client.box.calls.length;
  await client.page.setViewportSize({ width: 1366, height: 700 });
});

/**
 * Playwright refuses to act on a locator that matches several elements, hence first(); the filter
 * passes over matches that are in the page but not on show.
 */
const text = (shown: string | RegExp) => client.page.getByText(shown).filter({ visible: true }).first();
const button = (name: string | RegExp) =>
  client.page.getByRole('button', { name }).filter({ visible: true }).first();
const field = () => promptField(client.page);
const type = (words: string) => client.page.keyboard.type(words);
const press = async (...keys: string[]) => {
  for (const key of keys) await client.page.keyboard.press(key);
};

async function open(name: string) {
  const row = client.page.getByRole('treeitem', { name }).first();
  await row.click();
  // The click returns before the row is selected. Without this wait, field() could still find the
  // composer of the session that was open before.
  await expect.poll(() => row.getAttribute('aria-selected')).toBe('true');
  await field().waitFor();
}

/**
 * Looked up afresh on each call, since a window can be given another session, as the last test
 * does with Invoices. A name that isn't in the shop project throws here.
 */
const sessionOf = (name: string) => {
  const { windows } = client.box.state.projects.find(({ tmuxSession }) => tmuxSession === 'shop')!;
  return client.box.core.session(windows.find(window => window.name === name)!.opencodeSessionId!);
};

/** The session waits for leave to run these, the last of them on top. */
function askToRun(name: string, ...commands: string[]) {
  const session = sessionOf(name);
  // The list is replaced, not added to, so a call without commands withdraws whatever was asked.
  // The command doubles as the request's id, which lets a test read from requestId alone which
  // request was answered.
  session.permissions = commands.map(command => ({
    request: {
      id: command,
      sessionID: session.id,
      permission: 'bash',
      patterns: [],
      metadata: { command },
    },
    // No scripted agent waits behind these requests, so an answer sets nothing going; tests look
    // at the recorded call instead.
    answer() {},
  }));
  tellAsks(client.box.core, session);
}

/** What the box has been told of its requests since the test began. */
const answers = () =>
  client.box.calls
    .slice(callsBefore)
    .filter(({ channel }) =>
      /^(opencode:(permission|question)-reply|delegate:(approve|decline))$/.test(channel),
    )
    .map(({ args }) => args[0]);

const isOnTop = (thing: Locator) =>
  thing.evaluate(element => {
    // Both the box and elementFromPoint count from the corner of the viewport, so no scroll offset
    // has to be added.
    const { x, y, width, height } = element.getBoundingClientRect();
    const at = (part: number) => document.elementFromPoint(x + width / 2, y + height * part);
    // Two points at half the width are tried: for a button at y 100 that is 40 high, y 108 and y
    // 132. A point outside the window yields null, which no element contains, so a thing that is
    // scrolled away or half covered counts as not on top.
    return [0.2, 0.8].every(part => element.contains(at(part)));
  });

/** The buttons that a click there would have reached while the card that says this was less than 400 ms old. */
async function reachedAtOnce(place: Locator, words: string, appear: () => void) {
  await place.waitFor();
  // The point is fixed before the new card comes. It must not follow the button, as a resting
  // pointer wouldn't either.
  const { x, y, width, height } = (await place.boundingBox())!;
  // Deliberately not awaited: the promise resolves only after the card has appeared, and appear()
  // runs further down. Awaiting it here would hang.
  const watching = client.page.evaluate(
    async ({ x, y, words }) => {
      const frame = () => new Promise(requestAnimationFrame);
      const cards = () => [...document.querySelectorAll('article')].filter(card => card.checkVisibility());
      // On a busy machine the next frame may come late.
      await new Promise<void>(come => {
        // The observer runs as soon as the change is in the page, before the next paint, so the
        // 400 ms start with the card itself and not at some later poll.
        new MutationObserver((_, watch) => {
          if (!cards().some(card => card.textContent.includes(words))) return;
          watch.disconnect();
          come();
        }).observe(document.body, { subtree: true, childList: true, characterData: true, attributes: true });
      });
      const begin = performance.now();
      const reached = new Set<string>();
      while (performance.now() - begin < 400) {
        // This looks up what lies under the point without clicking, once a frame, so a button that
        // is reachable for a moment only is caught too. An empty result means that no button was
        // seen there.
        const button = document.elementFromPoint(x, y)?.closest('button');
        if (button) reached.add(button.textContent);
        await frame();
      }
      return [...reached];
    },
    { x: x + width / 2, y: y + height / 2, words },
  );
  // By its answer the page is watching.
  await client.page.title();
  appear();
  return watching;
}

test('no key of somebody who writes a message answers a request', async () => {
  const { box } = client;
  await open('Checkout');
  askToRun('Checkout', 'npm run drop-old');
  await button('Allow once').waitFor();
  // With both lookups held, Tab and Enter arrive while the suggestions for @ and / are still on
  // their way, when there may be nothing in the composer to take them.
  const held = [box.hold('opencode:find-files'), box.hold('opencode:commands')];
  await field().click();
  // The first entry of each row is typed and the others are pressed after it. fill('') also brings
  // the focus back to the field, from which Tab may have moved it in the round before.
  for (const [words, ...keys] of [
    ['@READ', 'Tab', 'Enter'],
    ['/rev', 'Tab', 'Space'],
    ["No, don't run that", 'Tab', 'Enter'],
  ] as const) {
    await field().fill('');
    await type(words);
    await press(...keys);
  }
  for (const { end } of held) end();
  await text("No, don't run that").waitFor();
  expect(answers()).toEqual([]);

  await open('Invoices');
  // The recommended option is what Submit sends when nothing else was chosen, so a stray Enter
  // would show up as an answer to drop the table.
  const advised = [{ label: 'Keep it' }, { label: 'Drop it (Recommended)' }];
  box.script([{ ask: [{ header: 'Old table', question: 'Drop it?', options: advised }] }, { say: 'Done.' }]);
  await field().fill('Tidy up');
  await press('Enter');
  await button('Submit').waitFor();
  // The message turns the question down. Holding that call keeps the question open on the box
  // while the second and third Enter come; answers() doesn't count a rejection, only replies.
  const slow = box.hold('opencode:question-reject');
  await type("No, don't drop anything");
  await press('Enter', 'Enter', 'Enter');
  await slow.arrived();
  slow.end();
  expect(answers()).toEqual([]);
});

test('a click reaches nothing that has only just come under the pointer', async () => {
  const { box, page } = client;
  await open('Prices');
  askToRun('Prices', 'npm test');
  // The newer request is last in the list and so lands on top, putting its own Allow once where
  // the older one's was.
  const overtake = () => askToRun('Prices', 'npm test', 'rm -rf build');
  expect(await reachedAtOnce(button('Allow once'), 'rm -rf build', overtake)).toEqual([]);
  // A hand that comes slowly has read it on the way.
  const allow = (await button('Allow once').boundingBox())!;
  // The pointer starts 90 px below the button's upper edge and travels 80 px up in 40 small moves,
  // so it comes onto the button by moving, instead of having the button appear beneath it.
  await page.mouse.move(allow.x + 20, allow.y + 90);
  await expect.poll(() => isOnTop(button('Allow once'))).toBe(true);
  await page.mouse.move(allow.x + 20, allow.y + 10, { steps: 40 });
  await page.mouse.down();
  await page.mouse.up();
  // The match needs exactly one answer, and it has to name the upper request, not the npm test
  // below it.
  await expect.poll(answers).toMatchObject([{ requestId: 'rm -rf build' }]);

  await button('Open the CTO overview').click();
  const { x, y, height } = (await button('Dashboard').boundingBox())!;
  const pressedAt = Date.now();
  await page.mouse.click(x + 20, y + height / 2);
  await text('Digest now').waitFor();
  // The pointer hasn't moved since the click on Dashboard, so this second press hits whatever the
  // dashboard has put there.
  await page.mouse.down();
  await page.mouse.up();
  // On a busy machine the second press may come so late that it is meant.
  const meant = Date.now() - pressedAt < 500 ? 1 : 2;
  await page.waitForTimeout(600);
  await text('Digest now').click();
  await box.waitForCall('POST /api/cto/digest');
  const digests = box.calls.filter(({ channel }) => channel === 'POST /api/cto/digest');
  expect(digests.length).toBeLessThanOrEqual(meant);
});

test('a question that slides back under a resting pointer takes no click at first, and then takes one', async () => {
  const { box, page } = client;
  await open('Tables');
  const options = ['Yes (Recommended)', 'No'].map(label => ({ label }));
  box.script([{ ask: [{ header: 'Tables', question: 'Drop them?', options }] }]);
  await field().fill('Tidy up');
  await press('Enter');
  await button('Submit').waitFor();
  await page.waitForTimeout(600);
  const { x, y } = (await button('Submit').boundingBox())!;
  // The spot lies inside Submit and is kept as numbers: the button is about to move away and come
  // back, and the pointer must not move with it.
  const spot = [x + 30, y + 10] as const;
  await page.mouse.move(...spot);
  askToRun('Tables', 'npm test');
  await button('Allow once').waitFor();
  await page.waitForTimeout(600);
  // Started before the request is withdrawn and awaited after, or the moment of the button's
  // return would be missed. The first loop waits while Submit lies wholly above the pointer; the
  // second gives the button up to 400 ms to be out of reach. The result is false only if the
  // pointer could hit it all that time.
  const isKeptOff = button('Submit').evaluate(async (submit, [x, y]) => {
    const frame = () => new Promise(requestAnimationFrame);
    while (submit.getBoundingClientRect().bottom < y) await frame();
    const begin = performance.now();
    while (submit.contains(document.elementFromPoint(x, y)) && performance.now() - begin < 400) await frame();
    return !submit.contains(document.elementFromPoint(x, y));
  }, spot);
  askToRun('Tables');
  expect(await isKeptOff).toBe(true);
  await expect.poll(() => isOnTop(button('Submit'))).toBe(true);
  // Pressed without a move: once the pause is over, a resting pointer has to work again. No option
  // was picked, so the recommended one is sent.
  await page.mouse.down();
  await page.mouse.up();
  await expect.poll(answers).toMatchObject([{ answers: [['Yes (Recommended)']] }]);
});

test('what is to be allowed stays in sight as long as its buttons, whatever else there is to tell', async () => {
  const { box, page } = client;
  await open('Search');
  box.script([bash('rm -rf index', '', { needs: { permission: 'bash' } })]);
  // The first message starts the turn that asks for leave; the other two are sent while it waits
  // and add to the transcript, which must not push the request out of sight.
  for (const words of ['Clean up', 'Not the new one', 'And tell support']) {
    await field().fill(words);
    await press('Enter');
    await text(words).waitFor();
    await button('Allow once').waitFor();
  }
  await page.waitForTimeout(600);
  const command = page.getByRole('article', { name: 'Run a shell' }).getByText('rm -rf index').last();
  // Button and command are read in one poll, so both have to be visible in the same round. Seeing
  // them one after the other would prove less.
  await expect
    .poll(async () => [await isOnTop(button('Allow once')), await isOnTop(command)])
    .toEqual([true, true]);

  await page.setViewportSize({ width: 800, height: 500 });
  box.limits.use(100);
  await text(/has reached its 5-hour limit/).waitFor();
  await page.waitForTimeout(600);
  await expect
    .poll(async () => [await isOnTop(button('Reject')), await isOnTop(command)])
    .toEqual([true, true]);

  // A form scrolls with the transcript, and may leave no room above it.
  await open('Prices');
  const options = ['Now', 'Tonight', 'Never'].map(label => ({ label }));
  box.script([{ ask: [{ header: 'Tables', question: 'Drop the old tables?', options }] }]);
  await field().fill('Tidy up');
  await press('Enter');
  const form = page.getByRole('article', { name: 'Tables' }).filter({ visible: true }).last();
  const notice = page.getByRole('status').filter({ hasText: 'has reached its 5-hour limit' });
  // The two are apart if the notice ends left of the form or above it. A notice at y 70 that is 40
  // high ends at 110 and leaves a form at y 120 free. A missing box gives null, so the poll goes
  // on.
  const isFree = async () => {
    const [card, cover] = [await form.boundingBox(), await notice.boundingBox()];
    return card && cover && (cover.x + cover.width <= card.x || cover.y + cover.height <= card.y);
  };
  await expect.poll(isFree).toBe(true);
});

test('access that the user has narrowed stays narrow after a look elsewhere', async () => {
  const { box, page } = client;
  const ask = (id: string, ...patterns: string[]) => ({
    id,
    sessionId: sessionOf('Returns').id,
    name: id,
    prompt: 'Clean the old tables',
    tools: patterns.map(pattern => ({ permission: 'bash', pattern })),
  });
  box.state.approvals.push(ask('first', 'psql *', 'rm *'));
  await open('Returns');
  await button('Edit access').click();
  // This drops the last pattern, rm *, which leaves psql * as the only one to be edited.
  await page.getByRole('button', { name: 'Remove' }).last().click();
  await page.getByLabel('Pattern').fill('');
  await type('psql ');
  // The request comes in the middle of a word. Typing goes on without another click, so the
  // pattern field must keep both its focus and its text.
  askToRun('Returns', 'npm test');
  await text('1 more request').waitFor();
  await type('-l');
  askToRun('Returns');
  await open('Checkout');
  await open('Returns');
  await button('Start job').click();
  // An exact match: the removed rm * must not return, and the pattern is the one typed in two
  // halves, psql and -l.
  await expect.poll(answers).toEqual([{ id: 'first', tools: [{ permission: 'bash', pattern: 'psql -l' }] }]);

  box.state.approvals = [ask('second', 'ls')];
  const replace = () => {
    box.state.approvals = [ask('third', 'rm *')];
  };
  // Start job may still belong to the first approval until this name shows; only then is there a
  // second card for the third to replace.
  await text('second').waitFor();
  expect(await reachedAtOnce(button('Start job'), 'third', replace)).toEqual([]);
});

test('an answer half typed on a card goes on in the composer when its question or its session is gone', async () => {
  const { box } = client;
  const answerHalf = async () => {
    await open('Invoices');
    box.script([{ ask: [{ header: 'Day', question: 'When?', options: [] }] }, { say: 'Done.' }]);
    await field().fill('Send them');
    await press('Enter');
    const answer = client.page.getByPlaceholder('Or type your own answer…').filter({ visible: true });
    // A card from an earlier round may still be there for a moment, and the click below needs
    // exactly one match.
    await expect.poll(() => answer.count()).toBe(1);
    await answer.click();
    await type('On Friday, ');
    return sessionOf('Invoices');
  };
  const session = await answerHalf();
  // The question ends without an answer from the user. The next words are typed without a click,
  // so the composer must have taken over the focus along with the text.
  session.questions[0]!.answer(null);
  await text('The agent no longer waits for this answer').waitFor();
  await type('after the backfill');
  expect(await field().inputValue()).toBe('On Friday, after the backfill');

  // The agent has it, but the line has lost the box's word of that, and stays bad for a while.
  await field().fill('');
  await answerHalf();
  await type('in the morning');
  const looks = () => box.calls.filter(({ channel }) => channel === 'opencode:message').length;
  const looksBefore = looks();
  box.fail('opencode:message', 'network', 20);
  // answer() lets the box take the reply, and null in its place keeps the client from learning
  // that.
  const stop = box.intercept('opencode:question-reply', (_, answer) => answer().then(() => null));
  await press('Enter');
  // More than 20 further looks means that the client has got past the failing ones. The composer
  // must then be empty, since the text did reach the agent.
  await expect.poll(looks).toBeGreaterThan(looksBefore + 20);
  stop();
  expect(await field().inputValue()).toBe('');

  const { directory } = await answerHalf();
  const { windows } = box.state.projects.find(({ tmuxSession }) => tmuxSession === 'shop')!;
  const window = windows.find(({ name }) => name === 'Invoices')!;
  // The window gets a new session in the same directory, so the card and its question vanish with
  // the old one, and the half answer has to move to the composer of the new one.
  window.opencodeSessionId = box.core.createSession(directory).id;
  box.core.projectsChanged();
  await expect.poll(() => field().inputValue()).toBe('On Friday, ');

  // The overseeing agent's cards aren't there while its dashboard shows.
  const overseer = box.core.session(ctoBinding(box.core).sessionId);
  const ask = [{ header: 'Day', question: 'When?', options: [] }];
  box.agents.ask(overseer, 'Plan it', [{ ask }, { say: 'Done.' }]);
  const back = button('Back to the conversation');
  await button('Open the CTO overview').click();
  // The overview may open on either view, and each has a button that leads to the other; whichever
  // comes first tells which one it is.
  await back.or(button('Dashboard')).first().waitFor();
  // What appears under a resting pointer takes no click at first, so the pointer is parked in the
  // corner before the view changes or a new button is used.
  await client.page.mouse.move(0, 0);
  if (await back.isVisible()) await back.click();
  await client.page.getByLabel('Your own answer: When?').filter({ visible: true }).first().click();
  await type('On Monday, ');
  await client.page.mouse.move(0, 0);
  await button('Dashboard').click();
  await back.waitFor();
  overseer.questions[0]!.answer([['Today']]);
  await client.page.mouse.move(0, 0);
  await back.click();
  await expect.poll(() => client.page.getByLabel('Message the CTO').inputValue()).toBe('On Monday, ');
});
