/** A desktop of its own for a test: a display, a window manager, a session bus, and real keys. */
import { type ChildProcess, execFile, spawn } from 'node:child_process';
import { once } from 'node:events';
import { promisify } from 'node:util';
import { vi } from 'vitest';
import { findOnPath } from '../../src/desktop/chromium/find-browser.mjs';
import type { Home } from './desktop.ts';

export const canHaveScreen = ['Xvfb', 'openbox', 'xdotool', 'xprop', 'xmessage', 'dbus-daemon'].every(name =>
  findOnPath(name),
);

/** Clients of this home open on it from now on. */
export async function startScreen({ env, folder }: Home) {
  const started: ChildProcess[] = [];
  const start = (program: string, args = '') => {
    const child = spawn(program, args.split(' ').filter(Boolean), {
      env,
      stdio: ['ignore', 'pipe', 'ignore'],
    });
    started.unshift(child);
    return child;
  };
  const firstLine = async ({ stdout }: ChildProcess) => String((await once(stdout!, 'data'))[0]).trim();
  const run = async (program: string, ...args: string[]) =>
    (await promisify(execFile)(program, args, { env })).stdout.trim();

  env.BRELO_HEADLESS = '';
  env.DISPLAY = `:${await firstLine(start('Xvfb', '-displayfd 1 -noreset -screen 0 1600x1000x24'))}`;
  const bus = `--session --nofork --print-address --address=unix:path=${folder}/bus`;
  env.DBUS_SESSION_BUS_ADDRESS = await firstLine(start('dbus-daemon', bus));
  start('openbox');
  await vi.waitFor(() => run('xdotool', 'get_num_desktops'), 40_000);
  return {
    run,
    xdotool: (words: string) => run('xdotool', ...words.split(' ')),
    /** Menus and dialogs are windows too. */
    countWindows: async () =>
      (await run('xdotool', 'search', '--onlyvisible', '--name', '')).split('\n').length,
    stop: () => {
      for (const child of started) child.kill();
    },
  };
}
