/** The road that the client is there for: say what you want, watch the agent, answer and steer it, read the result. */
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { WindowApi } from '../../src/shared/api.ts';
import { PROPOSE_PLAN, ROUTES_DIFF } from '../box/agents/unscripted.ts';
import { addProject } from '../box/fixtures.ts';
import { bash, edit, read } from '../box/script.ts';
import { promptField, startPaired } from '../support/paired.ts';

/**
 * This exists in the page, not in the test's own process, so it can be used only inside
 * page.evaluate.
 */
declare const api: WindowApi;

let client: Awaited<ReturnType<typeof startPaired>>;

beforeAll(async () => {
  client = await startPaired(agents =>
    addProject(agents, 'infra', 'main', ['Billing', 'Landing page', 'Key rotation', 'Newsletter']),
  );
});

afterAll(() => client?.stop());

/** Only the session in front counts: the others are there too, hidden. */
const text = (shown: string | RegExp) => client.page.getByText(shown).filter({ visible: true }).first();
const button = (name: string) => client.page.getByRole('button', { name }).filter({ visible: true });
const field = () => promptField(client.page);

async function open(name: string) {
  await client.page.getByRole('treeitem', { name }).first().click();
  // The row's click returns at once, and the composer of the session before would satisfy field().
  // The title names the session, so it proves that the right one is in front.
  await client.page.getByTitle(`infra / ${name}`).filter({ visible: true }).waitFor();
  await field().waitFor();
}

test('a prompt shows at once; the agent is watched, allowed one thing and refused another', async () => {
  const { box, page } = client;
  // One turn, played step by step. The two commands stop and wait for leave; the text under
  // refused is said only if the second is turned down.
  box.script([
    { think: 'Both endpoints read one table.' },
    read('services/billing/routes.ts'),
    { say: 'One guard is enough:\n\n```ts\nexport const guard = true;\n```\n' },
    edit('services/billing/routes.ts', ROUTES_DIFF),
    { say: 'Now the database.' },
    bash('npm run migrate', 'done in 1.8 s\n', { needs: { permission: 'bash' } }),
    bash('npm run drop-old', '', {
      needs: { permission: 'bash' },
      refused: [{ say: 'The old table stays.' }],
    }),
  ]);
  await open('Billing');
  // While the prompt is held the box hasn't answered, so the message in the transcript and the
  // empty composer can only be the client's own doing.
  const call = box.hold('opencode:prompt');
  await field().fill('Move the invoices');
  await field().press('Enter');
  await text('Move the invoices').waitFor();
  expect(await field().inputValue()).toBe('');
  await call.arrived();
  call.end();

  await text('export const guard = true;').waitFor();
  // Until then the line that says what the agent is doing bears the call's name, too.
  await text('Now the database.').waitFor();
  await button('Edited routes.ts').click();
  await text('isBackfilled(row)').waitFor();
  await text('npm run migrate').waitFor();
  await button('Allow once').click();
  await text('npm run drop-old').waitFor();
  await button('Reject').click();
  await text('The old table stays.').waitFor();
  // The turn has to be over before the next test scripts and starts another one on the same box.
  await button('Stop the running turn').waitFor({ state: 'detached' });

  await page.keyboard.press('Control+o');
  await text('Both endpoints read one table.').waitFor();
  // The second press hides the thinking again, as the window is shared with the tests that follow.
  await page.keyboard.press('Control+o');
});

test('a press opens the call that it began on, though the agent writes on before the button is let go', async () => {
  const { box, page } = client;
  // The named holds stop the agent until release() is called with the same name: the first until
  // the mouse button is down, the second until the end, so the turn is still running during both
  // presses.
  box.script([
    edit('services/billing/routes.ts', ROUTES_DIFF),
    { hold: 'pressed' },
    { say: 'Now the database.' },
    { hold: 'let go' },
  ]);
  await open('Newsletter');
  await field().fill('Guard the route');
  await field().press('Enter');
  await button('Edited routes.ts').hover();
  await page.mouse.down();
  box.release('pressed');
  // Long enough for the agent's next text to arrive and move the transcript while the button is
  // down.
  await page.waitForTimeout(700);
  await page.mouse.up();
  await text('Now the database.').waitFor();
  await text('isBackfilled(row)').waitFor();

  // However long it was held, a press that is drawn away is taken back.
  await button('Edited routes.ts').hover();
  await page.mouse.down();
  await page.waitForTimeout(1200);
  await page.mouse.move(5, 5, { steps: 5 });
  await page.mouse.up();
  await page.waitForTimeout(300);
  // The call was opened by the first press. Had the second one counted, it would have closed it
  // and this would read false.
  expect(await button('Edited routes.ts').getAttribute('aria-expanded')).toBe('true');
  box.release('let go');
});

test('a question and a plan are answered by keyboard', async () => {
  const { box, page } = client;
  box.script([
    {
      ask: [
        { header: 'Old address', question: 'Until when?', options: [{ label: 'Friday' }, { label: 'May' }] },
      ],
    },
    { say: answer => `Noted: ${answer}.` },
  ]);
  await open('Landing page');
  await field().fill('Keep the old address alive');
  await field().press('Enter');
  await text('Until when?').waitFor();
  // A request that has only just come takes no keys.
  await page.waitForTimeout(600);
  // Together the four keys have to choose and send the first option, Friday, without the mouse;
  // the scripted reply repeats what the agent received.
  await page.keyboard.press('Enter');
  await page.keyboard.press('Tab');
  await page.keyboard.press('Space');
  await page.keyboard.press('Enter');
  await text('Noted: Friday.').waitFor();

  // Two scripts for two turns: the first proposes the plan, and the second is played when Build
  // here starts the work.
  box.script(PROPOSE_PLAN);
  box.script([{ say: 'Building it.' }]);
  await field().fill('Plan the move');
  await field().press('Enter');
  await text('Move billing to its own service').waitFor();
  await button('Build here').click();
  await text('Building it.').waitFor();
});

test('a busy agent is steered and stopped, and a waiting prompt comes back to be edited', async () => {
  const { box } = client;
  // This hold is never released. The turn ends only because Escape stops it further down.
  box.script([{ say: 'Looking…' }, { hold: 'keys' }]);
  await open('Key rotation');
  await field().fill('Rotate the keys');
  await field().press('Enter');
  await text('Looking…').waitFor();

  // Enter during a turn sends a message for after the current step, while Alt+Enter keeps one
  // until the turn is over. ArrowUp must fetch the second kind back, and only once neither is
  // still being sent.
  await field().fill('Only on staging');
  await field().press('Enter');
  await field().fill('Then tell support');
  await field().press('Alt+Enter');
  await text('After this turn').waitFor();
  await text('sent after this step').waitFor();
  await text('sending…').waitFor({ state: 'hidden' });
  await field().press('ArrowUp');
  await expect.poll(() => field().inputValue()).toBe('Then tell support');
  await field().fill('Then tell support and finance');
  await field().press('Alt+Enter');
  await text('Then tell support and finance').waitFor();

  // Both replies are laid ready before Escape, since stopping the turn sets the waiting messages
  // going: first the one on staging, then the edited one.
  box.script([{ say: 'Staging it is.' }]);
  box.script([{ say: 'They know.' }]);
  await field().press('Escape');
  await text('Staging it is.').waitFor();
  await text('They know.').waitFor();

  // Coming back finds everything as it was, the half-written text too.
  await field().fill('And what about');
  await open('Billing');
  await open('Key rotation');
  expect(await field().inputValue()).toBe('And what about');
  await text('They know.').waitFor();
});

test('a click that a turn overtakes neither sends half a message nor stops the agent', async () => {
  const { box, page } = client;
  await open('Landing page');
  // Landing page is the second name given to addProject, hence window 1.
  const session = box.core.session(box.state.projects[0]!.windows[1]!.opencodeSessionId!);
  const work = () => box.agents.ask(session, 'Go on', [{ say: 'On it.' }, { hold: 'turn' }]);
  const press = async (
    name: string,
    overtake: () => unknown,
    stop: 'attached' | 'detached',
    expected: string[],
  ) => {
    const { x, y, width, height } = (await button(name).boundingBox())!;
    // The pointer comes from 200 px to the left and then rests on the button. The turn changes
    // only after that, so the press lands on a button whose meaning has just switched.
    await page.mouse.move(x - 200, y);
    await page.mouse.move(x + width / 2, y + height / 2);
    await overtake();
    await button('Stop the running turn').waitFor({ state: stop });
    const callsBefore = box.calls.length;
    const sent = () =>
      box.calls.slice(callsBefore).flatMap(({ channel }) => /prompt$|abort$/.exec(channel) ?? []);
    await page.mouse.down();
    await page.mouse.up();
    // With an empty list expected, this passes at once, so it is the wait and the second look
    // below that would catch a wrong call.
    await expect.poll(sent).toEqual(expected);
    // One more would come at once.
    await page.waitForTimeout(300);
    expect(sent()).toEqual(expected);
  };
  work();
  await field().fill('Half a sentence');
  await button('Stop the running turn').waitFor();
  // When the turn ends under the pointer, the press must not send the half sentence. In the next
  // case a turn begins under it, and the press must send the message, not stop the agent.
  await press('Stop the running turn', () => box.release('turn'), 'detached', []);
  await press('Send message', work, 'attached', ['prompt']);
  box.release('turn');
});

test('what is sent while the line is down comes back to the composer, and goes out when the user sends it again', async () => {
  const { box, page } = client;
  await open('Newsletter');
  await box.goOffline();
  await field().fill('Write about the new prices');
  await field().press('Enter');
  await text('The message may have arrived').waitFor();
  await text('Write about the new prices').waitFor();

  await box.comeBack();
  await page.evaluate(() => api.connectionRetryNow());
  await text("Couldn't send the message").waitFor();
  expect(await field().inputValue()).toBe('Write about the new prices');
  box.script([{ say: 'A draft is ready.' }]);
  await field().press('Enter');
  await text('A draft is ready.').waitFor();
  // Filtered by text because the box also holds the prompts of earlier tests. Only the second
  // sending may be among its calls.
  const sent = box.calls.filter(
    ({ channel, args }) =>
      channel === 'opencode:prompt' && (args[0] as { text: string }).text === 'Write about the new prices',
  );
  expect(sent).toHaveLength(1);
});

test('a prompt whose answer is lost on the way has reached the box once', async () => {
  const { box } = client;
  await open('Newsletter');
  const before = box.calls.length;
  // stop() comes first, so just one prompt is caught and a repeated one would go through and be
  // counted. The box handles the prompt in full before null takes the place of its answer.
  const stop = box.intercept('opencode:prompt', async (_, answer) => {
    stop();
    await answer();
    return null;
  });
  box.script([{ say: 'The list is up to date.' }]);
  await field().fill('Tidy the list');
  await field().press('Enter');
  await text('The list is up to date.').waitFor();
  await button('Stop the running turn').waitFor({ state: 'detached' });
  expect(await field().inputValue()).toBe('');
  // Counted only after the turn has ended, which gives a client that wrongly sends again the time
  // to do so.
  expect(box.calls.slice(before).filter(({ channel }) => channel === 'opencode:prompt')).toHaveLength(1);
});
