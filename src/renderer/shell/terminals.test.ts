import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { installFake } from '../../../test/support/fake-api.ts';
import { projectWindow } from '../../../test/support/projects.ts';
import type { Project } from '../../shared/workspace.ts';
import { terminalNote } from '../files/terminal-owners.ts';
import { memoryStorage, replacePageStorage } from '../foundation/page-storage.ts';
import type { SessionMode } from '../foundation/preferences.ts';
import { useStore } from '../foundation/store/store.ts';
import { windowAt } from '../rules/place.ts';
import { Terminals } from './terminals.ts';

let terminals: Terminals;
let stop: () => void;
let killed: string[];

/** "app 0a 1": a project with a chat and a bare terminal. */
const list = (text: string): Project => {
  const [tmuxSession = '', ...windows] = text.split(' ');
  return {
    tmuxSession,
    defaultCwd: '/src',
    windows: windows.map(each => projectWindow(Number.parseInt(each, 10), each.replace(/\d+/, '') || null)),
  };
};
const tell = (...projects: string[]) => useStore.getState().applyProjects(projects.map(list));
const show = (project: string, window: number, mode: SessionMode = 'terminal') =>
  terminals.show(windowAt(useStore.getState().projects, { project, window })!, mode);
const spaced = (name: string) => name.replaceAll('\0', ' ');
const mounted = () =>
  [...terminals.mounts.getState()].map(
    ([name, { owner, tmuxTarget }]) => `${spaced(name)} of ${tmuxTarget ?? owner}`,
  );
const restart = () => {
  stop();
  terminals = new Terminals();
  stop = terminals.start();
};

beforeEach(() => {
  killed = [];
  installFake({ ptyKill: async name => void killed.push(spaced(name)) });
  replacePageStorage(memoryStorage());
  useStore.setState(useStore.getInitialState(), true);
  stop = () => {};
  restart();
  tell('app 0a 1b 2');
});
afterEach(() => stop());

/** Lets the time pass after which what has gone is ended. */
function passes(happening: () => void) {
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  happening();
  vi.advanceTimersByTime(10_000);
  vi.useRealTimers();
}

test('a window has one plain terminal and one for each agent, in the order they were shown', () => {
  show('app', 0);
  show('app', 0, 'tui:claude');
  show('app', 0, 'chat');
  show('app', 2);
  const before = terminals.mounts.getState();
  show('app', 0);
  expect(terminals.mounts.getState()).toBe(before);
  expect(mounted()).toEqual(['a terminal of a', 'a claude of a', 'app/2 terminal of app:2']);
});

test('a terminal goes along with its window, through a restart too, and ends with it', async () => {
  show('app', 1);
  show('app', 1, 'tui:claude');
  tell('shop 0b 1c');
  restart();
  show('shop', 0);
  expect(mounted()).toEqual(['b terminal of b']);
  passes(() => tell('shop 1c'));
  expect(mounted()).toEqual([]);
  await expect.poll(() => killed).toEqual(['b terminal', 'b claude']);
  tell('shop 0d 1c');
  show('shop', 0);
  expect(mounted()).toEqual(['d terminal of d']);
});

test('a cleared session leaves its terminal to the next, and has another when it is opened again', () => {
  show('app', 1);
  tell('app 0a 1x 2');
  show('app', 1);
  expect(mounted()).toEqual(['b terminal of x']);
  tell('app 0a 1x 2 3b');
  show('app', 3);
  expect(mounted()).toEqual(['b terminal of x', expect.stringMatching(/^b again\S+ terminal of b$/)]);
  expect(killed).toEqual([]);
});

test('a look at a window of the multiplexer ends where the window has gone', async () => {
  show('app', 2);
  passes(() => tell('shop 0a 1b 2'));
  await expect.poll(() => killed).toEqual(['app/2 terminal']);
  show('shop', 2);
  expect(mounted()).toEqual(['shop/2 terminal of shop:2']);
});

test('a window that one list leaves out has its terminal again', async () => {
  show('app', 1);
  passes(() => {
    tell('app 0a 2');
    tell('app 0a 1b 2');
    show('app', 1);
  });
  await new Promise(resolve => setTimeout(resolve, 50));
  expect([killed, mounted()]).toEqual([[], ['b terminal of b']]);
});

test('a terminal is still there when its window is the last to be back after a long reboot', async () => {
  tell('app 0a 1b 2c');
  show('app', 1);
  vi.useFakeTimers();
  for (const projects of [[], ['app 0a'], ['app 0a 2c'], ['app 0a 1b 2c']]) {
    tell(...projects);
    vi.advanceTimersByTime(8000);
  }
  vi.useRealTimers();
  await new Promise(resolve => setTimeout(resolve, 50));
  expect([killed, mounted()]).toEqual([[], ['b terminal of b']]);
});

test('who forgets the box ends nothing on it, and knows none of its terminals on the next', async () => {
  show('app', 1);
  passes(() => useStore.getState().forgetSync());
  tell('app 0a 1b 2');
  expect(terminalNote('b')).toBe(' Its terminal ends too.');
  passes(() => useStore.getState().clearPairing());
  await new Promise(resolve => setTimeout(resolve, 50));
  expect(killed).toEqual([]);
  restart();
  tell('app 0a 1b 2');
  expect(terminalNote('b')).toBe('');
});

test('looks at the multiplexer end when its numbers may have changed, and not when a chat comes or goes', () => {
  tell('app 0a 1 2 3b');
  show('app', 2);
  const before = mounted();
  for (const list of ['app 0a 1 2', 'app 0a 1 2 3c', 'app 0a 1 2 3d', 'app 0a 1 2 3d 4']) tell(list);
  expect(mounted()).toEqual(before);
  tell('app 0a 1 2 3d');
  expect(mounted()).toEqual([]);
  show('app', 2);
  expect(mounted()).toEqual([expect.stringMatching(/^app\/2 again\S+ terminal of app:2$/)]);
});

test('a terminal that the box didn’t hear of is ended another time', async () => {
  show('app', 1);
  installFake({ ptyKill: () => Promise.reject(new Error('offline')) });
  passes(() => tell('app 0a 2'));
  await new Promise(resolve => setTimeout(resolve, 50));
  installFake({ ptyKill: async name => void killed.push(spaced(name)) });
  passes(restart);
  await expect.poll(() => killed).toEqual(['b terminal']);
});
