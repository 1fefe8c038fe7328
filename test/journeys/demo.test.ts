/** The demo, on a desktop that is paired: each scenario stands, and nothing real is reached or touched. */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { DemoState } from '../../src/renderer/demo/states.ts';
import { workday } from '../box/fixtures.ts';
import { attach, startClient } from '../support/desktop.ts';
import { startPaired } from '../support/paired.ts';

declare const __breloDemoStream: { advance(): void; served: boolean };

let real: Awaited<ReturnType<typeof startPaired>>;
let page: Page;
let before: Awaited<ReturnType<typeof whatIsReal>>;

/** The demo's page shares its origin with the real one, and so can look into the real page storage. */
const whatIsReal = async () => ({
  calls: real.box.calls.length,
  config: readFileSync(join(real.home.folder, 'brelo-dev', 'config.json'), 'utf8'),
  storage: await page.evaluate(() => ({ ...localStorage })),
});

beforeAll(async () => {
  real = await startPaired(workday);
  await real.close();
});

afterAll(() => real?.stop());

const shown = (text: string | RegExp) => page.getByText(text).filter({ visible: true }).first().waitFor();
const press = (name: string | RegExp) =>
  page.getByRole('button', { name }).filter({ visible: true }).first().click();

const SCENARIOS: Record<DemoState, () => Promise<unknown>> = {
  full: async () => {
    await shown('alembic upgrade head');
    await shown('Match the JSON shape');
    await page.keyboard.press('Control+,');
    await page.getByRole('tab').first().waitFor();
    for (const tab of await page.getByRole('tab').all()) await tab.click();
    await page.keyboard.press('Escape');
    await page.getByRole('treeitem', { name: 'Build pipeline' }).click();
    await page.locator('.xterm').waitFor();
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
    await shown('Not available in the demo.');
  },
  stream: async () => {
    await shown('The test suite is running');
    await page.evaluate(() => __breloDemoStream.advance());
    await page.waitForFunction(() => __breloDemoStream.served);
    await shown('Add the export endpoint');
  },
  artifacts: async () => {
    await press(/artifacts/i);
    await shown('composer-v2');
  },
  routines: async () => {
    await page.getByLabel('Open Routines').click();
    await shown('Needs you');
  },
  'routines-chat': () => page.locator('[data-message-id]').first().waitFor(),
  explorer: async () => {
    await page.locator('a, button', { hasText: 'src/server/peek.mjs:28-30' }).click();
    await shown('resolveInHome');
  },
  background: () => shown('Drop the legacy column'),
};

test.each(Object.keys(SCENARIOS) as DemoState[])('%s', async state => {
  const demo = startClient(real.home, 'host/main.js', `--demo=${state}`);
  try {
    page = await attach(real.home);
    before ??= await whatIsReal();
    await SCENARIOS[state]();

    const failures = (await page.consoleMessages())
      .map(line => line.text())
      .filter(line => line.includes('[error-boundary]'));
    expect([...failures, ...(await page.pageErrors())]).toEqual([]);
    const asked = await page.evaluate(() => performance.getEntriesByType('resource').map(({ name }) => name));
    expect(asked.filter(address => !address.startsWith('http://localhost:1/'))).toEqual([]);
    expect(await whatIsReal()).toEqual(before);
    expect(before.storage).toHaveProperty('brelo_server');
  } finally {
    demo.kill();
    await demo.ended;
  }
});
