/** What a paired client uses while its user does nothing, beside an empty window in the same seconds. */
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, onTestFinished, test } from 'vitest';
import { startBox } from '../box/box.ts';
import { addProject } from '../box/fixtures.ts';
import type { Step } from '../box/script.ts';
import { startEmpty, startUnwatched, threadsOf } from './unwatched.ts';

/** A browser has chores of its own after its start. */
const SETTLE_S = 30;
/** Everything that is done by the clock happens in this time. */
const WATCH_S = 30;

async function useOf(pid: number) {
  const before = threadsOf(pid);
  await sleep(WATCH_S * 1000);
  let [cpuMs, wakeUps] = [0, 0];
  for (const [thread, now] of threadsOf(pid)) {
    cpuMs += now.cpuMs - (before.get(thread)?.cpuMs ?? 0);
    wakeUps += now.wakeUps - (before.get(thread)?.wakeUps ?? 0);
  }
  expect(wakeUps).toBeGreaterThan(0);
  return `${(cpuMs / WATCH_S / 10).toFixed(2)} % of a core, ${(wakeUps / WATCH_S).toFixed(0)} wake-ups a second`;
}

const PULSING_DOT = `document.body.innerHTML = '<p style="width: 7px; height: 7px; background: blue">';
  void document.body.firstChild.animate({ opacity: [1, 0.45] }, { duration: 1000, iterations: Infinity, easing: 'steps(15)' })`;

async function startAfter(steps: Step[]) {
  const box = await startBox({
    fixture: agents => {
      const [session] = addProject(agents, 'shop', 'main', ['Checkout', 'Search']);
      agents.ask(session!, 'Done?', steps);
    },
  });
  const [client, empty] = await Promise.all([startUnwatched(box), startEmpty()]);
  onTestFinished(async () => void (await Promise.all([client, empty, box].map(part => part.stop()))));
  return { client, empty };
}

const onLinux = test.runIf(process.platform === 'linux');

onLinux('an idle window', async () => {
  const { client, empty } = await startAfter([{ say: 'All done.' }]);
  await sleep(SETTLE_S * 1000);
  const [ours, floor] = await Promise.all([useOf(client.pid), useOf(empty.pid)]);
  console.log(`idle, all processes: ${ours} (aim: 1 %, 50); an empty window: ${floor}`);
});

onLinux('a running session, in sight and minimised', { timeout: 180_000 }, async () => {
  const { client, empty } = await startAfter([{ say: 'Nearly.' }, { hold: 'for ever' }]);
  await client.until('document.querySelector(".brelo-working-indicator").id');
  await empty.evaluate(PULSING_DOT);
  await sleep(SETTLE_S * 1000);
  const [inSight, floor] = await Promise.all([useOf(client.pid), useOf(empty.pid)]);
  console.log(
    `a running session in sight: ${inSight} (aim: 12 %); an empty window with a pulsing dot: ${floor}`,
  );

  const { windowId } = await client.send('Browser.getWindowForTarget');
  await client.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'minimized' } });
  await expect.poll(() => client.evaluate('document.visibilityState')).toBe('hidden');
  console.log(`a running session, minimised: ${await useOf(client.pid)} (aim: as when idle)`);
});
