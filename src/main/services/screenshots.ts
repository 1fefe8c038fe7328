/** Notices new screenshots on macOS, on the clipboard and in the folder where the system puts them. */
import { execFile } from 'node:child_process';
import { watch } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { promisify } from 'node:util';
import type { DesktopShell, Stop } from '../../desktop/api.ts';
import { IPC } from '../../shared/channels.ts';
import type { ServiceContext } from '../context.ts';
import { expandTilde } from '../expand-tilde.ts';

const CLIPBOARD_POLL_MS = 500;
/** The mark comes a moment after the file. */
const MARK_DELAY_MS = 300;
const SCREENSHOT_EXTENSIONS = ['png', 'jpg', 'jpeg', 'gif', 'tiff', 'pdf', 'heic'];

/** Runs one of the system's commands and returns what it prints. Rejects when it fails. */
export type RunCommand = (program: string, args: string[]) => Promise<string>;

const execute = promisify(execFile);
const runCommand: RunCommand = async (program, args) => (await execute(program, args)).stdout;

/** `location` is the system's setting, "" when there is none. */
export function resolveScreenshotDir(location: string, home: string): string {
  const chosen = location.trim();
  if (chosen === '') return join(home, 'Desktop');
  return expandTilde(chosen, home).replace(/(?<=.)\/+$/, '');
}

export function isScreenshotCandidate(name: string): boolean {
  const dot = name.lastIndexOf('.');
  return dot >= 0 && SCREENSHOT_EXTENSIONS.includes(name.slice(dot + 1).toLowerCase());
}

/** Kind and size of the clipboard's image, "" without one. Its pixels are not looked at. */
async function clipboardImageFingerprint(clipboard: DesktopShell['clipboard']): Promise<string> {
  const png = await clipboard.readImage();
  if (!png || png.length < 24) return '';
  // A PNG's first chunk holds the width and the height.
  const header = new DataView(png.buffer, png.byteOffset, png.byteLength);
  return `image/png|${header.getUint32(16)}x${header.getUint32(20)}`;
}

function watchClipboard(clipboard: DesktopShell['clipboard'], found: () => void): Stop {
  let stopped = false;
  let timer: NodeJS.Timeout | undefined;
  let lastChange = '';
  let lastImage = '';

  const look = async (): Promise<boolean> => {
    const change = await clipboard.fingerprint();
    if (change === lastChange) return false;
    const image = await clipboardImageFingerprint(clipboard);
    lastChange = change;
    if (image === '' || image === lastImage) return false;
    lastImage = image;
    return true;
  };
  const poll = async (report: boolean) => {
    const isNew = await look().catch(() => false);
    if (stopped) return;
    if (isNew && report) found();
    timer = setTimeout(poll, CLIPBOARD_POLL_MS, true).unref();
  };
  // What lies there already is nothing new.
  poll(false);
  return () => {
    stopped = true;
    clearTimeout(timer);
  };
}

/** The system marks its screenshots. */
const isScreenshotFile = (path: string, run: RunCommand): Promise<boolean> =>
  run('xattr', ['-p', 'com.apple.metadata:kMDItemIsScreenCapture', path]).then(
    () => true,
    () => false,
  );

interface FolderNotices {
  found: (path: string) => void;
  unavailable: (reason: string) => void;
}

function initFileWatcher(home: string, run: RunCommand, { found, unavailable }: FolderNotices): Stop {
  const stopped = new AbortController();
  const examined = new Set<string>();

  const examine = async (folder: string, name: string) => {
    // Writing one file is often several changes.
    if (examined.has(name)) return;
    examined.add(name);
    await new Promise(resolve => setTimeout(resolve, MARK_DELAY_MS).unref());
    examined.delete(name);
    const path = join(folder, name);
    if ((await isScreenshotFile(path, run)) && !stopped.signal.aborted) found(path);
  };

  const start = async () => {
    const location = await run('defaults', ['read', 'com.apple.screencapture', 'location']).catch(() => '');
    const folder = resolveScreenshotDir(location, home);
    const fail = (error: NodeJS.ErrnoException) => {
      if (!stopped.signal.aborted) unavailable(`Can't read ${folder}: ${error.code ?? 'unknown error'}`);
    };
    try {
      await readdir(folder);
      const watcher = watch(folder, { persistent: false, signal: stopped.signal }, (change, name) => {
        if (change === 'rename' && name && isScreenshotCandidate(name)) examine(folder, name);
      });
      watcher.on('error', fail);
    } catch (error) {
      fail(error as NodeJS.ErrnoException);
    }
  };
  start();
  return () => stopped.abort();
}

export function startScreenshotDetector(
  { shell, notify }: Pick<ServiceContext, 'shell' | 'notify'>,
  run: RunCommand = runCommand,
): Stop {
  if (shell.platform !== 'darwin') return () => {};
  let reported = false;
  const stopClipboard = watchClipboard(shell.clipboard, () =>
    notify(IPC.screenshotDetected, { source: 'clipboard' }),
  );
  const stopFolder = initFileWatcher(shell.paths.home, run, {
    found: path => notify(IPC.screenshotDetected, { source: 'file', path }),
    unavailable: reason => {
      if (!reported) notify(IPC.screenshotDetected, { source: 'unavailable', reason });
      reported = true;
    },
  });
  return () => {
    stopClipboard();
    stopFolder();
  };
}
