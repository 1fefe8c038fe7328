/** What a paired client uses while nothing happens, beside an empty window in the same seconds. */
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { startBox } from '../box/box.ts';
import { addProject } from '../box/fixtures.ts';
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

test.runIf(process.platform === 'linux')('an idle window', async () => {
  const box = await startBox({
    fixture: agents => {
      const [session] = addProject(agents, 'shop', 'main', ['Checkout', 'Search']);
      agents.ask(session!, 'Done?', [{ say: 'All done.' }]);
    },
  });
  const both = await Promise.all([startUnwatched(box), startEmpty()]);
  try {
    await sleep(SETTLE_S * 1000);
    const [client, empty] = await Promise.all(both.map(({ pid }) => useOf(pid)));
    console.log(`idle, all processes: ${client} (aim: 1 %, 50); an empty window: ${empty}`);
  } finally {
    await Promise.all([...both, box].map(part => part.stop()));
  }
});
