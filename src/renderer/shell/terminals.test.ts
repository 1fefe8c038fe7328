/*
 * Runs `Terminals` against a fake box and the real store, and checks which terminals are mounted
 * and which the box is told to end. Each test tells lists of projects, shows windows and then
 * reads `mounted()` and `killed`. Ending comes late, after a wait and a lazy import, so tests that
 * look for it go through `passes` or `settled`. Tests of closing use the client's own
 * `closeSession`, since a session missing from a list isn't the same as one the user closed.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { installFake } from '../../../test/support/fake-api.ts';
import { projectWindow } from '../../../test/support/projects.ts';
import type { CloseReply } from '../../shared/box-calls.ts';
import type { Project } from '../../shared/workspace.ts';
import { terminalNote } from '../files/terminal-owners.ts';
import { boxApi } from '../foundation/api.ts';
import { closeSession } from '../foundation/change-sessions.ts';
import { memoryStorage, replacePageStorage } from '../foundation/page-storage.ts';
import type { SessionMode } from '../foundation/preferences.ts';
import { useStore } from '../foundation/store/store.ts';
import { windowAt } from '../rules/place.ts';
import { Terminals } from './terminals.ts';

let terminals: Terminals;
let stop: () => void;
/**
 * The names that reached the box's `ptyKill`, in the order of the calls.
 */
let killed: string[];

/** "app 0a 1": a project with a chat and a bare terminal. */
const list = (text: string): Project => {
  // Each word after the name is a window: "1b" gives number 1 and session "b", while "2" leaves an
  // empty text after its digits, which becomes null for a bare terminal.
  const [tmuxSession = '', ...windows] = text.split(' ');
  return {
    tmuxSession,
    defaultCwd: '/src',
    windows: windows.map(each => projectWindow(Number.parseInt(each, 10), each.replace(/\d+/, '') || null)),
  };
};
/**
 * Tells the whole list, so a project or window left out counts as gone.
 */
const tell = (...projects: string[]) => useStore.getState().applyProjects(projects.map(list));
/**
 * Looks the window up by its number in the store's present list, so the list that holds it has to
 * be told first.
 */
const show = (project: string, window: number, mode: SessionMode = 'terminal') =>
  terminals.show(windowAt(useStore.getState().projects, { project, window })!, mode);
/**
 * The parts of a name are joined by a NUL character, shown here as a space to keep the
 * expectations readable.
 */
const spaced = (name: string) => name.replaceAll('\0', ' ');
/**
 * Gives name and target in the order of mounting. A look at a bare window has a `tmuxTarget`, as
 * in "app/2 terminal of app:2"; a session's terminal shows its owner, as in "a terminal of a".
 */
const mounted = () =>
  [...terminals.mounts.getState()].map(
    ([name, { owner, tmuxTarget }]) => `${spaced(name)} of ${tmuxTarget ?? owner}`,
  );
/**
 * Replaces the instance but leaves the store and the page storage as they are.
 */
const restart = () => {
  stop();
  terminals = new Terminals();
  stop = terminals.start();
};

// The order counts: the fake, the storage and the store are fresh before an instance is made, and
// the first list comes once it is running. `stop` is emptied because `restart` calls it first.
beforeEach(() => {
  killed = [];
  // A list is told as soon as it changes, so that a reading of it brings nothing new.
  installFake({ ptyKill: async name => void killed.push(spaced(name)), configGet: async () => ({}) });
  replacePageStorage(memoryStorage());
  useStore.setState(useStore.getInitialState(), true);
  stop = () => {};
  restart();
  tell('app 0a 1b 2');
});
afterEach(() => stop());

/** Until the box has been told what is to end: the code for that is loaded late. */
async function settled() {
  // Real timers come first, or the timeout below would never fire. The import waits for the same
  // module that the code loads late, and the timeout lets the callbacks after it run.
  vi.useRealTimers();
  await import('../files/terminal/pty-queue.ts');
  await new Promise(resolve => setTimeout(resolve));
}

/** Lets the time pass after which what has gone is ended. */
async function passes(happening: () => unknown) {
  // The clock is faked before anything happens, so that the timers it sets are the ones moved on
  // by 10 seconds.
  vi.useFakeTimers();
  await happening();
  vi.advanceTimersByTime(10_000);
  await settled();
}

/** At the user's word. Then the box lists these. */
async function close(windowIndex: number | undefined, answer: CloseReply | Error, ...projects: string[]) {
  // The new list arrives before the answer or the error does, so `closeSession` gets its reply
  // with the store already changed.
  const sessionsClose = async () => {
    tell(...projects);
    if (answer instanceof Error) throw answer;
    return answer;
  };
  // Spreads the fake in use, so `ptyKill` goes on recording.
  installFake({ ...boxApi(), sessionsClose });
  // Window 1 holds session "b" in the first list, and these tests close no other single window.
  // Without a number the whole project is closed.
  const expect = windowIndex === 1 ? { opencodeSessionId: 'b', worktreePath: null } : undefined;
  await closeSession({ project: 'app', windowIndex, expect }).catch(() => {});
}

test('a window has one plain terminal and one for each agent, in the order they were shown', () => {
  show('app', 0);
  show('app', 0, 'tui:claude');
  show('app', 0, 'chat');
  show('app', 2);
  const before = terminals.mounts.getState();
  show('app', 0);
  // The same object and not just an equal one: showing what is already mounted must not change the
  // state.
  expect(terminals.mounts.getState()).toBe(before);
  expect(mounted()).toEqual(['a terminal of a', 'a claude of a', 'app/2 terminal of app:2']);
});

test('a terminal goes along with its window, through a restart too, and ends when that is closed', async () => {
  show('app', 1);
  show('app', 1, 'tui:claude');
  // Session "b" moves from window 1 of "app" to window 0 of "shop", and after the restart it is
  // back in "app".
  tell('shop 0b 1c');
  restart();
  tell('app 1b 2c');
  show('app', 1);
  expect(mounted()).toEqual(['b terminal of b']);
  await passes(() => close(1, { ok: true }, 'app 2c'));
  // The agent's terminal wasn't shown again after the restart, yet it ends along with the plain
  // one.
  expect([killed, mounted()]).toEqual([['b terminal', 'b claude'], []]);
  tell('app 1d 2c');
  show('app', 1);
  expect(mounted()).toEqual(['d terminal of d']);
});

// The columns are the title, the names to end, the window to close, the answer, and the list told
// with it. In the second and fourth rows "b" is missing from the same list after an error, but
// only the HTTP one counts as a close.
test.each<[string, string[], ...Parameters<typeof close>]>([
  ['is closed with its project', ['a terminal', 'b terminal'], undefined, { ok: true }, 'shop 0c'],
  ['was closed although no answer came', ['b terminal'], 1, new Error('HTTP 502'), 'app 0a 2'],
  ['stays, and is closed elsewhere', [], 1, { ok: false, error: 'not now' }, 'app 0a 2'],
  ['the box fails to close, and leaves out', [], 1, new Error('no answer from tmux'), 'app 0a 2'],
  ['the box lists all the same', [], 1, { ok: true }, 'app 0a 1b 2'],
])('of a session that %s, these end: %o', async (_, ended, ...closing) => {
  show('app', 0);
  show('app', 1);
  await passes(() => close(...closing));
  expect(killed).toEqual(ended);
});

test('a cleared session leaves its terminal to the next, and has another when it is opened again', () => {
  show('app', 1);
  // "x" takes the place of "b" in window 1. The terminal keeps its name and changes its owner, so
  // "b" needs another name when it turns up in window 3.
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
  await passes(() => tell('shop 0a 1b 2'));
  expect(killed).toEqual(['app/2 terminal']);
  show('shop', 2);
  expect(mounted()).toEqual(['shop/2 terminal of shop:2']);
});

test('no list ends a program: when its session is listed again, it is there', async () => {
  show('app', 1);
  // Each list gets the full 10 seconds, so "b" is missing far longer than an ending takes.
  for (const projects of [['app 0a 2'], [], ['app 0a']]) await passes(() => tell(...projects));
  restart();
  await passes(() => tell('app 0a 2 3b'));
  show('app', 3);
  expect([killed, mounted()]).toEqual([[], ['b terminal of b']]);
});

// The plain name was ended with the close, so the reopened chat gets an "again" name. One entry in
// `killed` shows that neither the short list nor the restart ended the new program.
test('a chat that was closed and is open again keeps its new program through a short list and a restart', async () => {
  show('app', 1);
  await close(1, { ok: true }, 'app 0a 2');
  tell('app 0a 1b 2');
  show('app', 1);
  tell('app 0a 2');
  await passes(restart);
  tell('app 0a 1b 2');
  show('app', 1);
  expect(killed).toEqual(['b terminal']);
  expect(mounted()).toEqual([expect.stringMatching(/^b again\S+ terminal of b$/)]);
});

test('a terminal is still there when its window is the last to be back after a long reboot', async () => {
  tell('app 0a 1b 2c');
  show('app', 1);
  vi.useFakeTimers();
  // Each step of 8 seconds is shorter than the 10 that `passes` allows, but "b" is away for three
  // of them, 24 in all.
  for (const projects of [[], ['app 0a'], ['app 0a 2c'], ['app 0a 1b 2c']]) {
    tell(...projects);
    vi.advanceTimersByTime(8000);
  }
  await settled();
  expect([killed, mounted()]).toEqual([[], ['b terminal of b']]);
});

// After `forgetSync` the terminal of "b" is still known once the list is back. After
// `clearPairing` and a restart it isn't. Neither sends an ending to the box.
test('who forgets the box ends nothing on it, and knows none of its terminals on the next', async () => {
  show('app', 1);
  await passes(() => useStore.getState().forgetSync());
  tell('app 0a 1b 2');
  expect(terminalNote('b')).toBe(' Its terminal ends too.');
  await passes(() => useStore.getState().clearPairing());
  expect(killed).toEqual([]);
  restart();
  tell('app 0a 1b 2');
  expect(terminalNote('b')).toBe('');
});

test('looks at the multiplexer end when its numbers may have changed, and not when a chat comes or goes', () => {
  tell('app 0a 1 2 3b');
  show('app', 2);
  const before = mounted();
  // Sessions come, go and change in window 3, and a bare window 4 is added: the look stays. It
  // ends below when that bare window goes. The loop's `list` hides the helper of that name only
  // here; `tell` still uses the helper.
  for (const list of ['app 0a 1 2', 'app 0a 1 2 3c', 'app 0a 1 2 3d', 'app 0a 1 2 3d 4']) tell(list);
  expect(mounted()).toEqual(before);
  tell('app 0a 1 2 3d');
  expect(mounted()).toEqual([]);
  show('app', 2);
  expect(mounted()).toEqual([expect.stringMatching(/^app\/2 again\S+ terminal of app:2$/)]);
});

// With 10 seconds the ending is tried and rejected; with 0 the wait isn't over before the restart.
// Both must leave enough behind for the next instance to end the terminal, and just once.
test.each([
  ['the box didn’t hear of it', 10_000],
  ['the client is closed at once', 0],
])('a terminal is ended another time when %s', async (_, ms) => {
  show('app', 1);
  installFake({ ptyKill: () => Promise.reject(new Error('offline')) });
  vi.useFakeTimers();
  // The box may list so long what it has closed.
  await close(1, { ok: true }, 'app 0a 1b 2');
  tell('app 0a 2');
  show('app', 0);
  vi.advanceTimersByTime(ms);
  await settled();
  installFake({ ptyKill: async name => void killed.push(spaced(name)) });
  await passes(restart);
  expect(killed).toEqual(['b terminal']);
});
