/*
 * Runs several starts within one process, on sockets below a temporary folder that is new for each
 * test, and checks who becomes the instance and who hands over its link. The starts all name the
 * same user-data path, so on Linux and macOS only the runtime folder decides which of them meet.
 */
import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { takeInstance } from './instance.ts';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'brelo-instance-'));
});
afterEach(() => rmSync(folder, { recursive: true }));

/** Starts this many at once. The winner's own arguments go to nobody. */
async function startTogether(count: number, runtime: string) {
  const given: string[] = [];
  const takers = Array.from({ length: count }, (_, index) =>
    takeInstance('/home/me/brelo', [`link ${index}`], ([link]) => given.push(link!), {
      XDG_RUNTIME_DIR: join(folder, runtime),
    }),
  );
  const winners = (await Promise.all(takers)).filter(instance => instance !== null);
  // A link is pushed before its sender gets null, so the list is complete by now. 19 distinct
  // among 19 received means none was lost or came twice.
  return { winners, given: new Set(given).size, received: given.length };
}

/**
 * A socket is no regular file, hence the test for what isn't a directory.
 */
const filesIn = (runtime: string) =>
  readdirSync(join(folder, runtime), { recursive: true, withFileTypes: true })
    .filter(entry => !entry.isDirectory())
    .map(entry => join(entry.parentPath, entry.name));

test.skipIf(process.platform === 'win32')(
  'of twenty starts one wins and hears of the others, also where an instance has died',
  async () => {
    const expected = { winners: [expect.anything()], given: 19, received: 19 };
    expect(await startTogether(20, 'fresh')).toEqual(expected);

    // What an instance leaves behind: a name at which nobody answers.
    const [left = ''] = filesIn('fresh').map(path => path.replace('fresh', 'used'));
    // A folder open to group or others would make takeInstance throw.
    mkdirSync(dirname(left), { recursive: true, mode: 0o700 });
    // Connecting to a plain file fails, which counts as nobody: the winner takes number 2 after
    // this number 1.
    writeFileSync(left, '');
    expect(await startTogether(20, 'used')).toEqual(expected);
  },
);

test('a start during the end of an instance waits for it and takes its place', async () => {
  const { winners } = await startTogether(1, 'runtime');
  winners[0]?.leave();
  let taken = false;
  const next = startTogether(1, 'runtime').finally(() => {
    taken = true;
  });
  // Long enough for a retry, which comes 50 ms after each refusal.
  await new Promise(resolve => setTimeout(resolve, 100));
  expect(taken).toBe(false);
  winners[0]?.end();
  expect((await next).winners).toHaveLength(1);
});
