/** What a paired client uses while its user does nothing, beside an empty window in the same seconds. */
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, onTestFinished, test, vi } from 'vitest';
import { startBox } from '../box/box.ts';
import { addProject } from '../box/fixtures.ts';
import type { Step } from '../box/script.ts';
import { startEmpty, startUnwatched, threadsOf } from './unwatched.ts';

/** A browser has chores of its own after its start. */
const SETTLE_S = 30;
/** Everything that is done by the clock happens in this time. */
const WATCH_S = 30;

/**
 * Reads the counters of each thread twice, 30 seconds apart, and adds up the differences. A thread
 * that started in between counts from zero; one that ended is missing from the second reading and
 * adds nothing.
 */
async function useOf(pid: number) {
  const before = threadsOf(pid);
  await sleep(WATCH_S * 1000);
  let [cpuMs, wakeUps] = [0, 0];
  for (const [thread, now] of threadsOf(pid)) {
    cpuMs += now.cpuMs - (before.get(thread)?.cpuMs ?? 0);
    wakeUps += now.wakeUps - (before.get(thread)?.wakeUps ?? 0);
  }
  // Zero would look like a perfect result, but a living browser does wake up, so it can only mean
  // that nothing was measured.
  expect(wakeUps).toBeGreaterThan(0);
  // Milliseconds per second, divided by ten, are per cent: 300 ms in 30 s are 10 ms a second, or
  // 1.00 %. In the same way 600 wake-ups become 20 a second.
  return `${(cpuMs / WATCH_S / 10).toFixed(2)} % of a core, ${(wakeUps / WATCH_S).toFixed(0)} wake-ups a second`;
}

/** Its user has put it away: nothing draws. */
async function minimise({
  send,
  evaluate,
}: Pick<Awaited<ReturnType<typeof startUnwatched>>, 'send' | 'evaluate'>) {
  const { windowId } = await send('Browser.getWindowForTarget');
  await send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'minimized' } });
  // The page learns of its new state some time after the command is answered. Measuring before
  // that would count a window that still draws.
  await expect.poll(() => evaluate('document.visibilityState')).toBe('hidden');
}

/**
 * Each second of the animation has 15 steps, so the dot changes 15 times a second and not with
 * every frame. `void` keeps the animation object from being the value of the expression.
 */
const PULSING_DOT = `document.body.innerHTML = '<p style="width: 7px; height: 7px; background: blue">';
  void document.body.firstChild.animate({ opacity: [1, 0.45] }, { duration: 1000, iterations: Infinity, easing: 'steps(15)' })`;

async function startAfter(steps: Step[]) {
  const box = await startBox({
    fixture: agents => {
      const [session] = addProject(agents, 'shop', 'main', ['Checkout', 'Search']);
      agents.ask(session!, 'Done?', steps);
    },
  });
  // Both start together, so they are of the same age when they are compared.
  const [client, empty] = await Promise.all([startUnwatched(box), startEmpty()]);
  // This also runs when the test fails, so no browser or box outlives it.
  onTestFinished(async () => void (await Promise.all([client, empty, box].map(part => part.stop()))));
  return { box, client, empty };
}

const onLinux = test.runIf(process.platform === 'linux');

onLinux('an idle window', { timeout: 180_000 }, async () => {
  const { box, client, empty } = await startAfter([{ say: 'All done.' }]);
  await sleep(SETTLE_S * 1000);
  // Calls made during the start and the settling lie before this mark and are left out.
  const callsBefore = box.calls.length;
  const [ours, floor] = await Promise.all([useOf(client.pid), useOf(empty.pid)]);
  const calls = box.calls.length - callsBefore;
  console.log(`idle, all processes: ${ours}; an empty window: ${floor}`);

  // What the polls would cost any page. Of the box's own origin, it needs no preflights.
  await empty.session.send('Page.navigate', { url: `${box.url}/api/version` });
  // An interval set in the old page would be lost with it, so the new origin must be there first.
  await vi.waitUntil(async () => (await empty.evaluate('location.origin')) === box.url, 30_000);
  await sleep(5000);
  // Spreads as many requests as the client made evenly over the same time: 10 calls in 30 s give
  // one every 3,000 ms.
  await empty.evaluate(
    `setInterval(() => fetch('').then(reply => reply.text()), ${(WATCH_S * 1000) / calls})`,
  );
  const asking = await useOf(empty.pid);
  console.log(`an empty window that also asks ${calls} times in ${WATCH_S} s (the aim): ${asking}`);
});

onLinux('an idle window, minimised', { timeout: 180_000 }, async () => {
  const { box, client, empty } = await startAfter([{ say: 'All done.' }]);
  const { session, evaluate } = empty;
  // `send` is handed over without its session, so it has to be bound to it first.
  await Promise.all([minimise(client), minimise({ send: session.send.bind(session) as never, evaluate })]);
  await sleep(SETTLE_S * 1000);
  const callsBefore = box.calls.length;
  const [ours, floor] = await Promise.all([useOf(client.pid), useOf(empty.pid)]);
  console.log(`idle, minimised: ${ours} (aim: 0.6 %, 15); an empty window: ${floor}`);
  // The names are compared, not their number, so a failure shows which channels were asked.
  const asked = box.calls.slice(callsBefore).map(({ channel }) => channel);
  // The host tells of an absent user, page or no page.
  expect(asked.filter(channel => !channel.includes('presence'))).toEqual([]);
});

onLinux('a running session, in sight and minimised', { timeout: 180_000 }, async () => {
  const { client, empty } = await startAfter([{ say: 'Nearly.' }, { hold: 'for ever' }]);
  // The settling time begins only when the indicator is in the page, so its first drawing isn't
  // measured.
  await client.until('document.querySelector(".brelo-working-indicator").id');
  await empty.evaluate(PULSING_DOT);
  await sleep(SETTLE_S * 1000);
  const [inSight, floor] = await Promise.all([useOf(client.pid), useOf(empty.pid)]);
  console.log(
    `a running session in sight: ${inSight} (aim: 12 %); an empty window with a pulsing dot: ${floor}`,
  );

  // The session is still held open here, so the same work is measured once in sight and once out
  // of it.
  await minimise(client);
  console.log(`a running session, minimised: ${await useOf(client.pid)} (aim: as when idle)`);
});
