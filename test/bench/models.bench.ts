/** 4,000 models, in the menu and in a new endpoint's checklist: a letter redraws what is in sight, and no more. */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { workday } from '../box/fixtures.ts';
import { promptField, startPaired } from '../support/paired.ts';
import { cpuOf } from './measure.ts';
import { show } from './reading.ts';

const MODELS = 4000;
const FRAME = 1000 / 60;
const WORD = 'model-3';
/** Of what a letter takes in the composer. Every row drawn anew takes fifty times as much. */
const MAY_TAKE = 4;

let client: Awaited<ReturnType<typeof startPaired>>;
let floor: number;

const idOf = (_: unknown, n: number) => `maker-${n % 40}/model-${n}`;

/** The page's CPU for each letter, in milliseconds. At a typist's pace, each is drawn by itself. */
async function cpuPerLetter(): Promise<number> {
  const { page } = client;
  const cpu = await cpuOf(page, async () => {
    for (let round = 0; round < 3; round += 1) {
      await page.keyboard.type(WORD, { delay: 60 });
      for (const _ of WORD) await page.keyboard.press('Backspace', { delay: 60 });
    }
  });
  return cpu / (6 * WORD.length);
}

async function judgeLetters(place: string) {
  const cpu = await cpuPerLetter();
  console.log(
    `a letter in ${place}, page's CPU: ${cpu.toFixed(1)} ms (aim: ${FRAME.toFixed(1)}); in the composer: ${floor.toFixed(1)} ms`,
  );
  expect(cpu, place).toBeLessThan(MAY_TAKE * floor);
}

beforeAll(async () => {
  client = await startPaired(agents => {
    workday(agents);
    const { models } = agents.core.state;
    models.push(...Array.from({ length: MODELS }, idOf).map(id => ({ ...models[0]!, id, name: id })));
  });
  client.box.answer('opencode:discover-models', () => ({
    ok: true as const,
    models: Array.from({ length: MODELS }, idOf).map(id => ({ id })),
  }));
  // One in which nothing moves.
  await show(client.page, 'Landing page copy');
  await promptField(client.page).focus();
  floor = await cpuPerLetter();
});
afterAll(() => client.stop());

test('the model menu', async () => {
  const { page } = client;
  await page.getByTitle('Pick model for next prompt').filter({ visible: true }).click();
  await page.getByLabel('Search models').focus();
  await judgeLetters('the model menu');
  await page.keyboard.press('Escape');
});

test("an endpoint's checklist", async () => {
  const { page } = client;
  await page.getByRole('button', { name: 'Settings…' }).click();
  await page.getByRole('tab', { name: 'Accounts' }).click();
  await page.getByLabel('Name', { exact: true }).fill('Lab');
  await page.getByLabel('Base URL').fill('https://new.example.com/v1');
  await page.getByLabel('API key (optional)').fill('sk-lab');
  await page.keyboard.press('Enter');
  await page.getByLabel('Filter models').focus();
  await judgeLetters("an endpoint's checklist");
});
