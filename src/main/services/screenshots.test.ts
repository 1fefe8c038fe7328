import { existsSync, mkdirSync, mkdtempSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { until } from '../../../test/support/loopback-box.ts';
import { MemoryShell } from '../../../test/support/memory-shell.ts';
import type { Notify } from '../context.ts';
import { isScreenshotCandidate, resolveScreenshotDir, startScreenshotDetector } from './screenshots.ts';

test.each([
  ['', '/Users/ana/Desktop'],
  ['~/Shots/\n', '/Users/ana/Shots'],
  ['~', '/Users/ana'],
  ['/Volumes/Shots//', '/Volumes/Shots'],
  ['/', '/'],
])('the folder for the setting %j', (setting, folder) => {
  expect(resolveScreenshotDir(setting, '/Users/ana')).toBe(folder);
});

test.each([
  ['Shot 1.2.PNG', true],
  ['shot.txt', false],
  ['png', false],
  ['shot.', false],
])('%s may be a screenshot: %s', (name, may) => {
  expect(isScreenshotCandidate(name)).toBe(may);
});

let shell: MemoryShell;
let told: unknown[];
let stop = () => {};
const notify: Notify = (_, payload) => told.push(payload);

/** Files whose name says so carry the system's mark. */
const run = async (program: string, args: string[]): Promise<string> => {
  if (program === 'defaults') return '~/Shots\n';
  const path = args.at(-1) ?? '';
  if (path.includes('Screenshot') && existsSync(path)) return '1';
  throw new Error('no such mark');
};

const png = (width: number, height: number): Uint8Array => {
  const bytes = Buffer.alloc(60);
  bytes.writeUInt32BE(width, 16);
  bytes.writeUInt32BE(height, 20);
  return bytes;
};

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  shell = new MemoryShell(mkdtempSync(join(tmpdir(), 'brelo-shots-')));
  shell.platform = 'darwin';
  told = [];
});
afterEach(() => {
  stop();
  vi.useRealTimers();
  rmSync(shell.paths.home, { recursive: true });
});

test('a marked file is told once, and again under a new name', async () => {
  const folder = join(shell.paths.home, 'Shots');
  const write = (name: string) => writeFileSync(join(folder, name), '');
  const toldOf = (name: string) =>
    until(() => {
      vi.advanceTimersByTime(10);
      return told.some(event => (event as { path: string }).path === join(folder, name));
    });
  mkdirSync(folder);
  stop = startScreenshotDetector({ shell, notify }, run);
  for (let i = 0; vi.getTimerCount() < 2; i++) {
    // The watch is set up behind the scenes: it is there when it sees a file.
    write(`early ${i}.png`);
    await new Promise(resolve => setImmediate(resolve));
  }
  write('holiday.png');
  write('Screenshot 1.png');
  rmSync(join(folder, 'Screenshot 1.png'));
  write('Screenshot 1.png');
  await toldOf('Screenshot 1.png');
  renameSync(join(folder, 'Screenshot 1.png'), join(folder, 'Screenshot 2.png'));
  await toldOf('Screenshot 2.png');
  expect(told).toHaveLength(2);
});

test('a folder that cannot be read is told once; the clipboard is watched all the same', async () => {
  const copy = async (mark: string, image: Uint8Array | null) => {
    shell.clipboardImage = image;
    shell.clipboardMark = mark;
    await vi.advanceTimersByTimeAsync(600);
  };
  shell.clipboardImage = png(1, 1);
  shell.clipboardMark = 'before';
  stop = startScreenshotDetector({ shell, notify }, run);
  await until(() => told.length === 1);
  expect(told).toEqual([
    { source: 'unavailable', reason: `Can't read ${join(shell.paths.home, 'Shots')}: ENOENT` },
  ]);
  await copy('image', png(2, 3));
  await copy('text', null);
  await copy('same image', png(2, 3));
  expect(told.slice(1)).toEqual([{ source: 'clipboard' }]);
});

test('other systems see none of this', async () => {
  shell.platform = 'linux';
  stop = startScreenshotDetector({ shell, notify }, run);
  await vi.advanceTimersByTimeAsync(1_000);
  expect(told).toEqual([]);
});
