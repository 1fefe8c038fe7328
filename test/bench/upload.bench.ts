/** A large upload from the client, beside the same from a plain page of the same browser. */
import { expect, test } from 'vitest';
import { startBox } from '../box/box.ts';
import { workday } from '../box/fixtures.ts';
import { type Evaluate, peakMegabytes, startEmpty, startUnwatched } from './unwatched.ts';

const BYTES = 50_000_000;

/** The median of three. `send` is the page's way to upload `file`. */
async function timeOf(evaluate: Evaluate, send: string): Promise<number> {
  const times = (await evaluate(`(async () => {
    const file = new Blob([new Uint8Array(${BYTES}).fill(65)]);
    const times = [];
    while (times.length < 3) {
      const start = performance.now();
      await ${send};
      times.push(performance.now() - start);
    }
    return times;
  })()`)) as number[];
  return times.sort((a, b) => a - b)[1]!;
}

test.runIf(process.platform === 'linux').each([
  ['lets other origins in', true],
  ['needs our headers', false],
])('50 MB to a box that %s', async (kind, crossOrigin) => {
  const box = await startBox({ fixture: workday, crossOrigin });
  const [client, plain] = await Promise.all([startUnwatched(box), startEmpty()]);
  try {
    await plain.session.send('Page.navigate', { url: `${box.url}/auth/` });
    const request = `method: 'POST', headers: { authorization: 'Bearer ${box.pair().boxToken}', 'x-filename': 'a' }`;
    const floor = await timeOf(plain.evaluate, `fetch('/api/upload?session=a', { ${request}, body: file })`);
    const before = peakMegabytes(client.pid);
    const ms = await timeOf(
      client.evaluate,
      `api.uploadBuffer({ projectName: 'a', filename: 'a', buffer: file })`,
    );
    expect([...box.state.files.values()].filter(({ length }) => length === BYTES)).toHaveLength(6);
    const host = `the host grew from ${before.toFixed(0)} to ${peakMegabytes(client.pid).toFixed(0)} MB`;
    console.log(
      `50 MB to a box that ${kind}: ${ms.toFixed(0)} ms, a plain page ${floor.toFixed(0)} ms; ${host}`,
    );
  } finally {
    await Promise.all([client, plain, box].map(part => part.stop()));
  }
});
