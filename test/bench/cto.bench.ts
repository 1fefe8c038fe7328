/** The CTO's panel is always mounted. Three windows of 500 sessions show, in the same seconds, what that costs. */
import { cpSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { Fixture } from '../box/box.ts';
import { busyCto } from '../box/cto-desk.ts';
import { manySessions } from '../box/fixtures.ts';
import { dist } from '../support/desktop.ts';
import { startPaired } from '../support/paired.ts';
import { cpuOf, cpuPerFrame } from './measure.ts';
import { ask, LINE, type Paired, show } from './reading.ts';

/** Of the floor: two windows that do the same differ by nearly so much. */
const MAY_TAKE = 1.15;
const STATUS_FRAMES = 200;

const withBusyCto: Fixture = agents => {
  manySessions(500)(agents);
  // Takes the first session in insertion order, so the sessions must have been made before this
  // line.
  const [blocked] = agents.core.state.sessions.values();
  busyCto(agents.core, blocked!);
};

const WITHOUT_PANEL = 'without-cto';

/** The floor: a copy of the client whose panel draws nothing. */
function buildWithoutPanel(): string {
  for (const part of ['host', 'page']) {
    cpSync(join(dist, part), join(dist, WITHOUT_PANEL, part), { recursive: true });
  }
  const assets = join(dist, WITHOUT_PANEL, 'page/assets');
  // The bundle's name has a variable part, so it is looked up by pattern. The stub then overwrites
  // it under the same name, and whatever imports the panel still finds its `CtoPanel` export.
  const panel = readdirSync(assets).find(name => /^cto-panel-.+\.js$/.test(name))!;
  writeFileSync(join(assets, panel), 'export const CtoPanel = () => null;');
  return `${WITHOUT_PANEL}/host/main.js`;
}

/**
 * The order is fixed: first the floor, then the panel never opened, then the panel opened and left
 * at work. The setup and `compare` pick clients by these positions.
 */
const clients: Paired[] = [];

beforeAll(async () => {
  for (const options of [{ program: buildWithoutPanel() }, {}, {}]) {
    clients.push(await startPaired(withBusyCto, 1, options));
  }
  const { page, box } = clients[2]!;
  await page.getByRole('button', { name: 'Open the CTO overview' }).click();
  // The reply stops at the hold after its first line, until the last test releases it. The long
  // remainder is what the panel writes during that test.
  box.script([{ say: LINE }, { hold: 'cto' }, { say: `${LINE}\n\n`.repeat(200), perSecond: 20 }]);
  await page.getByLabel('Message the CTO').fill('How are we doing?');
  await page.keyboard.press('Enter');
  await page.getByText(LINE).first().waitFor();
  await Promise.all(clients.map(each => show(each.page, 'Session 2')));
  // The panel opens its conversation also unseen.
  const polls = ({ box }: Paired) => box.calls.some(({ channel }) => channel === 'cto:conversation-state');
  // Proves the setup before anything is measured: the stubbed client has never asked for the
  // conversation, while both real panels have, even the unopened one.
  await vi.waitFor(() => expect(clients.map(polls)).toEqual([false, true, true]), 30_000);
});

afterAll(async () => {
  await Promise.all(clients.map(client => client.stop()));
  // Comes after the stops, because the first client runs from this folder.
  rmSync(join(dist, WITHOUT_PANEL), { recursive: true });
});

async function compare(name: string, cost: (client: Paired) => Promise<number>) {
  // All clients are measured at the same time, so that a busy machine weighs on each of them
  // alike.
  const costs = await Promise.all(clients.map(cost));
  const [floor, unopened, left] = costs.map(ms => `${ms.toFixed(2)} ms`);
  console.log(
    `${name}, CPU: ${unopened} with the panel never opened, ${left} with it left at work; without it: ${floor}`,
  );
  // With a floor of 2.00 ms, both others must stay below 2.30 ms.
  expect(Math.max(...costs), name).toBeLessThan(MAY_TAKE * costs[0]!);
}

test('it adds nothing to a status frame', () =>
  compare('status frame over 500 sessions', async ({ page, box }) => {
    // Ten sessions take turns over 200 frames, so each is switched 20 times and ends in the state
    // it started from.
    const inSight = [...box.state.sessions.values()].slice(2, 12);
    const cpu = await cpuOf(page, async () => {
      for (let frame = 0; frame < STATUS_FRAMES; frame += 1) {
        const session = inSight[frame % inSight.length]!;
        session.running = !session.running;
        box.core.stream(session.id, 'running', { running: session.running });
        box.core.tellWindows();
        // Spaces the frames out; 200 of them take at least ten seconds.
        await sleep(50);
      }
    });
    return cpu / STATUS_FRAMES;
  }));

test('nor, while it writes, to the streaming frame of another chat', async () => {
  // Released only now, so the status test before it ran with the reply on hold. From here the
  // third client's panel writes while each client streams an answer in the chat on show.
  clients[2]!.box.release('cto');
  await Promise.all(clients.map(client => ask(client)));
  await compare('streaming frame of another chat', ({ page }) => cpuPerFrame(page, 600));
});
