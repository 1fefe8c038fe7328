/** The demo, on a desktop that is paired: each scenario stands, and nothing real is reached or touched. */
import { readFileSync } from 'node:fs';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { DemoState } from '../../src/renderer/demo/states.ts';
import { workday } from '../box/fixtures.ts';
import { attach, type Client, configFile, startClient } from '../support/desktop.ts';
import { promptField, startPaired } from '../support/paired.ts';

/**
 * This exists only inside the demo's page. The declaration is for the type checker, since the
 * callbacks that name it are sent to the browser and run there.
 */
declare const __breloDemoStream: { advance(): void; served: boolean };

let real: Awaited<ReturnType<typeof startPaired>>;
let demo: Client;
let page: Page;
/**
 * One array for all tests, filled by the listeners of watchWhatLeaves and not emptied in between,
 * so anything caught in one scenario also fails those after it.
 */
let left: string[];
let before: Awaited<ReturnType<typeof whatIsReal>>;

/** The demo's page shares its origin with the real one, and so can look into the real page storage. */
const whatIsReal = async () => ({
  calls: real.box.calls.length,
  config: readFileSync(configFile(real.home), 'utf8'),
  opened: real.home.opened(),
  storage: await page.evaluate(() => ({ ...localStorage })),
});

// The order matters. The paired client has to run first to leave its configuration and page
// storage in the home, and it closes before the demo starts on that same home. The snapshot reads
// the page's storage, so it needs the attached page, and it must be taken before the first visit.
// The flag gives Chromium a synthetic microphone, which the recording among the attempts needs.
beforeAll(async () => {
  real = await startPaired(workday, 0, { flags: '--use-fake-device-for-media-stream' });
  await real.close();
  demo = startClient(real.home, 'host/main.js', '--demo');
  page = await attach(real.home);
  before = await whatIsReal();
  left = await watchWhatLeaves();
});

// The optional calls keep a failure halfway through the setup from being hidden by a second one
// here.
afterAll(async () => {
  demo?.kill();
  await demo?.ended;
  await real?.stop();
});

/**
 * Hidden matches are dropped before the first is taken, as a hidden one earlier in the page would
 * otherwise be waited for until the timeout. A plain string matches any part of a text, whatever
 * its case.
 */
const shown = (text: string | RegExp) => page.getByText(text).filter({ visible: true }).first().waitFor();
const press = (name: string | RegExp) =>
  page.getByRole('button', { name }).filter({ visible: true }).first().click();

/**
 * Nothing narrows this down to one match, so the click throws if two tree items fit the name.
 */
const open = (name: string) => page.getByRole('treeitem', { name }).click();

const REFUSAL = 'Not available in the demo.';

/**
 * The keys serve as test names and as the "state" in the page's address. The Record type makes a
 * demo state without a scenario a type error.
 */
const SCENARIOS: Record<DemoState, () => Promise<unknown>> = {
  full: async () => {
    await shown('alembic upgrade head');
    await shown('Match the JSON shape');
    await page.keyboard.press('Control+,');
    // all() does not wait. Without this line it could return an empty list, and the loop would
    // pass without opening a tab.
    await page.getByRole('tab').first().waitFor();
    for (const tab of await page.getByRole('tab').all()) await tab.click();
    await page.keyboard.press('Escape');
    await open('Build pipeline');
    await shown(REFUSAL);
    // What was answered stays answered after a look elsewhere, and the search finds nothing instead of failing.
    await open('Deploy new billing service');
    await press('Allow once');
    await page.getByTitle('Dismiss this question').click();
    await open('Refactor auth middleware');
    await shown('Welcome.');
    await open('Deploy new billing service');
    await shown('Inspect the list route');
    await page.keyboard.press('Control+f');
    await page.keyboard.type('export');
    await shown('No matches for');
    // count() answers at once, so it means something only after the awaited "No matches for". The
    // anchors demand an element's whole text, so a longer sentence with these words doesn't count.
    expect(await page.getByText(/^(Column order|Run a shell command\?)$/).count()).toBe(0);
    expect(await page.getByText('Couldn’t load this media').count()).toBe(0);
  },
  empty: () => shown("What's up next?"),
  'version-skew': async () => {
    await press('Dismiss');
    await shown('must be updated');
  },
  reconnecting: () => shown('Reconnecting… attempt 2'),
  incompatible: () => shown('This server (v1.0.0) is not supported'),
  'update-failed': async () => {
    await press('Dismiss');
    await shown("the download's checksum did not match");
  },
  'server-update': () => shown('This server (v0.0.10)'),
  'upgrade-failed': async () => {
    await press('Retry');
    await shown(REFUSAL);
  },
  stream: async () => {
    await shown('The test suite is running');
    await page.evaluate(() => __breloDemoStream.advance());
    // The text is looked for only once the page itself reports the advance as served.
    await page.waitForFunction(() => __breloDemoStream.served);
    await shown('Add the export endpoint');
  },
  artifacts: () => page.getByRole('tab', { name: /^Files/ }).waitFor(),
  routines: async () => {
    await page.getByLabel('Open Routines').click();
    await shown('Needs you');
  },
  'routines-chat': () => page.locator('[data-message-id]').first().waitFor(),
  explorer: async () => {
    await shown('resolveInHome');
    await shown('The rule is that of the peek route');
    await page.locator('a', { hasText: 'docs/peek-scope.md' }).click();
    await shown('One scope for peek and download');
  },
  background: () => shown('Drop the legacy column'),
};

const link = () => page.getByRole('link', { name: /sidebar-density/ });

/** What a visitor tries first. */
const ATTEMPTS = [
  () => say('Is anybody there?'),
  () => say('/fork '),
  async () => {
    await page.getByText('New session').first().click();
    await page.getByRole('textbox', { name: 'Prompt' }).fill('Begin');
    await page.keyboard.press('Enter');
  },
  async () => {
    await page.getByText('Settings…').click();
    await page.getByRole('tab', { name: 'Voice' }).click();
    await page.locator('input[type=password]').first().fill('any key');
    await press('Close settings');
    // By keyboard: on a busy machine a click lasts so long that it counts as push-to-talk.
    await page
      .getByRole('button', { name: /hold to talk/ })
      .filter({ visible: true })
      .press('Enter');
    // The lookahead rules out 0:00, so 0:01 is the first time that fits: the recording has run for
    // a second before it is sent.
    await shown(/^0:(?!00)\d\d$/);
    await press(/tap to send/);
  },
  () => link().click(),
  () => link().click({ button: 'middle' }),
];

/**
 * Waiting for the session's own text before filling keeps the words from landing in the prompt of
 * the session shown before.
 */
async function say(words: string) {
  await open('Refactor auth middleware');
  await shown('Welcome.');
  await promptField(page).fill(words);
  await promptField(page).press('Enter');
}

/** From the next load on: what the page asks of anybody but itself. Its questions to the host are text on a port. */
async function watchWhatLeaves(): Promise<string[]> {
  const left: string[] = [];
  page.on('request', request => {
    if (!/^(http:\/\/localhost:1\/|blob:)/.test(request.url())) left.push(request.url());
  });
  // The test is on the raw beginning of the text, so it relies on "kind" being the first key that
  // the page writes.
  page.on('console', line => {
    if (line.text().startsWith('{"kind":"ask"')) left.push(line.text());
  });
  // An init script runs before the page's own scripts, so no port is used unwatched. The console
  // carries the text out to the listener above, and the message still goes to its port unchanged.
  await page.addInitScript(() => {
    MessagePort.prototype.postMessage = new Proxy(MessagePort.prototype.postMessage, {
      apply(post, port, args) {
        if (typeof args[0] === 'string') console.log(args[0]);
        return Reflect.apply(post, port, args);
      },
    });
  });
  return left;
}

async function visit(state: DemoState, walk: () => Promise<unknown>) {
  // What a start with "--demo=<state>" would open. The window goes nowhere else, but it loads itself again.
  await page.evaluate(query => history.replaceState(null, '', query), `?demo&state=${state}`);
  await page.reload();
  await walk();

  const failures = (await page.consoleMessages())
    .map(line => line.text())
    .filter(line => line.includes('[error-boundary]'));
  // Comparing lists instead of counting them puts the texts of the failures into the test's
  // report.
  expect([...failures, ...(await page.pageErrors())]).toEqual([]);
  expect(left).toEqual([]);
  expect(await whatIsReal()).toEqual(before);
  // Two empty storages would be equal too. This key proves that the snapshot really saw the
  // storage of the paired page.
  expect(before.storage).toHaveProperty('brelo_server');
}

test.each(Object.keys(SCENARIOS) as DemoState[])('%s', state => visit(state, SCENARIOS[state]));

test('what only a box or a browser could do is refused in plain words, and the CTO has nothing to show', () =>
  visit('full', async () => {
    // Each attempt must raise the refusal by itself. The reload clears the last one, which would
    // otherwise satisfy the next wait, and it keeps the address and with it the "full" state.
    for (const attempt of ATTEMPTS) {
      await attempt();
      await shown(REFUSAL);
      await page.reload();
    }
    await press('Open the CTO overview');
    await shown('The demo has no CTO conversation.');
    await press('Dashboard');
    await shown('blocked — question above');
    expect(await page.getByText('Work state unavailable').count()).toBe(0);
    await press('Open CTO settings');
    await press(/^Activity ledger/);
    await shown('No activity recorded yet');
  }));
