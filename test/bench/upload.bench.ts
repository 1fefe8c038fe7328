/** A large upload from the client, beside the same from a plain page of the same browser. */
import { rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { startBox } from '../box/box.ts';
import { workday } from '../box/fixtures.ts';
import { peakMegabytes, startEmpty, startUnwatched } from './unwatched.ts';

const BYTES = 50_000_000;
const PATH = join(tmpdir(), `brelo-upload-${process.pid}`);

// One file serves the three cases below, and afterAll removes it once they are through. Its name
// carries the process id, so two runs at the same time don't write over each other.
beforeAll(() => writeFileSync(PATH, Buffer.alloc(BYTES, 65)));
afterAll(() => rmSync(PATH));

type Window = Pick<Awaited<ReturnType<typeof startUnwatched>>, 'send' | 'evaluate'>;

/** The median of three. `upload` is the page's way to upload `file`. */
async function timeOf({ send, evaluate }: Window, upload: string, isOnDisk: boolean): Promise<number> {
  // Added at the end of the html element, behind the body, which is where the lookup below expects
  // it. Its id makes it reachable as the global `picker` in the page's script.
  await evaluate(`document.documentElement.insertAdjacentHTML('beforeend', '<input id=picker type=file>')`);
  // Depth 2 reaches from the document through html to html's own children. The last child of the
  // last child is then the input just added.
  const { root } = await send('DOM.getDocument', { depth: 2 });
  const { backendNodeId } = root.children.at(-1).children.at(-1);
  await send('DOM.setFileInputFiles', { backendNodeId, files: [PATH] });
  // The copy into memory is made before the clock starts, so those cases time the upload without
  // the reading of the file.
  const times = (await evaluate(`(async () => {
    const [picked] = picker.files;
    const file = ${isOnDisk} ? picked : new File([await picked.arrayBuffer()], 'a');
    const times = [];
    while (times.length < 3) {
      const start = performance.now();
      await ${upload};
      times.push(performance.now() - start);
    }
    return times;
  })()`)) as number[];
  // Sorted as numbers, the middle one stays: 900, 700 and 800 ms give 800, so one slow run doesn't
  // count.
  return times.sort((a, b) => a - b)[1]!;
}

test.runIf(process.platform === 'linux').each([
  ['from disk to a box that needs our headers', true, false],
  ['from memory to a box that lets other origins in', false, true],
  ['from memory to a box that needs our headers', false, false],
])('50 MB %s', async (kind, isOnDisk, crossOrigin) => {
  const box = await startBox({ fixture: workday, crossOrigin });
  const [client, plain] = await Promise.all([startUnwatched(box), startEmpty()]);
  try {
    await plain.session.send('Page.navigate', { url: `${box.url}/auth/` });
    // On a page without a port in its address `location.port` is an empty string, so a blank page
    // that is already complete doesn't end the wait.
    await vi.waitUntil(() => plain.evaluate('location.port && document.readyState === "complete"'), 30_000);
    const request = `method: 'POST', headers: { authorization: 'Bearer ${box.pair().boxToken}', 'x-filename': 'a' }`;
    // `send` is handed on apart from its session, so it is bound to keep its `this`.
    const floor = await timeOf(
      { ...plain, send: plain.session.send.bind(plain.session) as Window['send'] },
      `fetch('/api/upload?session=a', { ${request}, body: file })`,
      isOnDisk,
    );
    // Read after the plain page's uploads and before the client's, as the base for the growth.
    const before = peakMegabytes(client.pid);
    const ms = await timeOf(
      client,
      `api.uploadBuffer({ projectName: 'a', filename: 'a', buffer: file })`,
      isOnDisk,
    );
    // Three uploads by the plain page and three by the client must all have arrived at full
    // length.
    expect([...box.state.files.values()].filter(({ length }) => length === BYTES)).toHaveLength(6);
    const after = peakMegabytes(client.pid);
    const host = `the host grew from ${before.toFixed(0)} to ${after.toFixed(0)} MB`;
    console.log(
      `50 MB ${kind}: ${ms.toFixed(0)} ms, a plain page ${floor.toFixed(0)} ms (aim: twice that); ${host}`,
    );
    // With 300 MB before, the peak must stay below 360.
    expect(after, 'the file stays with the browser').toBeLessThan(1.2 * before);
  } finally {
    await Promise.all([client, plain, box].map(part => part.stop()));
  }
});
